/*
 * Builds the object through which a caller uses a contract, with one member per declared name,
 * each made by the `ContractConsumerMembers` that does the actual calling. Creating it already
 * subscribes to the declared observables and loads them. Writes to observables share a single
 * queue that begins when those loads have settled, so the provider receives them one at a time and
 * in order.
 */
import type { Row } from '../../orm/types';
import type { ContractDefinition, ContractVersion, IContractTransport } from '../types';
import {
  type ConsumerEvent,
  type ConsumerTable,
  type ConsumerTool,
  type ContractConsumerMembers,
  type ContractConsumerOptions,
  createContractConsumerMembers,
} from './members';
import type { ConsumerObservable } from './mirrored-observable';

/** The types of a contract's members, for a caller who knows them. Nothing checks them here. */
export interface ContractShape {
  /** The function of each tool. */
  tools?: object;
  /** The row of each table. */
  tables?: object;
  /** The value of each observable. */
  observables?: object;
  /** The payload of each event. */
  events?: object;
}

export interface UntypedContract extends ContractShape {
  tools: Readonly<Record<string, ConsumerTool>>;
  tables: Record<string, Row>;
  observables: Record<string, unknown>;
  events: Record<string, unknown>;
}

export interface ContractConsumer<Shape extends ContractShape = UntypedContract>
  extends ContractVersion {
  readonly tools: Shape['tools'];
  readonly tables: { [Name in keyof Shape['tables']]: ConsumerTable<Shape['tables'][Name]> };
  readonly observables: {
    [Name in keyof Shape['observables']]: ConsumerObservable<Shape['observables'][Name]>;
  };
  readonly events: { [Name in keyof Shape['events']]: ConsumerEvent<Shape['events'][Name]> };
  /** The first load of every observable, and after it the writes queued so far. Never fails. */
  readonly loadingPromise: Promise<void>;
  dispose(): void;
}

/** The caller's handle on the members that a definition declares. */
export function createContractConsumer<Shape extends ContractShape = UntypedContract>(
  definition: ContractDefinition,
  transport: IContractTransport,
  options?: ContractConsumerOptions,
): ContractConsumer<Shape> {
  const { contractId, version } = definition;
  const members = createContractConsumerMembers(contractId, version, transport, options);
  return membersToConsumer(definition, members);
}

/**
 * Takes members that exist already, so a caller with a connection of its own can wrap them too.
 * Disposing the consumer disposes these members.
 */
export function membersToConsumer<Shape extends ContractShape>(
  definition: ContractDefinition,
  members: ContractConsumerMembers,
): ContractConsumer<Shape> {
  const { contractId, version } = definition;
  const firstLoads: Promise<void>[] = [];
  // `queueWrite` is only handed over here. `queueEnd` cannot be read before its declaration below
  // has run, so no write may happen while the observables are being made.
  const observables = membersByName(definition.observables, ({ name, writable }) => {
    const { observable, loaded } = members.observable(name, writable, queueWrite);
    firstLoads.push(loaded);
    return observable;
  });
  let queueEnd = Promise.all(firstLoads).then(() => {});

  function queueWrite(write: () => Promise<unknown>): void {
    // A write starts when the one before it has settled. The rejection is caught within the chain:
    // left in, it would skip the later writes and make `loadingPromise` fail.
    queueEnd = queueEnd.then(write).then(
      () => {},
      (error) => console.error('Contract observable set failed', error),
    );
  }

  const consumer: ContractConsumer<ContractShape> = {
    contractId,
    version,
    tools: membersByName(definition.tools, ({ name }) => members.tool(name)),
    tables: membersByName(definition.tables, ({ name }) => members.table(name)),
    events: membersByName(definition.events ?? [], ({ name }) => members.event(name)),
    observables,
    // A getter, because `queueEnd` is replaced with each write; a plain property would stay at the
    // first loads.
    get loadingPromise() {
      return queueEnd;
    },
    dispose: () => members.dispose(),
  };
  return consumer as ContractConsumer<Shape>;
}

/**
 * Members are made at once, in the order of declaration. With a duplicate name each one is made,
 * but the last one is kept.
 */
export function membersByName<Declared extends { name: string }, Member>(
  declarations: readonly Declared[],
  createMember: (declared: Declared) => Member,
): Record<string, Member> {
  return Object.fromEntries(
    declarations.map((declared) => [declared.name, createMember(declared)]),
  );
}
