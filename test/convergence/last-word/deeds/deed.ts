import type { Device } from '../device';
import type { Team } from '../team';

/**
 * Something that people do, or that happens to them. `choice` decides whatever it leaves open, from 0 to 999. It
 * notes in the team's ledger what must stand of it.
 */
export type Deed = (team: Team, device: Device, choice: number) => Promise<void>;
