// What a package's provider code finds in its sandbox. `worker/guest/` implements it.
import type { PersistentVarScope } from '../data/settings/names';
import type { DataChangedEvent } from '../orm/types';
import type { ConsumingHost } from './contract-ref';

/** The globals through which provider code makes itself known, while its source is evaluated. */
export interface GuestGlobals {
  /** A second handler under the same name replaces the first. */
  registerHandler(name: string, handler: GuestHandler): void;
  registerContractTool(
    contractId: string,
    version: number,
    toolName: string,
    handler: GuestHandler,
  ): void;
  /** The hook's context belongs to no caller, so it cannot call consumed contracts. */
  onWorkerStart(hook: (ctx: GuestContext) => unknown): void;
  /** Stop hooks get a few seconds, and can no longer reach the host. */
  onWorkerStop(hook: () => unknown): void;
}

/** `args` is null when the caller gave nothing. */
export type GuestHandler = (args: unknown, ctx: GuestContext) => unknown;

/** Ends the subscription. Later calls do nothing. */
export type GuestUnsubscribe = () => Promise<unknown> | undefined;

/** A handler's way to the host. Calls act with the authority of its invocation, until that is answered. */
export interface GuestContext extends ConsumingHost {
  readonly deviceId: string;
  /** The user for whom this invocation acts. */
  readonly callerUserId?: string;

  /** Runs a tool of a provided or consumed contract on another device, which checks the caller. */
  callRemoteTool(
    contractId: string,
    version: number,
    deviceId: string,
    toolName: string,
    input?: unknown,
  ): Promise<unknown>;
  /** Answers whether a direct connection to that device now exists. */
  connectToDevice(deviceId: string): Promise<boolean>;
  getConsumedTableRecord(
    contractId: string,
    version: number,
    tableName: string,
    recordId: string,
  ): Promise<unknown>;
  saveConsumedTableRecord(
    contractId: string,
    version: number,
    tableName: string,
    record: unknown,
  ): Promise<unknown>;
  subscribeConsumedEvent(
    contractId: string,
    version: number,
    eventName: string,
    callback: GuestHandler,
  ): Promise<GuestUnsubscribe>;
  subscribeConsumedTableEvent(
    contractId: string,
    version: number,
    tableName: string,
    eventName: 'dataChanged',
    callback: GuestHandler,
  ): Promise<GuestUnsubscribe>;

  emitContractEvent(
    contractId: string,
    version: number,
    eventName: string,
    payload?: unknown,
  ): Promise<unknown>;
  publishOwnedObservable(
    contractId: string,
    version: number,
    name: string,
    value?: unknown,
  ): Promise<unknown>;
  /** Does nothing: a consumer's write reaches the observable's own handler. */
  onOwnedObservableSet(...ignored: unknown[]): void;

  getOwnedTableRecord(tableName: string, recordId: string): Promise<unknown>;
  saveOwnedTableRecord(tableName: string, record: unknown): Promise<unknown>;
  listOwnedTableRecords(tableName: string): Promise<unknown>;
  deleteOwnedTableRecord(tableName: string, recordId: string): Promise<unknown>;
  callOwnedTable(tableName: string, operation: string, args?: unknown[]): Promise<unknown>;
  /** Changes come one at a time and in order, those synchronised from other devices too. */
  watchOwnedTable(
    tableName: string,
    callback: (change: DataChangedEvent) => unknown,
  ): Promise<GuestUnsubscribe>;

  /** Answers null when nothing is stored. */
  getOwnedPersistentVar(scope: PersistentVarScope, name: string): Promise<unknown>;
  setOwnedPersistentVar(scope: PersistentVarScope, name: string, value: unknown): Promise<unknown>;
  /** The callback is told only that the value changed, and reads it again. */
  watchOwnedPersistentVar(
    scope: PersistentVarScope,
    name: string,
    callback: () => unknown,
  ): Promise<GuestUnsubscribe>;
}
