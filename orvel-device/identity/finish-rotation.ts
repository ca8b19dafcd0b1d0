import type { UserContext } from '../../sdk/context/user-context';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { signUserObject } from '../../sdk/data/users/signing';
import { MAX_KEY_SUCCESSION, type User, Users } from '../../sdk/data/users/users';
import { handOverEntry } from '../../sdk/identity/key-succession';
import { extendSuccession } from '../../sdk/key-resolution/succession';
import type { RuntimeCredentialStore } from '../runtime/types';
import { readOwnProfile } from './account';
import { type GroupsReport, moveGroups } from './move-groups';
import { keepRetiredKey } from './retired-key';
import { type Rotation, rewrapSecrets } from './rewrap';

export interface RotationReport extends GroupsReport {
  rewrappedSecrets: number;
}

const OLDEST_KEY_DROPPED = `A profile names ${MAX_KEY_SUCCESSION} earlier keys at most. A role that was granted to an older one must be granted again.`;

/** Moves everything that the old key wrapped or signed over to the new one. Safe to repeat. */
export async function finishRotation(
  userContext: UserContext,
  rotation: Rotation,
): Promise<RotationReport> {
  const personal = userContext.userDataContext;
  await waitForVariableWrites(); // one of them may have been encrypted with the old key
  const rewrappedSecrets = await rewrapSecrets(personal, rotation);
  await keepRetiredKey(personal, rotation.oldSecretKey);

  const before = await readOwnProfile(userContext);
  const profile = handProfileOver(before, rotation);
  // Dated like the rotation, it stands over what other devices have changed before, but repeated on a backup
  // it undoes nothing that they have changed since.
  const writtenAt = Date.parse(rotation.issuedAt);
  if (profile !== before) await Users(personal).save(profile, { writtenAt });
  const isOldestDropped = profile !== before && before.keySuccession?.length === MAX_KEY_SUCCESSION;

  const { warnings, isComplete } = await moveGroups(userContext, rotation);
  if (isOldestDropped) warnings.unshift(OLDEST_KEY_DROPPED);
  return { rewrappedSecrets, warnings, isComplete };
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
    const me = await userContext.getMe();
    const reports: RotationReport[] = [];
    for (const rotation of await credentialStore.unfinishedRotations(me?.publicKey)) {
      const report = await finishRotation(userContext, rotation);
      logWarnings(report.warnings);
      reports.push(report);
    }
    const last = reports.at(-1);
    if (!last || !reports.every(({ isComplete }) => isComplete)) return;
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

function handProfileOver(profile: User, { oldSecretKey, newSecretKey, issuedAt }: Rotation): User {
  if (profile.publicKey !== hydrateKeys(oldSecretKey).publicKey) return profile;
  const { secretKey, publicKey, publicBoxKey } = hydrateKeys(newSecretKey);
  const entry = handOverEntry({ userId: profile.userId, publicKey, issuedAt }, oldSecretKey);
  const keySuccession = extendSuccession(profile, entry);
  return signUserObject({ ...profile, publicKey, publicBoxKey, keySuccession }, secretKey);
}
