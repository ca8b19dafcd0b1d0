import { z } from 'zod';
import type { DataContext } from '../../context/data-context';
import type { UserContext } from '../../context/user-context';
import { decryptData } from '../../crypto/boxes';
import { hydrateKeys, type KeySet, type PublicKeys } from '../../crypto/keys';
import { zodPeerId } from '../../orm/schema/field-schemas';
import type { SaveOptions } from '../../orm/types';
import { deepEqual } from '../../util/deep-equal';
import { resultOr } from '../../util/errors';
import { deterministicPvarId } from '../../util/ids';
import { type PersistentVarRow, PersistentVars } from '../settings/persistent-vars-table';
import { defineSystemTable } from '../system-table';
import { Groups, groupSchema } from './groups';
import { hasKeysOf } from './keys';

export const GROUP_SECRET_KEY_PVAR_PREFIX = 'groupSecretKey_';

export function groupSecretKeyPvarName(groupId: string): string {
  return GROUP_SECRET_KEY_PVAR_PREFIX + groupId;
}

/** The group's own copy of its key. Were the personal one lost, nobody could be let in, nor its secrets read. */
export const GroupKeyCopies = defineSystemTable({
  name: 'GroupKeyCopies',
  description: "a copy of the group's secret key, encrypted for the user, and of the founder's key",
  primaryKeyName: 'groupId',
  localOnly: true,
  schema: z.object({
    groupId: zodPeerId,
    encryptedKey: z.string(),
    founderKey: groupSchema.shape.founderKey,
  }),
});

/** Keeps a group's secret key in the personal store, encrypted for the user. */
export async function saveGroupSecretKey(
  personalContext: DataContext,
  groupId: string,
  groupSecretKey: string,
  groupKeys: PublicKeys,
  decidedBy: SaveOptions,
): Promise<PersistentVarRow> {
  validateGroupSecretKey(groupSecretKey, groupKeys);
  const variables = PersistentVars(personalContext);
  const name = groupSecretKeyPvarName(groupId);
  const persistentVarId = deterministicPvarId(name);
  for (const row of await variables.list({ name })) {
    if (row.persistentVarId !== persistentVarId) await variables.migrateLegacyId(row);
  }
  const value = { value: groupSecretKey };
  const row = { persistentVarId, name, scope: 'groupUser', isSecret: true, value } as const;
  const saved = await variables.save(row, decidedBy);
  await backUpGroupKey(personalContext.userContext.getDataContext(groupId));
  return saved;
}

/** Copies the group's key into its own store, again at each start: a rotation encrypts the key anew. */
export async function backUpGroupKey(group: DataContext): Promise<void> {
  const { dataContextId: groupId, userContext } = group;
  const variables = PersistentVars(userContext.userDataContext);
  const encryptedKey = await variables.getPersistentVarValue(groupSecretKeyPvarName(groupId));
  if (typeof encryptedKey !== 'string') return;
  const { founderKey } = (await Groups(userContext.userDataContext).get(groupId)) ?? {};
  const copies = GroupKeyCopies(group);
  const copy = { groupId, encryptedKey, ...(founderKey && { founderKey }) };
  // biome-ignore lint/plugin: the copy never leaves the device
  if (!deepEqual(await copies.get(groupId), copy)) await copies.save(copy);
}

/** Brings the key back into a personal store that has none. */
export async function bringBackGroupKey(group: DataContext): Promise<void> {
  const { dataContextId: groupId, userContext } = group;
  const variables = PersistentVars(userContext.userDataContext);
  const name = groupSecretKeyPvarName(groupId);
  const copy = await GroupKeyCopies(group).get(groupId);
  if (!copy || (await variables.getPersistentVarValue(name)) !== undefined) return;
  const persistentVarId = deterministicPvarId(name);
  const row = { persistentVarId, name, scope: 'groupUser', isSecret: true, value: {} } as const;
  await variables.replaceEncryptedValue(row, copy.encryptedKey);
}

export async function readGroupSecretKey(
  userContext: UserContext,
  groupId: string,
  userSecretKey: string,
): Promise<string> {
  const groupSecretKey = await openGroupSecretKey(userContext, groupId, userSecretKey);
  const group = await Groups(userContext.userDataContext).get(groupId);
  if (!group) throw new Error(`Could not find group record for group ${groupId}`);
  validateGroupSecretKey(groupSecretKey, group);
  return groupSecretKey;
}

async function openGroupSecretKey(
  { userDataContext }: UserContext,
  groupId: string,
  userSecretKey: string,
): Promise<string> {
  const name = groupSecretKeyPvarName(groupId);
  const stored = await PersistentVars(userDataContext).getPersistentVarValue(name);
  if (!stored) throw new Error(`Could not find secret key for group ${groupId}`);
  const groupSecretKey = decryptData(String(stored), userSecretKey);
  if (typeof groupSecretKey !== 'string' || !groupSecretKey) {
    throw new Error('Could not decrypt group secret key');
  }
  return groupSecretKey;
}

/** The key pair of a secret key; fails unless it is that group's. */
export function validateGroupSecretKey(groupSecretKey: string, group: PublicKeys): KeySet {
  const keys = keysOf(groupSecretKey);
  if (!keys || !hasKeysOf(keys, group)) {
    throw new Error("Group secret key does not match the group's public keys");
  }
  return keys;
}

/** A text that is no key at all is one more key that does not match. */
function keysOf(secretKey: string): KeySet | undefined {
  return resultOr(undefined, () => hydrateKeys(secretKey));
}
