/*
 * Makes observables for contracts and publishes those whose value lives in memory. Serving one
 * subscribes to its source and puts each change through a queue, so the host gets the values in
 * order. A consumer's set takes the writer kept in `servingsByObservable`, which changes the
 * source and publishes the result itself. Observables backed by a package variable carry its
 * binding instead and are not served here.
 */
import type { z } from 'zod';
import type { ContractVersion } from '../../contracts/types';
import type { Observable } from '../../events/observable';
import type { FieldType } from '../../orm/types';
import { isFilledText } from '../../util/text';
import type { GuestContext } from '../guest-interface';
import { parseWithoutEmptyFields, withoutEmptySchemaFields } from '../schema/empty-fields';
import { isSchema } from '../schema/wrappers';
import { snapshotPackageValue } from '../snapshot-package-value';
import { contractsByMember, hasKind } from './members';
import { type PackageVarBinding, packageVarBinding } from './variables';

export interface ObservableDeclaration<Name extends string = string, Value = unknown> {
  name: Name;
  description: string;
  /** Either this or `valueType`. The value must be JSON. */
  schema?: z.ZodType<Value, z.ZodTypeDef, unknown>;
  valueType?: FieldType;
  /** Whether consumers may set the value. */
  writable?: boolean;
}

export interface PackageObservable<Name extends string = string, Value = unknown> {
  readonly kind: 'observable';
  readonly definition: Readonly<ObservableDeclaration<Name, Value> & { source?: () => Value }>;
  /** Set when the source is a package variable, from which the host then serves the value. */
  readonly persistentVar?: PackageVarBinding;
}

export interface ImplementedObservable extends PackageObservable {
  readonly definition: Readonly<ObservableDeclaration & { source: Observable }>;
}

type ObservableWriter = (value: unknown) => Promise<unknown>;

/**
 * Holds the current serving of each observable: how to end its subscription and, if it is
 * writable, how to set it. Keyed by the observable object itself, not by its name.
 */
const servingsByObservable = new Map<unknown, { stop(): void; write?: ObservableWriter }>();

/**
 * A value that consumers of a contract can read and follow. List it in that contract's
 * `observables`.
 *
 * @example
 * const title = defineObservable({
 *   name: 'title',
 *   description: 'What the list is called.',
 *   schema: z.string(),
 *   writable: true,
 *   source: groupVar('title', { defaultValue: 'Shopping' }),
 * });
 */
export function defineObservable<const Name extends string, Value>(
  declaration: ObservableDeclaration<Name, Value> & { source: Observable<Value> },
): PackageObservable<Name, Value> {
  checkDeclaration(declaration, 'defineObservable');
  const { name, source } = declaration;
  if (typeof source !== 'function' || typeof source.subscribe !== 'function') {
    throw new Error(`Observable ${name} needs a source: a package variable or an observable()`);
  }
  const persistentVar = packageVarBinding(source);
  // A variable falls back to its default when the host has nothing stored, so without one the
  // observable could have no value. A default of null passes this check.
  if (persistentVar && persistentVar.defaultValue === undefined) {
    throw new Error(
      `Observable ${name} is stored in variable "${persistentVar.name}", which needs a defaultValue`,
    );
  }
  const definition = Object.freeze({ ...declaration });
  // For a source in memory the spread adds nothing, so `persistentVar` is absent.
  // `servePackageObservables` picks what it serves by that.
  return Object.freeze({ kind: 'observable', definition, ...(persistentVar && { persistentVar }) });
}

/** An observable of a contract's declaration. `implementContract` gives it a source. */
export function declareObservable<const Name extends string, Value>(
  declaration: ObservableDeclaration<Name, Value>,
): PackageObservable<Name, Value> {
  checkDeclaration(declaration, 'declareObservable');
  // The parameter's type has no `source`, but an object with extra properties can still be passed.
  // A `source` that is explicitly undefined is let through.
  if ('source' in declaration && declaration.source !== undefined) {
    throw new Error(
      `Observable ${declaration.name}: declareObservable takes no source; implementContract supplies it`,
    );
  }
  return Object.freeze({ kind: 'observable', definition: Object.freeze({ ...declaration }) });
}

export function isPackageObservable(value: unknown): value is PackageObservable {
  return hasKind(value, 'observable');
}

