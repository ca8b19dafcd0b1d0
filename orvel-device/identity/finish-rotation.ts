import type { UserContext } from '../../sdk/context/user-context';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { waitForVariableWrites } from '../../sdk/data/settings/pending-writes';
import { keySucceeds, signUserObject } from '../../sdk/data/users/signing';
import { MAX_KEY_SUCCESSION, type User, Users } from '../../sdk/data/users/users';
import { handOverEntry } from '../../sdk/identity/key-succession';
import { extendSuccession } from '../../sdk/key-resolution/succession';
import type { RuntimeCredentialStore } from '../runtime/types';
import { readOwnProfile } from './account';
import { type GroupsReport, keysWithRoles, moveGroups } from './move-groups';
import { keepRetiredKey, readRetiredKeys } from './retired-key';
import { type Rotation, rewrapSecrets } from './rewrap';

export interface RotationReport extends GroupsReport {
  rewrappedSecrets: number;
}

const ROLE_LOST = `A profile names ${MAX_KEY_SUCCESSION} earlier keys at most. A role that was granted to an older one must be granted again.`;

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

  const { warnings, isComplete } = await moveGroups(userContext, rotation);
  const forgotten = before.keySuccession?.find((link) => !keySucceeds(profile, link.publicKey));
  if (forgotten && (await keysWithRoles(userContext)).has(forgotten.publicKey)) {
    warnings.unshift(ROLE_LOST);
  }
  return { rewrappedSecrets, warnings, isComplete };
}

/** Finishes a rotation that was cut short, and repeats those that a backup has missed. The next start tries again. */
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
 * A role counts only for keys that the profile leads back to, and that has room for eight. So the oldest one
 * to which no role was given makes room: the key before it hands over to the one after it.
 */
async function makeRoomForKey(userContext: UserContext, profile: User, secretKey: string) {
  const { userId, publicKey, keySuccession = [] } = profile;
  if (keySuccession.length < MAX_KEY_SUCCESSION) return profile;
  const needed = await keysWithRoles(userContext);
  const place = keySuccession.findIndex((link) => !needed.has(link.publicKey));
  const [before, spared, after] = [-1, 0, 1].map((step) => keySuccession[place + step]);
  const retiredKeys = await readRetiredKeys(userContext.userDataContext, secretKey);
  const signer = retiredKeys.find((key) => hydrateKeys(key).publicKey === before?.publicKey);
  if (!spared || !signer) return profile; // then the oldest goes
  const { issuedAt } = spared;
  const next = { userId, publicKey: after?.publicKey ?? publicKey, issuedAt };
  const link = { ...handOverEntry(next, signer).authorizedBy, issuedAt };
  return { ...profile, keySuccession: keySuccession.toSpliced(place - 1, 2, link) };
}
