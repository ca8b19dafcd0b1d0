import type { DeviceInfo } from '../../sdk/data/devices/device-records';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { Listeners } from '../../sdk/util/listeners';

export interface ClockMismatch {
  readonly deviceId: string;
  /** One sentence for the user. */
  readonly message: string;
}

type Named = Pick<DeviceInfo, 'deviceId' | 'deviceName' | 'userName'>;

const MAX_DEVICES = 30;
/** How long a mismatch is listed: longer than the wait between two dials, which note it again. */
const KEPT_MS = 20 * 60_000;

/** The devices that cannot connect because their clock and ours differ too much. */
export class ClockMismatches {
  readonly #byDeviceId = new BoundedMap<string, ClockMismatch & { notedAt: number }>(MAX_DEVICES);
  readonly #changed = new Listeners('Error handling a change of clock mismatches:');

  list(): ClockMismatch[] {
    return [...this.#byDeviceId.values()]
      .filter(({ notedAt }) => performance.now() - notedAt < KEPT_MS)
      .map(({ deviceId, message }) => ({ deviceId, message }));
  }

  onChanged(listener: () => void): () => void {
    return this.#changed.add(listener);
  }

  note({ deviceId, deviceName, userName }: Named): void {
    const isNews = !this.list().some((mismatch) => mismatch.deviceId === deviceId);
    const other = deviceName ?? (userName ? `${userName}'s device` : `device ${deviceId}`);
    const message = `The clocks of this device and of ${other} are more than five minutes apart, so the two cannot connect. Check the date, time and time zone of both.`;
    this.#byDeviceId.set(deviceId, { deviceId, message, notedAt: performance.now() });
    if (!isNews) return;
    console.warn(message);
    this.#changed.notify();
  }

  forget(deviceId: string): void {
    if (this.#byDeviceId.delete(deviceId)) this.#changed.notify();
  }
}
