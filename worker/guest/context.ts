/*
 * Builds the functions that package code finds on its context, and turns their calls into requests
 * to the host. A request goes through callHost as the name of a host member and a plain record
 * with the target, the operation and its data. Watches and subscriptions go through listen
 * instead, which is given a topic with the requests that begin and end them. Nothing is kept here
 * between calls.
 */
import type { ProviderChoice } from '../../sdk/define/contract-ref';
import type { GuestContext, GuestHandler } from '../../sdk/define/guest-interface';
import type { DataChangedEvent } from '../../sdk/orm/types';
import {
  ISOLATED_CONNECT_HOST_MEMBER,
  ISOLATED_CONSUME_HOST_MEMBER,
  ISOLATED_EVENT_HOST_MEMBER,
  ISOLATED_OBSERVABLE_HOST_MEMBER,
  ISOLATED_PERSISTENT_VAR_HOST_MEMBER,
  ISOLATED_TABLE_HOST_MEMBER,
} from '../../sdk/package-runtime/artifact/vocabulary';
import {
  type ConsumedEventAddress,
  notifyHandlerName,
  subscriptionKey,
  tableWatchHandlerName,
  variableWatchHandlerName,
} from '../handler-names';
import { checkContract, checkFunction, checkText } from './argument-checks';
import type { Listen } from './listening';

/** Bound to one invocation. A value that cannot be sent throws at once. */
export type CallHost = (member: string, args: object) => Promise<unknown>;

export type ContextFunctions = Omit<GuestContext, 'deviceId' | 'callerUserId'>;

