import { peekUserContext } from '../context/current';
import type { UserContext } from '../context/user-context';
import { findResolution } from '../data/key-resolutions';
import { deviceVar } from '../data/settings/persistent-var';
import { updateVariable } from '../data/settings/update-variable';
import type { User } from '../data/users/users';
import { Emitter } from '../events/events';
import type { AnchorOutcome } from '../identity/anchor-hooks';
import { evaluatePresentedKey } from './presented-key';

/** Tells that this device's key was replaced elsewhere, and that it has to be paired again. */
export interface RotatedAwayNotice {
  userId: string;
  oldPublicKey: string;
  newPublicKey: string;
  seenFromDeviceId?: string;
  detectedAt: string;
}

export const identityRotatedAwayVar = rotatedAwayNoticeOf();

export const identityRotatedAwayEvent = new Emitter<RotatedAwayNotice>('identityRotatedAway');

/** The notice of this device: that of the given user context, else of the process's. */
export function rotatedAwayNoticeOf(userContext?: UserContext) {
  return deviceVar<RotatedAwayNotice | null>('identityRotatedAway', {
    defaultValue: null,
    userContext,
  });
}

/**
 * Called when our own user id turns up under another key. Only the anchors' word makes it true. It is
 * judged against `record`, or else against the stored profile, which may have taken the new key already.
 * A caller who has just asked the anchors hands their answers in as `outcomes`.
 */
export async function detectIdentityRotatedAway(
  me: { userId: string; publicKey: string; record?: User; outcomes?: readonly AnchorOutcome[] },
  presented: { userId: string; publicKey: string; publicBoxKey: string; deviceId?: string },
  userContext = peekUserContext(),
): Promise<RotatedAwayNotice | undefined> {
  const { userId, publicKey, publicBoxKey, deviceId } = presented;
  if (userId !== me.userId || publicKey === me.publicKey || !userContext) return undefined;
  await userContext.loadingPromise;
  const { state } = await evaluatePresentedKey({
    dataContext: userContext.userDataContext,
    userId,
    presentedKey: publicKey,
    presentedBoxKey: publicBoxKey,
    record: me.record,
    outcomes: me.outcomes,
    adopt: false,
  });
  if (state !== 'confirmed-rotation' && state !== 'confirmed-recovery') return undefined;

  const notice: RotatedAwayNotice = {
    userId,
    oldPublicKey: me.publicKey,
    newPublicKey: publicKey,
    ...(deviceId && { seenFromDeviceId: deviceId }),
    detectedAt: new Date().toISOString(),
  };
  const byDevice = deviceId ? ` by device ${deviceId}` : '';
  console.error(
    `This device's key for user ${userId} was confirmed rotated away${byDevice}; pair this device again`,
  );
  await updateVariable(rotatedAwayNoticeOf(userContext), () => notice).catch((error) => {
    console.error('Could not persist identityRotatedAway state', error);
  });
  void identityRotatedAwayEvent.emit(notice);
  return notice;
}

/**
 * Whether this device's key has handed over to another. Whoever still comes with it may be its thief, and no longer
 * passes for one of the user's devices. After a recovery that may as well be the one with the new key.
 */
export async function hasHandedOver(publicKey: string, userContext: UserContext): Promise<boolean> {
  const notice = (await rotatedAwayNoticeOf(userContext).loadingPromise)();
  if (notice?.oldPublicKey !== publicKey) return false;
  const { userId, newPublicKey: presentedKey } = notice;
  const claim = { dataContext: userContext.userDataContext, userId, presentedKey };
  return (await findResolution(claim))?.successionByRecordKey ?? false;
}

/** The notice is settled once the device holds the new key, or another that the anchors confirm. */
export async function clearRotatedAwayNotice(
  {
    userId,
    deviceKey,
    anchorsConfirmed,
  }: { userId: string; deviceKey: string; anchorsConfirmed?: boolean },
  userContext = peekUserContext(),
): Promise<void> {
  if (!userContext) return;
  const isSettled = (notice: RotatedAwayNotice | null) =>
    notice?.userId === userId && (anchorsConfirmed || notice.newPublicKey === deviceKey);
  try {
    await updateVariable(rotatedAwayNoticeOf(userContext), (notice) =>
      isSettled(notice) ? null : notice,
    );
  } catch (error) {
    console.error('Could not clear identityRotatedAway state', error);
  }
}
