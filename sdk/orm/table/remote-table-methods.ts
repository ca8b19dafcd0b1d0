import { repeatAfterOutage } from '../../events/outages';
import { isClient, isRemoteClient, rpcServerCalls } from '../../events/rpc';
import { isTextList } from '../../util/is-text-list';
import type { Table } from './table';

// Taken from the global registry, so that another copy of this library recognises the tag.
const REMOTE_TAG = Symbol.for('@orvel-app/orvel-sdk/remote-table-method');

const READS: ReadonlySet<string> = new Set(['get', 'list', 'count', 'findOne']);

const DATA_OPERATIONS: ReadonlySet<string> = new Set([
  ...READS,
  'save',
  'insert',
  'update',
  'delete',
]);

const WRITING_METHODS: ReadonlySet<string> = new Set([
  'save',
  'insert',
  'update',
  'delete',
  'signAndSave',
]);

type TableAddress = Pick<Table, 'tableName' | 'groupId'> & { readonly dataSource: object };

/** Marks a method of a table class as one that runs in the host, wherever it is called. */
export function ProxyClientTableMethodCalls() {
  return <This extends TableAddress, Args extends unknown[], Result>(
    method: (this: This, ...args: Args) => Promise<Result>,
    context: ClassMethodDecoratorContext<This>,
  ): ((this: This, ...args: Args) => Promise<Result>) => {
    Object.assign(method, { [REMOTE_TAG]: true });
    if (!isClient) return method;
    const name = String(context.name);
    async function callInHost(this: This, ...args: Args): Promise<Result> {
      if (!isRemoteClient()) return method.apply(this, args);
      return callHostTable(dataContextIdOf(this), this.tableName, name, args);
    }
    return Object.assign(callInHost, { [REMOTE_TAG]: true, replacedMethod: method });
  };
}

function dataContextIdOf({ dataSource, groupId }: TableAddress): string {
  const id = 'dataContextId' in dataSource ? dataSource.dataContextId : undefined;
  return typeof id === 'string' ? id : (groupId ?? '');
}

/** Runs a method of the host's table. The host runs the same code, so its answer is trusted. */
export async function callHostTable<Result>(
  dataContextId: string,
  tableName: string,
  methodName: string,
  args: readonly unknown[],
): Promise<Result> {
  checkRemoteTableSaveOptions(methodName, args);
  const call = () => rpcServerCalls.tableMethodCall(dataContextId, tableName, methodName, ...args);
  const answer = await (READS.has(methodName) ? repeatAfterOutage(call) : call());
  return answer as Result;
}

/** Refuses what only the host may say, such as when a change was made: a caller could outrank every later one. */
export function checkRemoteTableSaveOptions(methodName: string, args: readonly unknown[]): void {
  const options = args[1];
  if (!WRITING_METHODS.has(methodName) || typeof options !== 'object' || options === null) return;
  if ('writtenAt' in options) {
    throw new Error('writtenAt is host-only; use signAndSave to sign a new change');
  }
  if ('editedFields' in options && !isTextList(options.editedFields)) {
    throw new Error('editedFields must be a list of field names');
  }
}

export function isContractRemoteTableMethod(method: unknown): boolean {
  if (typeof method !== 'function') return false;
  if (REMOTE_TAG in method) return true;
  return 'replacedMethod' in method && isContractRemoteTableMethod(method.replacedMethod);
}

/** Whether a caller outside the host may run this member: the rest is the table's inner working. */
export function isRemotelyCallable(methodName: string, method: unknown): boolean {
  return DATA_OPERATIONS.has(methodName) || isContractRemoteTableMethod(method);
}
