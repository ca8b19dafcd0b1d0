import type { Device } from '../device';
import type { Team } from '../team';

/**
 * Something that people do, or that happens to them. `choice` decides whatever it leaves open, from 0 to 999. It
 * notes in the team's ledger what must stand of it.
 */
export type Deed = (team: Team, device: Device, choice: number) => Promise<void>;

/** What leads to a fault that is known and not mended yet happens only with OPEN_FAULTS=1. */
export const hasOpenFaults = !!process.env.OPEN_FAULTS;
