import type { FileRow } from '../../../../sdk/data/files/file-row';
import { Files } from '../../../../sdk/data/files/files-table';
import type { Device } from '../device';
import type { Thing } from '../ledger';
import type { Team } from '../team';
import type { Deed } from './deed';
import { SHARED_TEXTS } from './texts';

const DAY_MS = 86_400_000;
const WHOLE = 'whole';

/** In whatever text a picture stands at last: everybody has its row, and somebody its contents. */
const pictures = (team: Team): Thing => ({
  name: 'what the texts show',
  async read(device) {
    const faults = new Set<string>();
    for (const textOf of SHARED_TEXTS) {
      for (const human of team.humans) {
        const text = await textOf(human).read(device);
        const [, name, fileId] = /^!\[(.*)\]\((.*)\)$/.exec(text ?? '') ?? [];
        if (!fileId) continue;
        if (!(await filesOn(device).get(fileId))) faults.add(`${name} without its row`);
        if (!(await isSomewhere(team, fileId))) faults.add(`${name} without its contents`);
      }
    }
    return [...faults].join(', ') || WHOLE;
  },
});

/** Shows a new picture in a text, or an earlier one, or none any more. */
export const picture: Deed = async (team, device, choice) => {
  const thing = SHARED_TEXTS[choice % 3]!(device.human);
  const count = team.ledger.size;
  const isNone = choice % 5 === 2;
  const value = isNone ? `text ${count}` : await showing(team, device, `picture ${count}`, choice);
  await device.run(() => thing.write(device, value));
  team.note(device, { thing, value, kind: 'change' });
};

async function showing(team: Team, device: Device, newName: string, choice: number) {
  const seen = await picturesOn(team, device);
  const isNew = choice % 5 < 2 || seen.length === 0;
  const { name, fileId } = isNew
    ? await device.run(() => filesOn(device).saveFile({ name: newName, keep: false }, newName))
    : await opened(team, device, seen[choice % seen.length]!);
  return `![${name}](${fileId})`;
}

/** Whoever shows a picture again has seen it, and so its contents are on their device too. */
async function opened({ devices, groupId }: Team, device: Device, picture: FileRow) {
  const chunks = device.chunks.ofStore(groupId);
  for (const hash of picture.chunkHashes ?? []) {
    for (const other of devices) {
      const bytes = await other.chunks.get(hash);
      if (bytes) await device.run(() => chunks.put(hash, bytes));
    }
  }
  return picture;
}

/** Hears from everybody, then runs alone for longer than unused files are kept. */
export const weeks: Deed = async (team, device) => {
  for (const other of team.devices) await team.meet(device, other);
  const known = device.knownOf({});
  // What somebody shows who cannot be met for so long is lost, if only this device has it.
  const hasHeard = team.devices.every((other) =>
    [...other.knownOf({})].every((act) => known.has(act)),
  );
  if (!hasHeard) return;
  for (let days = 0; days < 42; days += 6) {
    team.time += 6 * DAY_MS;
    await device.run(() => device.collectFiles());
  }
  team.tell(device, 'has run alone for six weeks');
};

export function startPictures(team: Team): void {
  team.note(team.devices[0]!, { thing: pictures(team), value: WHOLE, kind: 'change' });
}

/** Those that the user can see, if only with the help of another device. */
async function picturesOn(team: Team, device: Device): Promise<FileRow[]> {
  const files = await device.run(() => filesOn(device).list({}, { sortBy: ['name'] }));
  const areSomewhere = await Promise.all(files.map(({ fileId }) => isSomewhere(team, fileId)));
  return files.filter((_, index) => areSomewhere[index]);
}

async function isSomewhere({ devices }: Team, fileId: string): Promise<boolean> {
  const areThere = devices.map((device) => device.run(() => filesOn(device).isHere(fileId)));
  return (await Promise.all(areThere)).includes(true);
}

function filesOn({ group }: Device) {
  return Files(group!.dataContext);
}
