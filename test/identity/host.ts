// The whole application, with a look at its keys. It dies at the step that `DIE_AT` names.
import '../../server/main';
import os from 'node:os';
import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { getUserContext } from '../../sdk/context/current';
import { getUserRole } from '../../sdk/data/authority/authority';
import { GroupsTable } from '../../sdk/data/groups/groups';
import { removeGroup, restoreGroup } from '../../sdk/data/groups/lifecycle';
import { isPackageRowAdminSigned } from '../../sdk/data/packages/approval';
import { Packages } from '../../sdk/data/packages/packages';
import { PersistentVars, PersistentVarsTable } from '../../sdk/data/settings/persistent-vars-table';
import { Users, UsersTable } from '../../sdk/data/users/users';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import {
  type CredentialRecord,
  serializeCredentialRecord,
} from '../../sdk/identity/credential-record';
import { recoveryNoticesOf } from '../../sdk/key-resolution/recovery-notices';
import { rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { credentialStore } from '../../server/credentials/credential-store';
import { systemKeychain } from '../../server/credentials/keychain';
import { getDesktop } from '../../server/desktop/current';
import { getClientToken } from '../../server/loopback/client-token';
import { decryptDataForGroup } from '../../server/runtime-boot/runtime-keys';
import { meetAccident } from '../support/accidents';
import { appCommands } from '../support/app-commands';
import { approveJoiner } from '../support/approve-joiner';
import { serveCommands } from '../support/commands';
import { connectToAddress } from '../support/connect-to-address';

type Joiner = Parameters<typeof approveJoiner>[1]['joiner'];

/**
 * The values are functions, so nothing is patched until one entry is called. Two entries may share
 * a method and differ only in the moment: `published` dies before `rotateStoredSecretKey` has done
 * anything, `persisted` as soon as it has finished.
 */
const DEATHS = {
  staged: () => dieAt(credentialStore, 'setStagedKey', 'after'),
  published: () => dieAt(credentialStore, 'rotateStoredSecretKey', 'before'),
  persisted: () => dieAt(credentialStore, 'rotateStoredSecretKey', 'after'),
  'first secret': () => dieAt(PersistentVarsTable.prototype, 'replaceEncryptedValue', 'after'),
  profile: () => dieAt(UsersTable.prototype, 'save', 'after'),
  'first group row': () => dieAt(GroupsTable.prototype, 'save', 'after'),
  'all but the keychain': () => dieAt(credentialStore, 'completeStoredRewrap', 'before'),
  'sign-in': () => dieAt(credentialStore, 'setUserIdAndSecretKey', 'before'),
  'first start': () => dieAt(credentialStore, 'setUserIdAndSecretKey', 'after'),
};
export type Death = keyof typeof DEATHS;

/**
 * Swaps a method for one that kills the process. Given a prototype, the swap reaches every
 * instance that inherits the method, so the first call on whichever table comes first is fatal.
 */
function dieAt<Owner extends object>(owner: Owner, name: keyof Owner, when: 'before' | 'after') {
  const method = Reflect.get(owner, name) as (...args: unknown[]) => unknown;
  // A plain `function` is needed here: an arrow function would lose the `this` of the call, and
  // the original method could not run on its own instance.
  Reflect.set(owner, name, async function (this: Owner, ...args: unknown[]) {
    if (when === 'after') await method.apply(this, args);
    // SIGKILL cannot be caught, so no exit handler or `finally` block gets to tidy up. With
    // `before`, the original method is never run.
    process.kill(process.pid, 'SIGKILL');
  });
}

const keychain = systemKeychain('Orvel Safe Storage');
/**
 * The context is asked for on each call and not kept, so a command works with the user who is
 * current at that moment.
 */
const storeOf = async (storeId?: string) => (await getUserContext()).getDataContext(storeId);
const localDevice = async () => (await connectionManagerPromise).localDevice;

const commands = {
  ...appCommands,
  connect: connectToAddress,
  meetAccident,
  record: () => credentialStore.getCredentialRecord(),
  hasKeyBefore: async (publicKey: string) =>
    (await keychain.get(`Orvel Key Before ${publicKey}`)) !== undefined,
  /** As from a backup that is older than these keys. It holds from the next start on. */
  async putKeychainBack(record: CredentialRecord, laterKeys: string[]): Promise<void> {
    // The older record goes in first, then the entries filed under later keys are removed, which
    // leaves the keychain without a trace of the keys named in `laterKeys`.
    await keychain.set('Orvel Key', serializeCredentialRecord(record));
    for (const key of laterKeys) await keychain.delete(`Orvel Key Before ${key}`);
  },
  /** Leaves the keychain as a logout does. That holds from the next start on. */
  loseSignIn: () => keychain.delete('Orvel Key'),
  page: () => ({
    folder: getDesktop().app.paths.page,
    port: Number(process.env.FRONTEND_PORT),
    token: getClientToken(),
  }),
  profile: async (userId: string, storeId?: string) => Users(await storeOf(storeId)).get(userId),
  // Without `key` the question is about the user's role in general; with it, about the role that
  // this one public key carries.
  role: async (groupId: string, id: string, key?: string) =>
    getUserRole(groupId, id, await getUserContext(), key),
  // `loadingPromise` resolves to a function, and calling that function gives the present value.
  // Hence the second pair of brackets, here and in `rotatedAway`.
  notices: async () => (await recoveryNoticesOf(await getUserContext()).loadingPromise)(),
  rotatedAway: async () => (await rotatedAwayNoticeOf(await getUserContext()).loadingPromise)(),
  // The package must already be in the group: the `!` only satisfies the compiler and does not
  // check at run time. The same store supplies the row and is the one it is judged against.
  async mayAppRun(packageId: string, groupId: string): Promise<boolean> {
    const group = await storeOf(groupId);
    return isPackageRowAdminSigned((await Packages(group).get(packageId))!, group);
  },
  removeGroup: async (groupId: string) => removeGroup(await getUserContext(), groupId),
  restoreGroup: async (groupId: string) => restoreGroup(await getUserContext(), groupId),

  // This host's own device acts as the approver, while the joiner is described entirely by the
  // caller. The result is meant for `join` on the joiner's host.
  async approve(groupId: string, joiner: Joiner, role: GroupMemberRole): Promise<GroupApproval> {
    const { deviceId: approverDeviceId, keys: approverKeys } = await localDevice();
    const request = { groupId, role, joiner, approverKeys, approverDeviceId };
    return approveJoiner(await getUserContext(), request);
  },
  async join(approval: GroupApproval): Promise<void> {
    await importGroupApproval(await getUserContext(), approval, (await localDevice()).keys);
  },

  async saveSecret(name: string, scope: 'user' | 'device' | 'group', storeId?: string) {
    const row = { persistentVarId: '', name, scope, isSecret: true, value: { value: name } };
    await PersistentVars(await storeOf(storeId)).save(row);
  },
  /** A secret's value is its name. */
  async readSecret(name: string, storeId?: string): Promise<unknown> {
    // The table hands back the stored form, which still has to be decrypted. `storeId` must be the
    // same in both steps, since it selects the store and also the group whose key is used.
    const stored = await PersistentVars(await storeOf(storeId)).getPersistentVarValue(name);
    return decryptDataForGroup(String(stored), storeId);
  },
};
/**
 * Derived from the object itself, so a new command gets its type without a second list to
 * maintain.
 */
export type IdentityCommands = typeof commands;

// The name goes into the homes that the repository keeps.
Object.assign(os, { hostname: () => 'computer' });
// A relaunched process would be out of the test's hands, so the test starts the next one itself.
getDesktop().app.relaunchAfterExit = () => console.log('Asked for a restart');
// Without `DIE_AT` the lookup yields undefined and the optional call does nothing. The trap is set
// before commands are served, so even the first command can run into it.
DEATHS[process.env.DIE_AT as Death]?.();
serveCommands(commands);
