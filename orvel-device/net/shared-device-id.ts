import { z } from 'zod';
import type { DataBox } from '../../sdk/crypto/boxes';
import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import type { Connection } from '../../sdk/device-links/connection';
import type { Device } from '../../sdk/device-links/device';
import { zodPeerId } from '../../sdk/orm/schema/id-schema';
import {
  type AskMachine,
  introduceMachines,
  type SealedIdStatement,
  SHARED_DEVICE_ID_CALL,
} from '../../sdk/services/shared-device-id';
import { newDeviceId } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { withTimeout } from '../../sdk/util/timers';
import { type DeviceLink, PING_TIMEOUT_MS } from './device-link';

const HAS_CONNECTION_CALL = 'hasConnection';
/** A device that is back after a power cut or from another network waits as long for its new link. */
const EARLIER_LINK_TIMEOUT_MS = 3000;

const SHARED_ID_PURPOSE = 'orvel-shared-device-id';
/**
 * Sealed with the user's own key, for the same: nobody else can make one up. Nor can they read it, or a
 * fellow member could claim the next id in a group before this device does.
 */
const statementSchema = z.object({
  purpose: z.literal(SHARED_ID_PURPOSE),
  deviceId: zodPeerId,
  /** What the machine would go by from then on. */
  nextDeviceId: zodPeerId,
  /** The `nextDeviceId` of another machine. Only a living one can repeat what was just made up. */
  heardDeviceId: zodPeerId.nullable(),
});

/** Of one connection id: a connection to ourselves has two ends here. */
interface Ends {
  count: number;
  openCount: number;
}

/** What the two machines go by from then on. */
export interface NewDeviceIds {
  ownId: string;
  otherId: string;
}

/**
 * Notices when two machines go by one device id, as after a copy of a home folder. They would refuse
 * each other, and every other device would take what it has read of one for read of both. So each of
 * the two needs a new id. Anybody can claim an id, and so only the other machine itself is believed.
 */
export class SharedDeviceId {
  readonly #localDevice: Device;
  readonly #endsByConnectionId = new Map<string, Ends>();
  readonly #found = new Listeners<[NewDeviceIds]>('Error handling a shared device id:');
  #nextDeviceId: string;

  constructor(localDevice: Device) {
    this.#localDevice = localDevice;
    this.#nextDeviceId = newDeviceId(localDevice.userId);
  }

  /** This device needs a new id. It may be told more than once. */
  onFound(listener: (ids: NewDeviceIds) => void): () => void {
    return this.#found.add(listener);
  }

  /** Call it for every connection, before the handshake. */
  watch(connection: Connection): void {
    const { connectionId, socket } = connection;
    const ends = this.#endsByConnectionId.get(connectionId) ?? { count: 0, openCount: 0 };
    this.#endsByConnectionId.set(connectionId, ends);
    ends.count++;
    ends.openCount++;
    socket.onClose(() => {
      if (--ends.openCount === 0) this.#endsByConnectionId.delete(connectionId);
    });

    connection.on(HAS_CONNECTION_CALL, (id) => this.#endsByConnectionId.has(String(id)));
    const { name, request } = SHARED_DEVICE_ID_CALL;
    connection.on(name, (said) => {
      const { success, data } = request.safeParse(said);
      return success ? this.answer(data) : undefined;
    });
  }

  /** Whether another machine shows our id and key. Only the handshake proves that it has the key. */
  isShownBy(device: DeviceInfo, { connectionId }: Connection): boolean {
    const { deviceId, userId, publicKey } = this.#localDevice;
    if (device.deviceId !== deviceId || device.userId !== userId) return false;
    return (
      device.publicKey === publicKey && this.#endsByConnectionId.get(connectionId)?.count === 1
    );
  }

  /** For a verified link with this device's own id. */
  async meet(link: DeviceLink): Promise<void> {
    if (!link.isOwnedAs(this.#localDevice)) return; // others could keep the true one waiting
    await introduce(async (said) => this.answer(said), askOver(link));
  }

  /** Whether two links of one device id lead to two machines, which have been told so then. */
  async isBetween(link: DeviceLink, earlier: DeviceLink): Promise<boolean> {
    if (earlier.isStranger || !earlier.isOpen) return false;
    const { connection } = earlier;
    const isKnown = await withTimeout(
      link.connection.emit(HAS_CONNECTION_CALL, connection.connectionId),
      PING_TIMEOUT_MS,
      'No answer',
    ).catch(() => true);
    if (isKnown !== false) return false;
    try {
      // A ping of its own: one under way may have been answered before that connection was closed.
      await withTimeout(connection.ping(), EARLIER_LINK_TIMEOUT_MS, 'No answer');
    } catch {
      connection.closeLocal(); // it is dead, as the device has said, and must not be waited for again
      return false;
    }
    return introduce(askOver(link), askOver(earlier));
  }

  /**
   * Answers the other machine with what it needs as proof. Nobody could make up the id that this one has
   * just told, nor keep a statement from an earlier start, so whoever repeats it under our key is there.
   */
  answer(said: SealedIdStatement): SealedIdStatement {
    const { deviceId, userId, publicBoxKey } = this.#localDevice;
    if (this.#nextDeviceId === deviceId) this.#nextDeviceId = newDeviceId(userId); // it has been taken
    const ownId = this.#nextDeviceId;
    const heard = said && this.#open(said);
    if (said && (heard?.deviceId !== deviceId || heard.nextDeviceId === ownId)) return undefined;
    const otherId = heard?.nextDeviceId ?? null;
    if (otherId && heard?.heardDeviceId === ownId) this.#found.notify({ ownId, otherId });
    const statement: z.infer<typeof statementSchema> = {
      purpose: SHARED_ID_PURPOSE,
      deviceId,
      nextDeviceId: ownId,
      heardDeviceId: otherId,
    };
    return this.#localDevice.boxDataWithKeys(statement, publicBoxKey);
  }

  #open(said: DataBox): z.infer<typeof statementSchema> | undefined {
    if (said.fromPublicKey !== this.#localDevice.publicBoxKey) return undefined;
    try {
      return statementSchema.parse(this.#localDevice.openBoxWithSecretKey(said));
    } catch {
      return undefined; // made up
    }
  }
}

function introduce(first: AskMachine, second: AskMachine): Promise<boolean> {
  return withTimeout(introduceMachines(first, second), PING_TIMEOUT_MS, 'No answer').catch(
    () => false,
  );
}

function askOver({ connection }: DeviceLink): AskMachine {
  const { name, answer } = SHARED_DEVICE_ID_CALL;
  return async (said) => answer.parse(await connection.emit(name, said));
}
