/*
 * Wraps a transport so that each emit is preceded and followed by a check that the answering
 * device's user may read the store. A failed first check means that nothing is sent; a failed
 * second one discards the answer. Handlers are registered on the inner transport without a check.
 */
import { getUserAccessLevel } from '../../data/authority/authority';
import { AccessLevel } from '../../system/levels';
import type { IContractTransport } from '../types';
import { chooseDataContext } from './data-context';
import type { RemoteCaller } from './remote';
import { findCallerStanding } from './remote-caller';

/** Carries calls about a store only to a device whose user may read it: answers end up there, too. */
export function transportToReader(
  transport: IContractTransport,
  dataContextId: string,
  answerer: RemoteCaller,
): IContractTransport {
  async function assertMayRead(): Promise<void> {
    if (await mayRead(dataContextId, answerer)) return;
    const { deviceId } = answerer.remoteIdentity;
    throw new Error(`Permission denied: the user of device ${deviceId} may not read this store`);
  }
  return {
    on: (channel, handler) => transport.on(channel, handler),
    async emit(channel, ...args) {
      await assertMayRead();
      const answer = await transport.emit(channel, ...args);
      await assertMayRead(); // the caller may have been removed while we waited
      return answer;
    },
  };
}

async function mayRead(
  dataContextId: string,
  { userContext, remoteIdentity }: RemoteCaller,
): Promise<boolean> {
  // Throws by itself if the local user does not have this store.
  const store = chooseDataContext(userContext, dataContextId);
  const { userId, publicKey } = remoteIdentity;
  const isMember =
    !!store.groupId && (await getUserAccessLevel(store, userId, publicKey)) > AccessLevel.None;
  // A store without a group has no members to look up, so there just the user's own devices pass.
  return isMember || (await findCallerStanding(userContext, remoteIdentity)) === 'self';
}
