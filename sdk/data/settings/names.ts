import { hasIdForm } from '../../util/ids';

export const PERSISTENT_VAR_SCOPES = [
  'device',
  'user',
  'group',
  'groupDevice',
  'groupUser',
] as const;
export type PersistentVarScope = (typeof PERSISTENT_VAR_SCOPES)[number];

/** Whether the setting has a value of its own on each device, under the same id. */
export function isDeviceScope(scope: unknown): boolean {
  return scope === 'device' || scope === 'groupDevice';
}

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

/** The two names that a variable's row may have: the second is for when another scope has taken the first. */
export function persistentVarStorageNames(
  name: string,
  scope: PersistentVarScope,
  dataContextId?: string,
): readonly [usual: string, ofScope: string] {
  const usual = persistentVarStorageName(name, scope, dataContextId);
  return [usual, nameOfScope(usual, scope)];
}

export function nameOfScope(storedName: string, scope: PersistentVarScope): string {
  return `${storedName}_${scope}`;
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