export function isImplementedObservable(
  observable: PackageObservable,
): observable is ImplementedObservable {
  return typeof observable.definition.source === 'function';
}

/** Publishes the observables that live in memory, from now on. Answers after each one's first value. */
export async function servePackageObservables(
  contracts: readonly (ContractVersion & { observables?: readonly unknown[] })[],
  host: GuestContext,
): Promise<void> {
  // Grouping by observable gives one that several contracts list a single subscription, which
  // publishes to all of them. A declared observable without a source drops out here.
  const served = contractsByMember(contracts, ({ observables = [] }) =>
    observables
      .filter(isPackageObservable)
      .filter(isImplementedObservable)
      .filter(({ persistentVar }) => !persistentVar),
  );
  await Promise.all([...served].map(([observable, listing]) => serve(observable, listing, host)));
}

/** How a consumer's set reaches a writable observable that is being served. */
export function inMemoryObservableWriter(observable: unknown): ObservableWriter | undefined {
  // Undefined both for an observable that isn't being served and for one that isn't writable.
  return servingsByObservable.get(observable)?.write;
}

function checkDeclaration(declaration: ObservableDeclaration, maker: string): void {
  const { name, description, schema, valueType, writable } = declaration;
  if (!isFilledText(name)) throw new Error(`${maker} requires a name`);
  if (typeof description !== 'string') throw new Error(`Observable ${name} needs a description`);
  // The two sides are equal when both are missing or both are given, and both cases are refused.
  // With just a schema it compares false with true and passes.
  if ((schema === undefined) === (valueType === undefined)) {
    throw new Error(`Observable ${name} needs either a schema or a valueType`);
  }
  if (schema !== undefined && !isSchema(schema)) {
    throw new Error(`Observable ${name} schema must be a zod schema`);
  }
  if (valueType !== undefined && typeof valueType !== 'string') {
    throw new Error(`Observable ${name} valueType must be a FieldType`);
  }
  if (writable !== undefined && typeof writable !== 'boolean') {
    throw new Error(`Observable ${name} writable must be a boolean`);
  }
}

function serve(
  observable: ImplementedObservable,
  contracts: readonly ContractVersion[],
  host: GuestContext,
): Promise<unknown> {
  const { name, schema, source, writable } = observable.definition;
  // The end of the queue of publications. A new one is chained to it, even if the one before is
  // still under way.
  let lastPublication: Promise<unknown> = Promise.resolve();
  let isWriting = false;

  async function publish(value: unknown): Promise<unknown> {
    // Copied before it queues, so a value that is mutated while it waits goes out as it was. If
    // copying throws, the queue is untouched.
    const copy = snapshotPackageValue(withoutEmptySchemaFields(schema, value));
    const publishAll = () =>
      Promise.all(
        contracts.map(({ contractId, version }) =>
          host.publishOwnedObservable(contractId, version, name, copy),
        ),
      );
    // Given as both handlers, `publishAll` runs whether the publication before it succeeded or
    // failed. If 2 is refused between 1 and 3, then 3 still goes out, after 1 has settled.
    lastPublication = lastPublication.then(publishAll, publishAll);
    await lastPublication;
    return copy;
  }

  async function write(value: unknown): Promise<unknown> {
    // Parsing comes first, so a value that the schema refuses never reaches the source.
    const parsed = parseWithoutEmptyFields(schema, value);
    // Mutes the subscription while the source is set. Otherwise the same value would go out twice,
    // from the subscription and from the end of this method. The `finally` lifts the mute even if
    // a subscriber throws.
    isWriting = true;
    try {
      source(parsed);
    } finally {
      isWriting = false;
    }
    // Reads the source again instead of using `parsed`, because a subscriber may have answered the
    // write with another value. A failed publication rejects the consumer's set, whereas one from
    // the subscription is just logged.
    return publish(source());
  }

  // Serving an observable again replaces its earlier serving. With both subscriptions alive, a
  // change would be published twice.
  servingsByObservable.get(observable)?.stop();
  const subscription = source.subscribe((value) => {
    if (isWriting) return;
    publish(value).catch((error) => console.error(`Publishing observable "${name}" failed`, error));
  });
  const stop = () => subscription.dispose();
  servingsByObservable.set(observable, { stop, ...(writable && { write }) });
  // Queued in the same turn as the subscription, so the first value goes ahead of later changes.
  return publish(source());
}
