// Every device of the user keeps the keys that were replaced, sealed under the current one. A device
// that was away for a rotation comes back with secrets that only an earlier key opens.

import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import {
  boxDataWithKeys,
  type DataBox,
  decryptData,
  isBoxedFor,
  openBoxWithSecretKey,
} from '../../sdk/crypto/boxes';
import { derivePublicBoxKey, hydrateKeys } from '../../sdk/crypto/keys';
import { Invites } from '../../sdk/data/invites';
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { updateVariable } from '../../sdk/data/settings/update-variable';
import { keySucceeds } from '../../sdk/data/users/signing';
import type { RotatedAwayNotice } from '../../sdk/key-resolution/rotated-away';
import { handOversOf } from '../../sdk/key-resolution/succession';
import { UNASKED } from '../../sdk/orm/unasked';
import { coalesce } from '../../sdk/util/coalesce';
import { resultOr } from '../../sdk/util/errors';
import type { RuntimeCredentialStore } from '../runtime/types';
import type { Account } from './account';
import { invitesBroughtSince } from './brought-signatures';
import { moveGroups } from './move-groups';
import { type Rotation, rewrapSecrets } from './rewrap';

/** This device's former key, boxed for its next one, in case no other device is around by then. */
interface LeftKey {
  forPublicKey: string;
  box: DataBox;
}

const RETIRED_KEY_PREFIX = 'identityRetiredKey_';

/** Stores a replaced key for all of the user's devices. Secrets must be sealed under the present one by then. */
export async function keepRetiredKey(personal: DataContext, secretKey: string): Promise<void> {
  const name = RETIRED_KEY_PREFIX + hydrateKeys(secretKey).publicKey;
  const value = { value: secretKey };
  const row = { persistentVarId: '', name, scope: 'user', isSecret: true, value } as const;
  await PersistentVars(personal).save(row, UNASKED);
}

export async function leaveRetiredKey(
  { userContext, keys }: Account,
  { oldPublicKey, newPublicKey }: RotatedAwayNotice,
): Promise<void> {
  const publicBoxKey = derivePublicBoxKey(newPublicKey);
  if (oldPublicKey !== keys.publicKey || !publicBoxKey) return;
  const box = boxDataWithKeys(keys.secretKey, publicBoxKey, keys.secretKey);
  await updateVariable(leftKeyOf(userContext), (left) =>
    left?.forPublicKey === newPublicKey ? left : { forPublicKey: newPublicKey, box },
  );
}

/** Moves what is sealed under replaced keys to the present one. After a failure, the next start tries again. */
export async function inheritFromRetiredKeys(
  account: Account,
  credentialStore?: RuntimeCredentialStore,
): Promise<void> {
  const { userContext, keys } = account;
  try {
    const variable = leftKeyOf(userContext);
    await variable.ensureLoaded();
    const left = variable();
    if (left?.forPublicKey === keys.publicKey) {
      const secretKey = openBoxWithSecretKey<string>(left.box, keys.secretKey);
      const personal = userContext.userDataContext;
      // The old key's links are closed at the first start under the new one. Later, other devices bring theirs.
      const isKept = (await readRetiredKeys(personal, keys.secretKey)).includes(secretKey);
      if (!isKept) await closeBroughtLinks(userContext, hydrateKeys(secretKey).publicKey);
      await keepRetiredKey(personal, secretKey);
      await sealAnew(account); // first the personal store's secrets, which the groups keep copies of
      if (await inheritGroups(account, secretKey)) await updateVariable(variable, () => null);
    }
    await settleRetiredKeys(account, credentialStore);
  } catch (error) {
    console.error("Could not move this device's secrets to the new key:", error);
  }
}

/**
 * Signs anew in every group what this device had under the old key. The device that replaced the key has done the same,
 * but this one may stand in its place, put back from a backup. False while the anchors have yet to confirm the new key.
 */
async function inheritGroups({ userContext, keys }: Account, oldSecretKey: string) {
  const me = await userContext.getMe();
  if (me?.publicKey !== keys.publicKey) return false;
  const oldKey = hydrateKeys(oldSecretKey).publicKey;
  const handOver = me.keySuccession?.find(({ publicKey }) => publicKey === oldKey);
  // After a recovery the new key has no role until somebody lets it in.
  if (!handOver || !keySucceeds(me, oldKey)) return true;
  const change = { oldSecretKey, newSecretKey: keys.secretKey };
  const replacedAt = Date.parse(handOver.issuedAt);
  const { warnings, isComplete } = await moveGroups(userContext, change, replacedAt);
  for (const warning of warnings) console.warn(`New key: ${warning}`);
  return isComplete;
}

