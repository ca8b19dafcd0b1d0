import { hasIdForm } from '../../util/ids';

export const PERSISTENT_VAR_SCOPES = [
  'device',
  'user',
  'group',
  'groupDevice',
  'groupUser',
] as const;
export type PersistentVarScope = (typeof PERSISTENT_VAR_SCOPES)[number];

/** Settings about a group that are not the group's lie in the personal store, under its id. */
export function persistentVarStorageName(
  name: string,
  scope: PersistentVarScope,
  dataContextId?: string,
): string {
  if (!PERSISTENT_VAR_SCOPES.includes(scope)) {
    throw new Error(`Invalid persistent variable scope: ${scope}`);
  }
  if (scope !== 'groupDevice' && scope !== 'groupUser') return name;
  if (!dataContextId) throw new Error(`Persistent variable scope ${scope} requires a data context`);
  return `${name}_${dataContextId}`;
}

export function packageScopedPersistentVarName(packageId: string, name: string): string {
  if (!hasIdForm(packageId))
    throw new Error(`Invalid package ID for persistent variable: ${packageId}`);
  if (typeof name !== 'string' || !name.trim()) {
    throw new Error('Persistent variable name must be a non-empty string');
  }
  return `${packageId}_${name}`;
}

export function packageScopedPersistentVarStorageName(
  packageId: string,
  name: string,
  scope: PersistentVarScope,
  dataContextId?: string,
): string {
  const scopedName = packageScopedPersistentVarName(packageId, name);
  return persistentVarStorageName(scopedName, scope, dataContextId);
}
