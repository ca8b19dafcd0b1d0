import type { Checkpoints } from '../../store/checkpoints';

/** How far the log of another device has been read. */
export interface Bookmark {
  readonly position: number;
  /** Call it once everything before that position is stored. Does nothing if the checkpoints were cleared since. */
  moveTo(position: number): void;
}

/** The stored checkpoint of a Writer's device. Move it in the transaction of what it covers. */
export function storedBookmark(checkpoints: Checkpoints, deviceId: string): Bookmark {
  const { epoch } = checkpoints;
  return {
    position: checkpoints.get(deviceId),
    moveTo(position) {
      if (checkpoints.epoch === epoch) checkpoints.set(deviceId, position);
    },
  };
}

/**
 * The place in the log of a device whose user may only read. It is never stored: once the user is a Writer, reading
 * starts at the stored checkpoint and finds what was passed by. To begin anew, take another one.
 */
export class ReaderBookmark implements Bookmark {
  /** The checkpoints' epoch when this was made. */
  readonly epoch: number;
  position = 0;
  /** When a change was first passed by that may yet come to count. Absent if there is none. */
  deferredAt: number | undefined;

  constructor({ epoch }: Checkpoints) {
    this.epoch = epoch;
  }

  moveTo(position: number): void {
    this.position = position;
  }
}