export function contextFunctions(callHost: CallHost, listen: Listen): ContextFunctions {
  const consume = (call: object) => callHost(ISOLATED_CONSUME_HOST_MEMBER, call);
  const table = (call: object) => callHost(ISOLATED_TABLE_HOST_MEMBER, call);
  const variable = (call: object) => callHost(ISOLATED_PERSISTENT_VAR_HOST_MEMBER, call);

  function runTool(
    contractId: string,
    version: number,
    name: string,
    input: unknown,
    route?: object,
  ) {
    // No input gives an empty argument list, while null counts as an input and gives [null]. An
    // undefined element would be refused by the guest's codec.
    const args = input === undefined ? [] : [input];
    // A route of undefined spreads to nothing, so the request then names no device or provider.
    return consume({ contractId, version, member: 'tool', name, operation: 'run', args, ...route });
  }

  function callConsumedTable(
    contractId: string,
    version: number,
    name: string,
    operation: string,
    args?: unknown[],
  ) {
    return consume({ contractId, version, member: 'table', name, operation, args: args ?? [] });
  }

  function subscribe(address: ConsumedEventAddress, callback: GuestHandler) {
    // Wrong types throw here, before a handler name or a subscription key is built from them.
    checkContract(address.contractId, address.version);
    checkText(address.name, 'name');
    checkFunction(callback);
    // Both operations send the same address and key, so that unsubscribe names the same
    // subscription as subscribe.
    const send = (operation: string) =>
      consume({ ...address, operation, subscriptionId: subscriptionKey(address), args: [] });
    const topic = {
      handlerName: notifyHandlerName(address),
      cancelledMessage: 'Consumed event subscription was cancelled',
      begin: () => send('subscribe'),
      end: () => send('unsubscribe'),
    };
    return listen(topic, callback);
  }

  return {
    callConsumedTool: (contractId, version, name, input, options) =>
      runTool(contractId, version, name, input, providerOf(options)),
    callRemoteTool(contractId, version, deviceId, name, input) {
      checkText(deviceId, 'deviceId');
      return runTool(contractId, version, name, input, { targetDeviceId: deviceId });
    },
    connectToDevice(deviceId) {
      checkText(deviceId, 'deviceId');
      // Whatever the host answers becomes true or false; null, for one, becomes false.
      return callHost(ISOLATED_CONNECT_HOST_MEMBER, { deviceId }).then(Boolean);
    },

    callConsumedTable,
    getConsumedTableRecord: (contractId, version, name, recordId) =>
      callConsumedTable(contractId, version, name, 'get', [recordId]),
    saveConsumedTableRecord: (contractId, version, name, record) =>
      callConsumedTable(contractId, version, name, 'save', [record]),

    getConsumedObservable(contractId, version, name, options) {
      const address = { contractId, version, member: 'observable', name };
      return consume({ ...address, operation: 'get', args: [], ...providerOf(options) });
    },
    setConsumedObservable(contractId, version, name, value, options) {
      const address = { contractId, version, member: 'observable', name };
      return consume({ ...address, operation: 'set', args: [value], ...providerOf(options) });
    },

    subscribeConsumedEvent: (contractId, version, name, callback) =>
      subscribe({ contractId, version, member: 'event', name }, callback),
    subscribeConsumedTableEvent(contractId, version, name, event, callback) {
      // The name is checked again in subscribe, but there the error would call it name and not
      // tableName.
      checkText(name, 'tableName');
      // Checked at run time, because package code is not held to the declared type. The event then
      // becomes part of the address that names the subscription.
      if (event !== 'dataChanged') throw new Error(`Unsupported table event '${event}'`);
      return subscribe({ contractId, version, member: 'table', name, event }, callback);
    },

    // The default matters: the guest's codec refuses a record member that is undefined. A call
    // without a payload sends null.
    emitContractEvent(contractId, version, eventName, payload = null) {
      checkContract(contractId, version);
      checkText(eventName, 'eventName');
      return callHost(ISOLATED_EVENT_HOST_MEMBER, { contractId, version, eventName, payload });
    },
    publishOwnedObservable(contractId, version, name, value = null) {
      checkContract(contractId, version);
      checkText(name, 'name');
      return callHost(ISOLATED_OBSERVABLE_HOST_MEMBER, { contractId, version, name, value });
    },
    onOwnedObservableSet() {},

    getOwnedTableRecord: (tableName, recordId) => table({ tableName, operation: 'get', recordId }),
    saveOwnedTableRecord: (tableName, record) => table({ tableName, operation: 'save', record }),
    listOwnedTableRecords: (tableName) => table({ tableName, operation: 'list' }),
    deleteOwnedTableRecord: (tableName, recordId) =>
      table({ tableName, operation: 'delete', recordId }),
    callOwnedTable: (tableName, operation, args) =>
      table({ tableName, operation, args: args ?? [] }),
    watchOwnedTable(tableName, callback) {
      checkText(tableName, 'tableName');
      checkFunction(callback);
      const topic = {
        handlerName: tableWatchHandlerName(tableName),
        cancelledMessage: 'Table watch was cancelled',
        hearsEarly: true,
        begin: () => table({ tableName, operation: 'watch' }),
        end: () => table({ tableName, operation: 'unwatch' }),
      };
      // Passes on just the change, so nothing else that a handler may be given reaches the
      // callback.
      return listen(topic, (change) => callback(change as DataChangedEvent));
    },

    getOwnedPersistentVar: (scope, name) => variable({ scope, name, operation: 'get' }),
    // Unlike publishOwnedObservable, this has no default: a value of undefined is refused by the
    // codec and throws at once.
    setOwnedPersistentVar: (scope, name, value) =>
      variable({ scope, name, operation: 'set', value }),
    watchOwnedPersistentVar(scope, name, callback) {
      checkText(scope, 'scope');
      checkText(name, 'name');
      checkFunction(callback);
      const topic = {
        handlerName: variableWatchHandlerName(scope, name),
        cancelledMessage: 'Persistent variable watch was cancelled',
        begin: () => variable({ scope, name, operation: 'watch' }),
        end: () => variable({ scope, name, operation: 'unwatch' }),
      };
      // The callback gets no arguments, so one that needs the new value has to read it, as with
      // getOwnedPersistentVar.
      return listen(topic, () => callback());
    },
  };
}

/**
 * Keeps only the package id, so that no other member of the options can replace a field of the
 * request it is spread into. An id that is missing, empty or not a string gives undefined, which
 * spreads to nothing.
 */
function providerOf(options?: ProviderChoice): ProviderChoice | undefined {
  const providerPackageId = options?.providerPackageId;
  return typeof providerPackageId === 'string' && providerPackageId
    ? { providerPackageId }
    : undefined;
}
