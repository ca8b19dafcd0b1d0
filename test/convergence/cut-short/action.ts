import type { Device } from '../last-word/device';
import type { Team } from '../last-word/team';

/** Something that a person does. A cut may come before any of its writes, and then they look, and do it again. */
export interface Action {
  /** On whose device. */
  readonly by: (team: Team) => Device;
  /** Shows only there, so it is not done again on another device. */
  readonly isLocal?: boolean;
  /** If it writes more often than the others. */
  readonly mostWrites?: number;
  /** What has to be there first. */
  readonly prepare?: (team: Team) => Promise<unknown>;
  /** As the window calls it. */
  readonly act: (team: Team, device: Device) => Promise<unknown>;
  /** Whether the device shows it as done. */
  readonly isDone: (team: Team, device: Device) => Promise<boolean>;
  /** Once it is done, whatever it is for comes to pass. Fails where it does not. */
  readonly prove?: (team: Team) => Promise<unknown>;
}
