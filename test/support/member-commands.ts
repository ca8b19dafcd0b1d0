import { connectionManagerPromise } from '../../orvel-device/net/managers';
import { getUserContext } from '../../sdk/context/current';
import type { KeySet } from '../../sdk/crypto/keys';
import type { GroupApproval } from '../../sdk/group-approval/approval-message';
import { importGroupApproval } from '../../sdk/group-approval/import-approval';
import { approveJoiner } from './approve-joiner';
import { connectToAddress } from './connect-to-address';

type ApprovalRequest = Omit<Parameters<typeof approveJoiner>[1], 'approverDeviceId'>;

/** What a whole application serves so that `connectHosts` and `admitHost` work with it. */
export const memberCommands = {
  /** Answers the id of the device that listens there. */
  connect: connectToAddress,
  async disconnect(deviceId: string): Promise<void> {
    await (await connectionManagerPromise).disconnectDevice(deviceId);
  },
  async approve(request: ApprovalRequest): Promise<GroupApproval> {
    const approverDeviceId = (await connectionManagerPromise).localDevice.deviceId;
    return approveJoiner(await getUserContext(), { ...request, approverDeviceId });
  },
  async join(approval: GroupApproval, keys: KeySet): Promise<void> {
    await importGroupApproval(await getUserContext(), approval, keys);
  },
};
