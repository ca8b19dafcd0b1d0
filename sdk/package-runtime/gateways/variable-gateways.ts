import type { DataContext } from '../../context/data-context';
import { getUserRole } from '../../data/authority/authority';
import {
  packageScopedPersistentVarName,
  persistentVarStorageNames,
} from '../../data/settings/names';
import { type PersistentVar, persistentVar } from '../../data/settings/persistent-var';
import { PersistentVars } from '../../data/settings/persistent-vars-table';
import { updateVariable } from '../../data/settings/update-variable';
import { writeNotAuthorized } from '../../data/write-check';
import { escapeFilterText } from '../../orm/query/filter-operands';
import { GroupMemberRole } from '../../system/levels';
import { copyIsolatedValue } from './copy-isolated-value';
import type { IsolatedPackagePersistentVarGateway, IsolatedPersistentVarRef } from './types';

/** A package that does not share what the user keeps under its id for all stores has values of its own for this one. */
export function createIsolatedPackagePersistentVarGateway(
  dataContext: DataContext,
  sharesUsersVariables: (packageId: string) => Promise<boolean> = async () => true,
): IsolatedPackagePersistentVarGateway {
  const isForAllStores = ({ scope }: IsolatedPersistentVarRef) =>
    scope === 'user' || scope === 'device';

  async function load(asked: IsolatedPersistentVarRef): Promise<PersistentVar> {
    const isShared = !isForAllStores(asked) || (await sharesUsersVariables(asked.packageId));
    const ref = isShared ? asked : inThisStoreOnly(asked);
    await assertIsOpen(dataContext, ref);
    const { packageId, scope, name } = ref;
    const variable = persistentVar(packageScopedPersistentVarName(packageId, name), scope, {
      userContext: dataContext.userContext,
      ...(scope.startsWith('group') && { dataContext }),
    });
    await variable.ensureLoaded();
    await assertIsOpen(dataContext, ref); // the row may have turned secret meanwhile
    return variable;
  }

  return {
    get: async (ref) => copyIsolatedValue((await load(ref))()),
    async set(ref, value) {
      const copy = copyForStorage(value);
      if (ref.scope === 'group') await assertIsWriter(dataContext);
      const variable = await load(ref);
      await updateVariable(variable, () => copy);
      return copyIsolatedValue(variable());
    },
    async subscribe(ref, callback) {
      const variable = await load(ref);
      const tell = () => callback(copyIsolatedValue(variable()));
      // The user may have installed another package of this id since.
      const tellIfStillShared = () =>
        load(ref).then(
          (current) => current === variable && tell(),
          () => {},
        );
      const isGuarded = dataContext.groupId && isForAllStores(ref);
      const subscription = variable.subscribe(isGuarded ? tellIfStillShared : tell);
      return () => subscription.dispose();
    },
  };
}

/** Keeps variables in memory, to run a package without a store, as its tests do. Knows neither scopes nor secrets. */
export function createMemoryIsolatedPackagePersistentVarGateway(): IsolatedPackagePersistentVarGateway {
  const valuesByKey = new Map<string, unknown>();
  const subscriptions = new Set<{ key: string; callback(value: unknown): void }>();
  const keyOf = ({ packageId, scope, name }: IsolatedPersistentVarRef) =>
    `${packageId}:${scope}:${name}`;

  return {
    get: async (ref) => copyIsolatedValue(valuesByKey.get(keyOf(ref))),
    async set(ref, value) {
      const copy = copyForStorage(value);
      valuesByKey.set(keyOf(ref), copy);
      for (const { key, callback } of [...subscriptions]) {
        if (key === keyOf(ref)) callback(copyIsolatedValue(copy));
      }
      return copyIsolatedValue(copy);
    },
    async subscribe(ref, callback) {
      const subscription = { key: keyOf(ref), callback };
      subscriptions.add(subscription);
      return () => void subscriptions.delete(subscription);
    },
  };
}

/** The variable in a scope of this store alone. A name with the store's id would not do: any package can ask for it. */
function inThisStoreOnly({ packageId, scope, name }: IsolatedPersistentVarRef) {
  const ownScope = scope === 'user' ? 'groupUser' : 'groupDevice';
  return { packageId, scope: ownScope, name: `${name}_${scope}` } as const;
}

async function assertIsOpen(
  dataContext: DataContext,
  { packageId, scope, name }: IsolatedPersistentVarRef,
): Promise<void> {
  const { userContext, dataContextId } = dataContext;
  if (!userContext.userId) throw new Error('Package persistent variables require a signed-in user');
  const scopedName = packageScopedPersistentVarName(packageId, name);
  const names = persistentVarStorageNames(scopedName, scope, dataContextId);
  const store = scope === 'group' ? dataContext : userContext.userDataContext;
  const rows = await PersistentVars(store).list({ name: { $in: names.map(escapeFilterText) } });
  if (rows.some(({ isSecret }) => isSecret))
    throw new Error('Secret persistent variables are not readable by packages');
}

/** No other device takes a Reader's value, so this one would differ from the group's for good. */
async function assertIsWriter({ groupId, userContext }: DataContext): Promise<void> {
  const { userId } = userContext;
  if (!groupId || (await getUserRole(groupId, userId, userContext)) >= GroupMemberRole.Writer)
    return;
  throw writeNotAuthorized('PersistentVars', `${userId} isn't a Writer in the group`);
}

function copyForStorage(value: unknown): unknown {
  if (value === undefined) throw new Error('Persistent variable value must be copyable');
  return copyIsolatedValue(value);
}
