/*
 * Turns a contract resolution into one async function that answers table, tool and observable
 * calls. A call must first name the resolution's own contract id and version, then pass the
 * permission checks, and only then is it dispatched by member kind. Handlers find their member
 * through providedMember, so a name that isn't provided throws before anything of it runs. A tool
 * run takes one step more: admitToolRun settles the authority, which then travels to the tool in
 * its run context.
 */
import { isolatedTableArgs } from '../../define/isolated-table-args';
import {
  checkRemoteTableSaveOptions,
  isRemotelyCallable,
} from '../../orm/table/remote-table-methods';
import { findSystemContract } from '../system-contracts';
import type {
  ActionPrincipal,
  ContractCall,
  ContractCallContext,
  ContractPermissionCheck,
  ContractResolution,
  ToolContext,
  ToolRunContext,
} from '../types';
import { admitToolRun } from './dispatch-authority';
import {
  assertPermitted,
  assertSameContract,
  invokeDeclaredTool,
  providedMember,
} from './resolution';

export type ContractProvider = (
  call: ContractCall,
  context?: ContractCallContext,
) => Promise<unknown>;

export interface ContractProviderOptions {
  permissionCheck?: ContractPermissionCheck;
}

const NEVER_TABLE_METHODS = new Set([
  '__proto__',
  'constructor',
  'prototype',
  'dataChanged',
  'dataChangedEmitter',
  'subscribe',
  'unsubscribe',
  'then',
  'toString',
  'valueOf',
]);

/** Answers every call but subscriptions, which need an endpoint to remember them. */
export function createContractProvider(
  resolution: ContractResolution,
  { permissionCheck }: ContractProviderOptions = {},
): ContractProvider {
  return async (call, context = {}) => {
    assertSameContract(resolution, call);
    // With neither check set nothing is awaited here, so a table or observable call reaches its
    // member before the caller gets the promise back. Errors still arrive as rejections, since the
    // function is async.
    if (permissionCheck || resolution.permissionCheck) {
      await assertPermitted(resolution, permissionCheck, call, context);
    }
    switch (call.member) {
      case 'table':
        return callTable(resolution, call);
      case 'tool':
        return runTool(resolution, call, context);
      case 'observable':
        return accessObservable(resolution, call);
      default:
        throw new Error(`Unsupported contract member type '${call.member}'`);
    }
  };
}

function callTable(
  { tables }: ContractResolution,
  { contractId, name, operation, args }: ContractCall,
): unknown {
  const table = providedMember(contractId, 'table', tables, name);
  const notCallable = () =>
    new Error(`Table method '${name}.${operation}' is not remotely callable`);
  // Refused by name before Reflect.get, so that no getter or inherited member is even read for
  // these operations.
  if (NEVER_TABLE_METHODS.has(operation)) throw notCallable();
  const method = Reflect.get(table, operation);
  if (typeof method !== 'function') throw new Error(`Table '${name}' has no method '${operation}'`);
  if (!isRemotelyCallable(operation, method)) throw notCallable();
  checkRemoteTableSaveOptions(operation, args);
  // A client wraps a method to send it to the host; here it is this process that provides it.
  return Reflect.apply(method.replacedMethod ?? method, table, isolatedTableArgs(operation, args));
}

async function runTool(
  resolution: ContractResolution,
  call: ContractCall,
  context: ContractCallContext,
): Promise<unknown> {
  const { contractId, version, name, operation } = call;
  if (operation !== 'run') {
    throw new Error(`Unsupported tool operation '${operation}' on '${name}'`);
  }
  const entry = providedMember(contractId, 'tool', resolution.tools, name);
  // Admission comes before the arguments are built, because the authority it returns decides
  // whether a run context is added and is itself part of that context.
  const authority = await admitToolRun(entry, call, context);
  const args = toolArgs(resolution, call, context, authority);
  return resolution.invokeTool
    ? resolution.invokeTool(name, args)
    : invokeDeclaredTool(resolution, findSystemContract(contractId, version), name, args);
}

function toolArgs(
  { toolContext, forwardCallContext }: ContractResolution,
  { args }: ContractCall,
  context: ContractCallContext,
  authority: ActionPrincipal,
): unknown[] {
  // With none of the three set, ['a', 'b'] goes through unchanged. With one of them set, ['a',
  // 'b'] is refused, ['a'] becomes ['a', runContext] and [] becomes [undefined, runContext].
  if (!toolContext && !forwardCallContext && !authority.strictActionScope) return args;
  // A second argument of the caller's would stand where the tool expects our word on who calls.
  if (args.length > 1) {
    throw new Error(
      'Permission denied: tool runs accept a single argument when host context is forwarded',
    );
  }
  const { dataContextId, getVariable } = toolContext ?? toolContextWithoutVariables(context);
  // callContext is a copy in which the admitted authority replaces whatever the caller's context
  // held under that name; incomingCallContext stays as it arrived.
  const runContext: ToolRunContext = {
    dataContextId,
    getVariable,
    callerPackageId: context.callerPackageId,
    actorUserId: authority.userId,
    callContext: { ...context, authority },
    incomingCallContext: context,
    authority,
  };
  return [args[0], runContext];
}

function toolContextWithoutVariables({ dataContext }: ContractCallContext): ToolContext {
  return {
    dataContextId: dataContext?.dataContextId ?? '',
    // Fails only when it is called, so a tool that reads no variables still runs without a tool
    // context.
    async getVariable() {
      throw new Error('Persistent variables are not available to this contract tool');
    },
  };
}

function accessObservable(
  { observables, observableWritability }: ContractResolution,
  { contractId, name, operation, args }: ContractCall,
): unknown {
  const source = providedMember(contractId, 'observable', observables, name);
  if (operation === 'get') return source();
  if (operation !== 'set') {
    throw new Error(`Unsupported observable operation '${operation}' on '${name}'`);
  }
  // Writing must be granted by an explicit true: a missing map or a name absent from it means
  // read-only.
  if (observableWritability?.[name] !== true) throw new Error(`Observable '${name}' is read-only`);
  // The source is one function for both uses: with an argument it writes, without one it reads. An
  // empty args list therefore writes undefined, and the answer is what the source holds
  // afterwards.
  Reflect.apply(source, undefined, [args[0]]);
  return source();
}
