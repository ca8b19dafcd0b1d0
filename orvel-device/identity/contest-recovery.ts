/*
 * Signs the user's objection to a pending key and spreads it: it is stored locally, open links are
 * dropped so that peers meet it in a new handshake, and the registries are called last. Nothing is
 * signed until the pending key has been checked against the notices and, failing those, the
 * anchors themselves.
 */
import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { KEY_CONTEST_PURPOSE, signKeyContest } from '../../sdk/identity/key-contest';
import { applyKeyContest, setLocalKeyContest } from '../../sdk/key-resolution/contests';
import { recoveryNoticesOf } from '../../sdk/key-resolution/recovery-notices';
import { rotatedAwayNoticeOf } from '../../sdk/key-resolution/rotated-away';
import { CONTEST_CALL } from '../../sdk/services/registry';
import { errorMessage } from '../../sdk/util/errors';
import type { ConnectionManager } from '../net/connection-manager';
import { type Account, HOLDS_OLD_KEY, readProfileOfKey } from './account';
import { entryIn, viewAnchors } from './anchor-views';
import { callRegistry, registriesAmong } from './service-anchor';

const NO_RECOVERY =
  'No recovery with that key is known: neither a notice nor an anchor of this account names it';

/** Objects to a recovery: on this device, in every handshake from now on, and at the registries. */
export async function contestRecovery(
  account: Account,
  connectionManager: ConnectionManager,
  pendingKey: string,
): Promise<void> {
  const { userId, publicKey, anchors = [] } = await readProfileOfKey(account);
  await assertContestable(account, anchors, pendingKey);
  const at = new Date().toISOString();
  const signed = signKeyContest(
    { purpose: KEY_CONTEST_PURPOSE, userId, publicKey, pendingKey, at },
    account.keys.secretKey,
  );
  // Both local writes come before the links are dropped, since the handshakes that follow are to
  // carry the contest.
  await setLocalKeyContest(signed);
  await applyKeyContest(account.userContext.userDataContext, signed);
  // A link may outlast the waiting time. Dialled again, it begins with a handshake.
  const links = connectionManager.getLinks();
  await Promise.all(links.map(({ deviceId }) => connectionManager.disconnectDevice(deviceId)));

  const sendTo = (url: string) =>
    callRegistry(CONTEST_CALL, signed, url).catch((error) => {
      // A failure at a registry that is not among the profile's anchors is ignored. One at an
      // anchor rejects the call, yet the contest already stands on this device, and a retry signs
      // it anew with a fresh time.
      if (!anchors.some((anchor) => anchor.url === url)) return; // other registries need not know the account
      throw new Error(
        `Only devices that connect to this one will hear of the contest; try again. ${errorMessage(error)}`,
      );
    });
  await Promise.all(registriesAmong(anchors).map(sendTo));
}

/** A mistyped key would leave the true one uncontested, and its thief with the account. */
async function assertContestable(
  { userContext, keys }: Account,
  anchors: AnchorRef[],
  pendingKey: string,
): Promise<void> {
  if (!derivePublicBoxKey(pendingKey)) throw new Error('That is no public key');
  if (pendingKey === keys.publicKey) throw new Error("That is this account's own key");
  const rotatedAway = await rotatedAwayNoticeOf(userContext).loadingPromise;
  if (rotatedAway()) throw new Error(HOLDS_OLD_KEY);
  const notices = await recoveryNoticesOf(userContext).loadingPromise;
  // Only a notice marked as the user's own counts. A match spares the fetch below, so a contest
  // can begin even while the anchors are silent.
  if (notices().some((each) => each.own && each.pendingPublicKey === pendingKey)) return;
  const views = await viewAnchors(anchors, userContext.userId);
  if (!views.some((view) => entryIn(view, pendingKey))) throw new Error(NO_RECOVERY);
}
