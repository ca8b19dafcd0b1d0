import type { Device } from '../device';
import type { Team } from '../team';
import type { Deed } from './deed';
import { page, startList } from './texts';

const HOUR_MS = 3_600_000;

export const restart: Deed = async (team, device) => {
  team.tell(device, 'is started again');
  await device.restart();
};

export const rotate: Deed = async (team, device, choice) => {
  await device.pairAgain();
  const commitsBeforeKill = choice % 3 === 0 ? choice % 20 : undefined;
  const end =
    commitsBeforeKill === undefined ? '' : `, and is killed after ${commitsBeforeKill} commits`;
  team.tell(device, `replaces the key${end}`);
  await device.rotate(commitsBeforeKill);
  team.ledger.removeKeyOf(device.human, device.human.devices);
};

/** One clock goes wrong, or both of a user, as after a power cut. If any is, all get the right time again. */
export const clock: Deed = async (team, device, choice) => {
  const wrong = team.devices.filter(({ skewMs }) => skewMs !== 0);
  for (const one of wrong) {
    await one.setClock(0);
    team.tell(one, 'has the right time again');
  }
  if (wrong.length > 0) return;
  const hours = [1, 9, 24 * 30, 24 * 365, -24 * 30][choice % 5]!;
  for (const one of choice % 4 === 0 ? device.human.devices : [device]) {
    await one.setClock(hours * HOUR_MS);
    team.tell(one, `has a clock ${hours} hours ahead`);
  }
};

const backups = new WeakMap<Team, { device: Device; putBack: () => Promise<boolean> }>();

/** A device is backed up, and the next time put back to that. */
export const backup: Deed = async (team, device) => {
  const made = backups.get(team);
  if (!made) {
    backups.set(team, { device, putBack: device.backUp() });
    team.tell(device, 'is backed up');
    return;
  }
  backups.delete(team);
  if (!(await made.putBack())) return;
  team.tell(made.device, 'is put back from the backup');
  const { human } = made.device;
  if (human.identity.user.keySuccession) team.ledger.removeKeyOf(human, human.devices);
  team.noteStoreGoneBack();
};

export const loss: Deed = async (team, device) => {
  const other = device.human.devices.find((one) => one !== device)!;
  if (other.identity !== device.identity || other.skewMs !== device.skewMs) return;
  team.tell(device, 'loses its personal store');
  await device.losePersonalStore(other);
  team.noteStoreGoneBack();
};

/**
 * Of all that somebody has, and with it the key. Another leader lets them in again under a new one, of which the
 * others hear when they meet. What the person had decided stands.
 */
export const recovery: Deed = async (team, device, choice) => {
  const { human } = device;
  const rank = team.humans.indexOf(human);
  const by = team.devices[choice % (2 * rank)]; // of somebody who may grant the role
  if (!by || team.devices.some(({ skewMs }) => skewMs !== 0)) return;
  // Whomever the lost key had let in would be out with it, unless whoever removes it has heard of them, and has not lost
  // that with their personal store. What such people show counts only once an Admin's device has been read, such as the
  // remover's other one.
  for (const other of team.devices) {
    if ((await by.counts(other)) && (await by.knowsKeyOf(other))) continue;
    for (const one of [...by.human.devices, other]) await team.meet(by, one);
    // Only a device of whoever had let them in under an earlier key can tell that it was them, and those are lost.
    if (!(await by.counts(other))) return;
  }
  team.tell(by, `lets ${human.name} in again, who has lost all devices`);
  team.ledger.removeKeyOf(human, [by]);
  await team.recover(human, by);
  const [desk, laptop] = human.devices as [Device, Device];
  await startList(human);
  // Nothing proves to newcomers that a page under the lost key was theirs.
  await page(team, desk, choice);
  await team.meet(desk, laptop);
};
