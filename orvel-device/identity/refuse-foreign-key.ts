import {
  ORVEL_SERVICES_REGISTERED_VAR,
  ORVEL_SERVICES_TOKEN_VAR,
} from '../../sdk/data/settings/app-settings';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { isRecovered } from '../../sdk/identity/staged-key';
import { evaluatePresentedKey } from '../../sdk/key-resolution/presented-key';
import type { RuntimeCredentialStore } from '../runtime/types';
import { trackedRowsOf } from '../store/past-versions';
import type { Account } from './account';

/** What a person, an app or an agent has decided bears a date, but for contacts. So does much that comes by itself. */
const DECISION = `SELECT 1 FROM ChangeTrackingV2 WHERE (createdAt > 1e9 OR tableName = 'UserTrustLevels')
  AND tableName NOT IN ('Users', 'Devices', 'Notifications', 'PersistentVars') AND value NOT LIKE '%.bundle.js"%'`;
/** The variables that the program does not set by itself. */
const OWN_VARIABLE = {
  scope: { $in: ['user', 'group'] },
  name: { $nin: [ORVEL_SERVICES_TOKEN_VAR, ORVEL_SERVICES_REGISTERED_VAR] },
};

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
  if (!profile?.publicKey) return; // new here
  if (isRecovered(keys.secretKey, await credentialStore?.getStagedKey?.())) return;
  const { state } = await evaluatePresentedKey({
    dataContext: userContext.userDataContext,
    userId: profile.userId,
    presentedKey: keys.publicKey,
    presentedBoxKey: keys.publicBoxKey,
    adopt: false,
    isOurs: true,
  });
  // Also while the anchors are silent: whoever has the computer could take it off the network.
  if (state !== 'vetoed' && state !== 'pending') return;
  const variables = PersistentVars(userContext.userDataContext);
  const decision = (await trackedRowsOf(variables))?.store.db.getSync(DECISION);
  const isUsed = profile.anchors ?? decision ?? (await variables.findOne(OWN_VARIABLE));
  throw new ForeignKeyError(!isUsed);
}
