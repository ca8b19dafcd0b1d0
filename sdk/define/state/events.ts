/*
 * Turns a checked declaration into a frozen event object and sends what is emitted on it to the
 * host. An emit parses and copies its payload, waits for the package's start, then looks the event
 * up in a module-wide map from event to contracts. `bindPackageEvents` fills that map, so it has
 * to run before an emit with a host reaches the lookup, or that emit fails.
 */
import type { z } from 'zod';
import type { ContractVersion } from '../../contracts/types';
import type { Field } from '../../orm/types';
import { isFilledText } from '../../util/text';
import { whenPackageStarts } from '../package-context';
import { parseWithoutEmptyFields } from '../schema/empty-fields';
import { isObjectSchema } from '../schema/wrappers';
import { snapshotPackageValue } from '../snapshot-package-value';
import { contractsByMember, hasKind } from './members';

export interface EventDeclaration<Name extends string, Schema extends z.AnyZodObject> {
  name: Name;
  description: string;
  payloadSchema?: Schema;
  payloadFields?: Field[];
}

export interface PackageEvent<
  Name extends string = string,
  Schema extends z.AnyZodObject = z.AnyZodObject,
> {
  readonly kind: 'event';
  readonly definition: Readonly<EventDeclaration<Name, Schema>>;
  /** Tells those who subscribe on this device now. Outside a worker it only checks the payload. */
  emit(payload?: z.input<Schema>): Promise<void>;
}

let contractsByEvent = new Map<PackageEvent, ContractVersion[]>();

/**
 * Something that consumers of a contract can subscribe to. List it in that contract's `events`.
 *
 * @example
 * const itemAdded = defineEvent({
 *   name: 'itemAdded',
 *   description: 'An item was added.',
 *   payloadSchema: z.object({ title: z.string() }),
 * });
 * await itemAdded.emit({ title: 'milk' });
 */
export function defineEvent<const Name extends string, Schema extends z.AnyZodObject>(
  declaration: EventDeclaration<Name, Schema>,
): PackageEvent<Name, Schema> {
  checkDeclaration(declaration);
  // The copy is shallow: reassigning a property of the caller's object later changes nothing here,
  // but the schema and the `payloadFields` array are still shared with it.
  const definition = Object.freeze({ ...declaration });
  const event: PackageEvent<Name, Schema> = Object.freeze({
    kind: 'event',
    definition,
    // Passes the very object that serves as key in `contractsByEvent`. A spread copy listed on a
    // contract would pass `isPackageEvent`, yet its `emit` would still look up the original.
    emit: (payload?: unknown) => emit(event, payload),
  });
  return event;
}

export function isPackageEvent(value: unknown): value is PackageEvent {
  return hasKind(value, 'event');
}

/** Tells each event which provided contracts list it, in place of what it was told before. */
export function bindPackageEvents(
  contracts: readonly (ContractVersion & { events?: readonly unknown[] })[],
): void {
  // Replaces the whole map, so an event that is no longer listed loses its contracts. Entries of
  // another kind are skipped.
  contractsByEvent = contractsByMember(contracts, ({ events = [] }) =>
    events.filter(isPackageEvent),
  );
}

function checkDeclaration(declaration: EventDeclaration<string, z.AnyZodObject>): void {
  const { name, description, payloadSchema, payloadFields } = declaration;
  if (!isFilledText(name)) throw new Error('defineEvent requires a name');
  if (typeof description !== 'string') throw new Error(`Event ${name} needs a description`);
  if (payloadSchema !== undefined && payloadFields !== undefined) {
    throw new Error(`Event ${name} needs either payloadSchema or payloadFields, not both`);
  }
  if (payloadSchema !== undefined && !isObjectSchema(payloadSchema)) {
    throw new Error(`Event ${name} payloadSchema must be a zod object schema`);
  }
  if (payloadFields !== undefined && !Array.isArray(payloadFields)) {
    throw new Error(`Event ${name} payloadFields must be an array`);
  }
}

async function emit(event: PackageEvent, payload: unknown): Promise<void> {
  const { name, payloadSchema } = event.definition;
  // Runs before the first await, so a bad payload rejects even without a host, and changes the
  // caller makes to the payload while this waits aren't sent.
  const copy = snapshotPackageValue(parseWithoutEmptyFields(payloadSchema, payload));
  const host = await whenPackageStarts();
  if (!host) return;
  const contracts = contractsByEvent.get(event);
  if (!contracts) {
    throw new Error(`Event "${name}" isn't listed on a contract this package provides`);
  }
  // The calls start together. The first failure rejects the emit, but doesn't stop the calls to
  // the other contracts.
  await Promise.all(
    contracts.map(({ contractId, version }) =>
      host.emitContractEvent(contractId, version, name, copy),
    ),
  );
}
