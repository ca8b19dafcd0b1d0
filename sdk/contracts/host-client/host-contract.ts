/*
 * Builds the handle through which a screen uses a contract of the host. hostContract turns its two
 * call forms into one reference and returns a shared handle, or a separate one when options are
 * given. Everything on a handle goes through a single HostContractLink: tools and table methods as
 * calls on the members of the current connection, events and observables as subscriptions that are
 * renewed on later connections. Disposing a handle ends its link and takes it out of the shared
 * map.
 */
import {
  type ContractRef,
  type ContractRefMembers,
  contractRef,
  isContractRef,
  type TypedRefMembers,
} from '../../define/contract-ref';
import { lazyMembers } from '../../define/lazy-members';
import { type PackageTableMethods, packageTableMethods } from '../../define/package-table-methods';
import { snapshotUnlessMissing } from '../../define/snapshot-package-value';
import type { DataChangedEvent, Row } from '../../orm/types';
import { isFilledText } from '../../util/text';
import type { ContractShape, UntypedContract } from '../consumer/consumer';
import type {
  ConsumerEvent,
  ContractConsumerMembers,
  ContractSubscription,
} from '../consumer/members';
import { keyOfContract } from '../contract-key';
import type { ContractVersion } from '../types';
import { HostContractLink, type HostContractOptions } from './host-contract-link';
import { type HostObservable, hostObservable } from './host-observable';
import { type HostSubscribeOptions, subscribeDurably } from './host-subscription';

export interface HostEvent<Payload = unknown> {
  subscribe(
    handler: (payload: Payload) => unknown,
    options?: HostSubscribeOptions,
  ): ContractSubscription;
}

export interface HostTable<T = Row> extends PackageTableMethods<T> {
  dataChanged: HostEvent<DataChangedEvent<T>>;
}

export interface HostContract<Shape extends ContractShape = UntypedContract>
  extends Readonly<ContractVersion> {
  readonly tools: Shape['tools'];
  readonly tables: { [Name in keyof Shape['tables']]: HostTable<Shape['tables'][Name]> };
  readonly events: { [Name in keyof Shape['events']]: HostEvent<Shape['events'][Name]> };
  readonly observables: {
    [Name in keyof Shape['observables']]: HostObservable<Shape['observables'][Name]>;
  };
  /**
   * Final for the handle. A shared one is disposed for everybody who holds it.
   */
  dispose(): void;
}

/** The shape that a typed reference, such as `SystemFiles`, brings along, or that its caller names. */
type ShapeOfMembers<Members> = ContractRefMembers extends Members
  ? UntypedContract
  : Members extends TypedRefMembers<infer Shape>
    ? Shape
    : Members extends ContractShape
      ? Members
      : UntypedContract;

/**
 * Holds only handles made without options, one for each contract key, until they are disposed.
 */
const sharedHandlesByKey = new Map<string, HostContract<ContractShape>>();

/** A contract of the host's, as a screen uses it: it connects on first use and outlives reconnects. */
export function hostContract<Shape extends ContractShape = UntypedContract>(
  contractId: string,
  version: number,
  options?: HostContractOptions,
): HostContract<Shape>;
export function hostContract<Members>(
  reference: ContractRef<Members>,
  options?: HostContractOptions,
): HostContract<ShapeOfMembers<Members>>;
export function hostContract(
  first: string | ContractRef<unknown>,
  second?: number | HostContractOptions,
  third?: HostContractOptions,
): HostContract<ContractShape> {
  const reference = typeof first === 'string' ? contractRef(first, Number(second)) : first;
  // The types don't bind callers at run time: a plain object such as { contractId } gets this far
  // and is refused here.
  if (!isContractRef(reference)) {
    throw new Error(
      'hostContract takes (contractId, version) or a reference from contractRef(contractId, version)',
    );
  }
  // With a reference the options come second; with an id that place holds the version and they
  // come third.
  const options = typeof second === 'object' ? second : third;
  // An empty object counts as options too. The caller owns the handle it gets and has to dispose
  // it.
  if (options) return createHandle(reference, options);

  const key = keyOfContract(reference);
  const handle = sharedHandlesByKey.get(key) ?? createHandle(reference, {});
  sharedHandlesByKey.set(key, handle);
  return handle;
}

function createHandle(
  { contractId, version }: ContractVersion,
  options: HostContractOptions,
): HostContract<ContractShape> {
  // Leaving the id out is allowed, but a blank one such as ' ' is refused before a link is made.
  if (options.providerPackageId !== undefined && !isFilledText(options.providerPackageId)) {
    throw new Error('hostContract providerPackageId must be a non-empty package id');
  }
  const link = new HostContractLink({ contractId, version }, options);
  // Frozen because callers share it: none of them can swap a member for the others.
  const handle: HostContract<ContractShape> = Object.freeze({
    contractId,
    version,
    tools: lazyMembers((name) => async (...args: unknown[]) => {
      // Copied before the link may have to wait for a connection, so later changes by the caller
      // are not sent. Inside the async function, a value that can't be copied rejects the call.
      const sendable = args.map(snapshotUnlessMissing);
      return link.call((members) => members.tool(name)(...sendable));
    }),
    tables: lazyMembers((name) => ({
      ...packageTableMethods((method, args) =>
        link.call((members) => members.callTable(name, method, args)),
      ),
      dataChanged: hostEvent(link, (members) => members.tableEvent(name)),
    })),
    events: lazyMembers((name) => hostEvent(link, (members) => members.event(name))),
    observables: lazyMembers((name) => hostObservable(link, name)),
    dispose() {
      link.dispose();
      const key = keyOfContract(handle);
      // A handle with options has the same key as the shared one, so the entry goes only if it is
      // this very handle.
      if (sharedHandlesByKey.get(key) === handle) sharedHandlesByKey.delete(key);
    },
  });
  return handle;
}

/**
 * Takes a function rather than an event, because each connection has its own members and the event
 * must be looked up anew on every renewal.
 */
function hostEvent(
  link: HostContractLink,
  eventOf: (members: ContractConsumerMembers) => ConsumerEvent,
): HostEvent {
  return {
    subscribe: (handler, options) =>
      subscribeDurably(link, (members) => eventOf(members).subscribe(handler), options),
  };
}
