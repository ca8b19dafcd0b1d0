import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { Groups } from '../../sdk/data/groups/groups';
import { resignGroupAuthority, resignSignedPackageRows } from '../../sdk/data/groups/re-sign';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { signUserObject } from '../../sdk/data/users/signing';
import { MAX_KEY_SUCCESSION, type User, Users } from '../../sdk/data/users/users';
import { handOverEntry } from '../../sdk/identity/key-succession';
import { extendSuccession } from '../../sdk/key-resolution/succession';
import { deepEqual } from '../../sdk/util/deep-equal';
import { errorMessage } from '../../sdk/util/errors';
import type { RuntimeCredentialStore } from '../runtime/types';
import { readOwnProfile } from './account';
import { resignVersions } from './resign-versions';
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
    await Users(personal).save(profile);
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

/**
 * Finishes a rotation that ended after the keychain took the new key. The retired key is given up
 * only when nothing needs it any more; after a failure, the next start tries again.
 */
export async function finishInterruptedRotation(
  userContext: UserContext,
  credentialStore: RuntimeCredentialStore,
): Promise<void> {
  try {
    const record = await credentialStore.getRecord();
    if (!record?.rewrapFrom || record.userId !== userContext.userId) return;
    const change = { oldSecretKey: record.rewrapFrom.secretKey, newSecretKey: record.secretKey };
    const issuedAt = record.previousPublicKeys?.at(-1)?.replacedAt ?? new Date().toISOString();
    const { isComplete, rewrappedSecrets, warnings } = await finishRotation(
      userContext,
      change,
      issuedAt,
    );
    logWarnings(warnings);
    if (!isComplete) return;
    await credentialStore.completeRewrap();
    console.log(
      `Finished an interrupted key rotation: ${rewrappedSecrets} secrets encrypted again`,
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

/** Answers the rows that could not be signed again, as those of a role that has been taken away. */
async function moveGroup(group: DataContext, profile: User, change: KeyChange): Promise<string[]> {
  // Without asking the anchors again: they have confirmed it, and we may be offline by now.
  const users = Users(group);
  if (!deepEqual(await users.get(profile.userId), profile)) await users.save({ ...profile });
  const signedByKey = hydrateKeys(change.oldSecretKey).publicKey;
  const options = { signedByKey, secretKey: change.newSecretKey };
  const authority = await resignGroupAuthority(group, options);
  await resignVersions(group, change);
  const packageRows = await resignSignedPackageRows(group, options);
  return [...authority.refused, ...packageRows.refused].map(
    ({ table, error }) => `a row of ${table} was not signed again (${error})`,
  );
}
