import { hasIdForm } from '../../util/ids';

export const PERSISTENT_VAR_SCOPES = [
  'device',
  'user',
  'group',
  'groupDevice',
  'groupUser',
] as const;
export type PersistentVarScope = (typeof PERSISTENT_VAR_SCOPES)[number];

/** Such a setting has the same id on every device of the user, and another value on each. */
export function staysOnDevice(scope: unknown): boolean {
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

/**
 * A variable's row has the first name, unless a variable of another scope has taken that or may take it on
 * another device: an app may have a `userVar`, a `deviceVar` and a `groupVar` of one name.
 */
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
