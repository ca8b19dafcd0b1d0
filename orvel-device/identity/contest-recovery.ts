import { KEY_CONTEST_PURPOSE, signKeyContest } from '../../sdk/identity/key-contest';
import { applyKeyContest, setLocalKeyContest } from '../../sdk/key-resolution/contests';
import { CONTEST_CALL } from '../../sdk/services/registry';
import { errorMessage } from '../../sdk/util/errors';
import type { ConnectionManager } from '../net/connection-manager';
import { type Account, readProfileOfKey } from './account';
import { callRegistry, registriesAmong } from './service-anchor';

/** Objects to a recovery: on this device, in every handshake from now on, and at the registries. */
export async function contestRecovery(
  account: Account,
  connectionManager: ConnectionManager,
  pendingKey: string,
): Promise<void> {
  const { userId, publicKey, anchors = [] } = await readProfileOfKey(account);
  const at = new Date().toISOString();
  const signed = signKeyContest(
    { purpose: KEY_CONTEST_PURPOSE, userId, publicKey, pendingKey, at },
    account.keys.secretKey,
  );
  await setLocalKeyContest(signed);
  await applyKeyContest(account.userContext.userDataContext, signed);
  // A link may outlast the waiting time. Dialled again, it begins with a handshake.
  const links = connectionManager.getLinks();
  await Promise.all(links.map(({ deviceId }) => connectionManager.disconnectDevice(deviceId)));

  const sendTo = (url: string) =>
    callRegistry(CONTEST_CALL, signed, url).catch((error) => {
      if (!anchors.some((anchor) => anchor.url === url)) return; // it need not know the account
      throw new Error(
        `Only devices that connect to this one will hear of the contest; try again. ${errorMessage(error)}`,
      );
    });
  await Promise.all(registriesAmong(anchors).map(sendTo));
}
