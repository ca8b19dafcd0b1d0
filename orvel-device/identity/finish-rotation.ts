import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { Groups } from '../../sdk/data/groups/groups';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { signUserObject } from '../../sdk/data/users/signing';
import { MAX_KEY_SUCCESSION, type User, Users } from '../../sdk/data/users/users';
import { handOverEntry } from '../../sdk/identity/key-succession';
import { extendSuccession } from '../../sdk/key-resolution/succession';
import { UNASKED } from '../../sdk/orm/unasked';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import type { RuntimeCredentialStore } from '../runtime/types';
import { readOwnProfile } from './account';
import { resignGroup } from './resign-group';
import { keepRetiredKey } from './retired-key';
import { type KeyChange, rewrapSecrets } from './rewrap';

export interface RotationReport {
  rewrappedSecrets: number;
  warnings: string[];
  /** False when a group's store failed, and is worth another try. */
  isComplete: boolean;
}

const OLDEST_KEY_DROPPED = `A profile names ${MAX_KEY_SUCCESSION} earlier keys at most. A role that was granted to an older one must be granted again.`;

/** Moves everything that the old key wrapped or signed over to the new one. Safe to repeat. */
export async function finishRotation(
  userContext: UserContext,
  change: KeyChange,
  issuedAt: string,
): Promise<RotationReport> {
  const personal = userContext.userDataContext;
  await waitForVariableWrites(); // one of them may have been encrypted with the old key
  const rewrappedSecrets = await rewrapSecrets(personal, change);
  await keepRetiredKey(personal, change.oldSecretKey);
  const report: RotationReport = { rewrappedSecrets, warnings: [], isComplete: true };

  const before = await readOwnProfile(userContext);
  const profile = handProfileOver(before, change, issuedAt);
  if (profile !== before) {
    if (before.keySuccession?.length === MAX_KEY_SUCCESSION)
      report.warnings.push(OLDEST_KEY_DROPPED);
    // One from a backup must not undo what other devices have changed in it since.
    await Users(personal).save(profile, UNASKED);
  }

  // Removed groups too: once one is restored, nobody in it would count on the old key's word.
  for (const { groupId, name, disabled } of await Groups(personal).list()) {
    try {
      const refusals = await moveGroup(userContext.getDataContext(groupId), profile, change);
      report.warnings.push(...refusals.map((refusal) => `${name}: ${refusal}`));
    } catch (error) {
      report.warnings.push(`${name}: ${errorMessage(error)}`);
      report.isComplete = false;
    } finally {
      if (disabled) userContext.removeGroupDataContext(groupId);
    }
  }
  return report;
}

/** One that this device has made, and that some of its data has yet to go through. */
export interface ReopenedRotation extends KeyChange {
  issuedAt: string;
}

/**
 * Finishes a rotation that ended after the keychain took the new key, and repeats those that a backup has
 * not seen. After a failure, the next start tries again.
 */
export async function finishInterruptedRotation(
  userContext: UserContext,
  credentialStore: RuntimeCredentialStore,
): Promise<void> {
  try {
    const { publicKey } = (await userContext.getMe()) ?? {};
    const rotations = await credentialStore.reopenRotations(publicKey);
    const reports: RotationReport[] = [];
    for (const { issuedAt, ...change } of rotations) {
      reports.push(await finishRotation(userContext, change, issuedAt));
    }
    for (const { warnings } of reports) logWarnings(warnings);
    const last = reports.at(-1);
    if (!last || reports.some(({ isComplete }) => !isComplete)) return;
    await credentialStore.completeRewrap();
    console.log(
      `Finished an interrupted key rotation: ${last.rewrappedSecrets} secrets encrypted again`,
    );
  } catch (error) {
    console.error('Could not finish the interrupted key rotation:', error);
  }
}

export function logWarnings(warnings: readonly string[]): void {
  for (const warning of warnings) console.warn(`Key rotation: ${warning}`);
}

function handProfileOver(profile: User, change: KeyChange, issuedAt: string): User {
  if (profile.publicKey !== hydrateKeys(change.oldSecretKey).publicKey) return profile;
  const { secretKey, publicKey, publicBoxKey } = hydrateKeys(change.newSecretKey);
  const entry = handOverEntry({ userId: profile.userId, publicKey, issuedAt }, change.oldSecretKey);
  const keySuccession = extendSuccession(profile, entry);
  return signUserObject({ ...profile, publicKey, publicBoxKey, keySuccession }, secretKey);
}

async function moveGroup(group: DataContext, profile: User, change: KeyChange): Promise<string[]> {
  // Without asking the anchors again: they have confirmed it, and we may be offline by now.
  const users = Users(group);
  if (!deepEqual(await users.get(profile.userId), profile)) await users.save({ ...profile });
  return resignGroup(group, change);
}
