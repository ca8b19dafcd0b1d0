import { Packages } from '../../sdk/data/packages/packages';
import { evaluatePresentedKey } from '../../sdk/key-resolution/presented-key';
import { orvelCorePackageId } from '../../sdk/system/ids';
import type { RuntimeCredentialStore } from '../runtime/types';
import type { Account } from './account';

export class ForeignKeyError extends Error {
  override message =
    'This secret key does not belong to this user ID. If you have replaced your key on another device, try again once you are online.';

  constructor(readonly isStoreUnused: boolean) {
    super();
  }
}

/** Refuses a key that neither the stored profile nor the user's anchors know: nobody would take what it signs. */
export async function refuseForeignKey(
  { userContext, keys }: Account,
  credentialStore?: RuntimeCredentialStore,
): Promise<void> {
  const profile = await userContext.getMe();
  const staged = await credentialStore?.getStagedKey?.();
  if (!profile?.publicKey) return; // new here
  // Just recovered. Where no anchor was there to list the new key, anybody could have made it.
  if (staged?.anchors?.length && staged.secretKey === keys.secretKey) return;
  const { state } = await evaluatePresentedKey({
    dataContext: userContext.userDataContext,
    userId: profile.userId,
    presentedKey: keys.publicKey,
    presentedBoxKey: keys.publicBoxKey,
    adopt: false,
    isOurs: true,
  });
  // Also while the anchors are silent: whoever has the computer could take it off the network.
  if (state === 'vetoed' || state === 'pending') {
    const ownPackages = { packageId: { $ne: orvelCorePackageId } };
    throw new ForeignKeyError(
      (await Packages(userContext.userDataContext).count(ownPackages)) === 0,
    );
  }
}
