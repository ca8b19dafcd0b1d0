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
import { keepRetiredKey, readRetiredKeys } from './retired-key';
import { type Rotation, rewrapSecrets } from './rewrap';

export interface RotationReport extends GroupsReport {
  rewrappedSecrets: number;
}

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
  const profile = await handProfileOver(userContext, before, rotation);
  // Dated like the rotation, it stands over what other devices have changed before, but repeated on a backup
  // it undoes nothing that they have changed since.
  const writtenAt = Date.parse(rotation.issuedAt);
  if (profile !== before) await Users(personal).save(profile, { writtenAt });

  return { rewrappedSecrets, ...(await moveGroups(userContext, rotation)) };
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

async function handProfileOver(
  userContext: UserContext,
  before: User,
  { oldSecretKey, newSecretKey, issuedAt }: Rotation,
): Promise<User> {
  if (before.publicKey !== hydrateKeys(oldSecretKey).publicKey) return before;
  const profile = await makeRoomForKey(userContext, before, newSecretKey);
  const { secretKey, publicKey, publicBoxKey } = hydrateKeys(newSecretKey);
  const entry = handOverEntry({ userId: profile.userId, publicKey, issuedAt }, oldSecretKey);
  const keySuccession = extendSuccession(profile, entry);
  return signUserObject({ ...profile, publicKey, publicBoxKey, keySuccession }, secretKey);
}

/**
 * Drops the second of the user's earlier keys once the profile has no room for another. The first stays, since the groups
 * that they founded under it go by it: it hands over to the third.
 */
async function makeRoomForKey(userContext: UserContext, profile: User, secretKey: string) {
  const { userId, keySuccession = [] } = profile;
  const [first, second, third] = keySuccession;
  if (keySuccession.length < MAX_KEY_SUCCESSION || !first || !second || !third) return profile;
  const retiredKeys = await readRetiredKeys(userContext.userDataContext, secretKey);
  const signer = retiredKeys.find((key) => hydrateKeys(key).publicKey === first.publicKey);
  if (!signer) return profile; // then the first goes
  const { issuedAt } = second;
  const next = { userId, publicKey: third.publicKey, issuedAt };
  const link = { ...handOverEntry(next, signer).authorizedBy, issuedAt };
  return { ...profile, keySuccession: keySuccession.toSpliced(0, 2, link) };
}
