import type { UserContext } from '../../context/user-context';
import type { PersistentVarScope } from './names';
import { type PersistentVar, type PersistentVarOptions, VariableBinding } from './variable-binding';

export type { PersistentVar, PersistentVarOptions };

/** A variable that has no default may hold nothing, and its type says so. */
export interface PersistentVarMaker {
  <Value>(
    name: string,
    options: PersistentVarOptions<Value> & { defaultValue: Value },
  ): PersistentVar<Value>;
  <Value>(name: string, options?: PersistentVarOptions<Value>): PersistentVar<Value | undefined>;
}

/** Stays on this device. */
export const deviceVar = makerFor('device');
/** Shared by the user's devices. */
export const userVar = makerFor('user');
/** Shared by the members of a group. */
export const groupVar = makerFor('group');
/** One value for each group, on this device. */
export const groupDeviceVar = makerFor('groupDevice');
/** One value for each group, shared by the user's devices. */
export const groupUserVar = makerFor('groupUser');

type VariablesByRequest = Map<string, PersistentVar>;
const variablesOfProcess: VariablesByRequest = new Map();
const variablesByUserContext = new WeakMap<UserContext, VariablesByRequest>();

function makerFor(scope: PersistentVarScope): PersistentVarMaker {
  return <Value>(name: string, options?: PersistentVarOptions<Value>) =>
    persistentVar(name, scope, options);
}

/** An equal request answers the same object, whatever its other options. */
export function persistentVar<Value>(
  name: string,
  scope: PersistentVarScope,
  options?: PersistentVarOptions<Value>,
): PersistentVar<Value>;
export function persistentVar(
  name: string,
  scope: PersistentVarScope,
  options: PersistentVarOptions = {},
): PersistentVar {
  const { userContext, dataContext } = options;
  const variables = variablesOf(userContext ?? dataContext?.userContext);
  const request = JSON.stringify([scope, name, Boolean(userContext), dataContext?.dataContextId]);
  const known = variables.get(request);
  if (known) return known;
  const { variable } = new VariableBinding(name, scope, options, () => {
    if (variables.get(request) === variable) variables.delete(request);
  });
  variables.set(request, variable);
  return variable;
}

function variablesOf(userContext?: UserContext): VariablesByRequest {
  if (!userContext) return variablesOfProcess;
  const variables = variablesByUserContext.get(userContext) ?? new Map();
  variablesByUserContext.set(userContext, variables);
  return variables;
}
