import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { NOTIFICATIONS_CONTRACT_VERSION } from '../../sdk/contracts/system/notifications';
import { connectionContractTransport } from '../../sdk/contracts/transports';
import type { ContractCall } from '../../sdk/contracts/types';
import {
  isNotificationRetraction,
  type NotificationEnvelope,
  sealNotificationEnvelope,
} from '../../sdk/data/notifications/envelope';
import type { UserAddress } from '../../sdk/services/addresses';
import { notificationsContractId } from '../../sdk/system/ids';
import { errorMessage } from '../../sdk/util/errors';
import { isPlainObject } from '../../sdk/util/plain-object';
import { withTimeout } from '../../sdk/util/timers';
import type { DeviceLink } from '../net/device-link';
import type { Network } from '../net/managers';
import type { Member } from './members';
import type { NotificationRecord } from './records';

/** Keeps sealed notifications for a recipient of whom no device is connected. */
export interface NotificationMailbox {
  /** Answers whether the envelope was taken. One that was not is offered again later. */
  post(envelope: NotificationEnvelope, recipient: UserAddress): Promise<boolean>;
}

/** A recipient's device has stored the record, or their mailbox holds it, sealed for the key they had. */
export type Delivery = 'received' | 'posted';

const ANSWER_TIMEOUT_MS = 15_000;

/** Takes one record to a member: to their connected devices, else to their mailbox. */
export class Courier {
  mailbox: NotificationMailbox | undefined;
  readonly #network: Network;

  constructor(network: Network) {
    this.#network = network;
  }

  /** Answers nothing when there is no way to the recipient now. */
  async deliver(record: NotificationRecord, recipient: Member): Promise<Delivery | undefined> {
    if (await this.handOver(record, recipient)) return 'received';
    return (await this.#post(record, recipient)) ? 'posted' : undefined;
  }

  /** Hands a record to each connected device of the recipient, since those may be out of touch with one another. */
  async handOver(record: NotificationRecord, recipient: Member): Promise<boolean> {
    const links = this.#network.connectionManager
      .getLinks(record.groupId)
      .filter(({ device }) => isDeviceOf(recipient, device));
    const deliveries = links.map((link) => deliverOver(link, record));
    return Promise.any(deliveries).then(
      () => true,
      () => false,
    );
  }

  /** Keeping a group in step needs links to only some of its devices. Completes with the dials. */
  async dial(recipient: Member): Promise<void> {
    const { connectionManager, networkManager } = this.#network;
    const known = (await connectionManager.directory.listStores()).flatMap(
      ({ devices }) => devices,
    );
    const theirs = known.filter((device) => isDeviceOf(recipient, device));
    const deviceIds = new Set(theirs.map(({ deviceId }) => deviceId));
    const dials = [...deviceIds].map((deviceId) =>
      networkManager.connectToDevice(deviceId, recipient.userId),
    );
    await Promise.all(dials);
  }

  async #post(record: NotificationRecord, recipient: Member): Promise<boolean> {
    const { userId, publicKey, publicBoxKey } = recipient;
    if (!this.mailbox || !publicKey || !publicBoxKey) return false;
    const { keys } = this.#network.connectionManager.localDevice;
    try {
      const envelope = sealNotificationEnvelope(record, keys, publicBoxKey);
      return await this.mailbox.post(envelope, { userId, publicKey });
    } catch (error) {
      console.debug(`[notifications] the mailbox of ${userId} failed: ${errorMessage(error)}`);
      return false;
    }
  }
}

/** Compares the key too: a public group lets anybody connect under any user's id. */
function isDeviceOf(member: Member, device: UserAddress): boolean {
  return device.userId === member.userId && device.publicKey === member.publicKey;
}

async function deliverOver({ connection, deviceId }: DeviceLink, record: NotificationRecord) {
  const call: ContractCall = {
    contractId: notificationsContractId,
    version: NOTIFICATIONS_CONTRACT_VERSION,
    member: 'tool',
    name: isNotificationRetraction(record) ? 'deliverRetraction' : 'deliverNotification',
    operation: 'run',
    args: [record],
    dataContextId: record.groupId,
  };
  try {
    const sent = connectionContractTransport(connection).emit(CONTRACT_REQUEST_CHANNEL, call);
    const answer = await withTimeout(sent, ANSWER_TIMEOUT_MS, 'It did not answer');
    if (!isPlainObject(answer) || answer.accepted !== true) throw new Error('It did not accept');
  } catch (error) {
    // A refusal is nothing unusual: a device that has just joined may not know yet who the members are.
    console.debug(`[notifications] not delivered to device ${deviceId}: ${errorMessage(error)}`);
    throw error;
  }
}