/**
 * A thief of the old key passes for one of the user's devices here, and may have left a link that lets in anybody.
 * From now on, the user is asked about whoever comes by it.
 */
async function closeBroughtLinks(userContext: UserContext, oldKey: string): Promise<void> {
  const { keySuccession = [] } = (await userContext.getMe()) ?? {};
  const handOver = keySuccession.find(({ publicKey }) => publicKey === oldKey);
  const replacedAt = Date.parse(handOver?.issuedAt ?? '') || 0; // without a word of that, at any time
  const personal = userContext.userDataContext;
  const invites = Invites(personal);
  const broughtIds = await invitesBroughtSince(personal, replacedAt);
  for (const invite of await invites.list({ mode: 'open', status: 'pending' })) {
    const isOurs = invite.direction === 'out' || invite.parentInviteId;
    if (isOurs && broughtIds.has(invite.inviteId)) {
      await invites.save({ ...invite, mode: 'approve' }, UNASKED);
    }
  }
}

/** The user's key, unless the box is for an earlier one: who sent it may not have heard of the new one. */
export async function keyThatOpens(box: DataBox, { userContext, keys }: Account): Promise<string> {
  const retiredKeys = await readRetiredKeys(userContext.userDataContext, keys.secretKey);
  return retiredKeys.find((secretKey) => isBoxedFor(secretKey, box)) ?? keys.secretKey;
}

/** Seals anew what arrives under an earlier key, or before that key did. Answers how to stop. */
export function watchForOldSecrets(
  account: Account,
  credentialStore?: RuntimeCredentialStore,
): () => void {
  const { userDataContext } = account.userContext;
  const sealArrivals = coalesce(() => settleRetiredKeys(account, credentialStore));
  const subscription = PersistentVars(userDataContext).dataChanged.subscribe(
    ({ source, dataObject: { isSecret } }) => {
      if (source !== 'remote' || !isSecret) return;
      sealArrivals().catch((error) => {
        if (!account.userContext.disposed) console.error('Could not seal a secret anew:', error);
      });
    },
  );
  return () => subscription.unsubscribe();
}

async function settleRetiredKeys(
  account: Account,
  credentialStore?: RuntimeCredentialStore,
): Promise<void> {
  await sealAnew(account);
  await credentialStore?.keepRotations(await knownRotations(account));
}

/** The rotations that led to the present key, as far as the replaced keys are here. */
async function knownRotations({ userContext, keys }: Account): Promise<Rotation[]> {
  const me = await userContext.getMe();
  if (me?.publicKey !== keys.publicKey || !me.keySuccession) return [];
  const retiredKeys = await readRetiredKeys(userContext.userDataContext, keys.secretKey);
  const secretKeysByPublicKey = new Map(
    [...retiredKeys, keys.secretKey].map((key) => [hydrateKeys(key).publicKey, key]),
  );
  return handOversOf(me).flatMap(({ publicKey, issuedAt, authorizedBy }) => {
    const oldSecretKey = secretKeysByPublicKey.get(authorizedBy?.publicKey ?? '');
    const newSecretKey = secretKeysByPublicKey.get(publicKey);
    return oldSecretKey && newSecretKey ? { oldSecretKey, newSecretKey, issuedAt } : [];
  });
}

async function sealAnew({ userContext, keys }: Account): Promise<void> {
  const personal = userContext.userDataContext;
  const triedKeys = new Set<string>();
  for (;;) {
    // Read again each time: a retired key may itself have been sealed under a later one.
    const retiredKeys = await readRetiredKeys(personal, keys.secretKey);
    const oldSecretKey = retiredKeys.find((key) => !triedKeys.has(key));
    if (!oldSecretKey) return;
    triedKeys.add(oldSecretKey);
    await rewrapSecrets(personal, { oldSecretKey, newSecretKey: keys.secretKey });
  }
}

export async function readRetiredKeys(personal: DataContext, secretKey: string): Promise<string[]> {
  const secrets = await PersistentVars(personal).list({ isSecret: true });
  return secrets.flatMap(({ name, value }) => {
    if (!name.startsWith(RETIRED_KEY_PREFIX)) return [];
    return resultOr([], () => decryptData<string>(String(value.value), secretKey));
  });
}

function leftKeyOf(userContext: UserContext) {
  return deviceVar<LeftKey | null>('identityRetiredKey', { defaultValue: null, userContext });
}
