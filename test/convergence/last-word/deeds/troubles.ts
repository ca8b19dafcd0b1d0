import type { Deed } from './deed';

const HOUR_MS = 3_600_000;

export const restart: Deed = async (team, device) => {
  team.tell(device, 'is started again');
  await device.restart();
};

export const rotate: Deed = async (team, device) => {
  await device.pairAgain();
  team.tell(device, 'replaces the key');
  await device.rotate();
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
