/*
 * Lets devices release, pin, remove and withdraw versions of a single app, and notes in the team's
 * ledger what ought to come of it. The app is one signed row in Packages that points at a row in
 * PackageVersions. Both the choice and the description live in that Packages row, so a deed reads
 * the current row through appOn, changes a few fields and signs the whole again. startReleases has
 * to come first, because appOn counts on the row being there.
 */
import { Packages } from '../../../../sdk/data/packages/packages';
import { PackageVersions } from '../../../../sdk/data/packages/versions';
import { idFromKey, newid } from '../../../../sdk/util/ids';
import { packageRow, packageVersionRow } from '../../../support/package-rows';
import type { Device } from '../device';
import type { Act, Thing } from '../ledger';
import type { Team } from '../team';
import type { Deed } from './deed';

const packageId = idFromKey('app of the group');
const signedRow = { tableName: 'Packages', recordId: packageId };
/** By their ids, also of those that were withdrawn. */
const numbers = new Map<string, string>();

/** What every member's device runs: one decision, also where two people decide different parts of it. */
const choice: Thing = {
  name: 'what the group runs',
  signedRow,
  async read(device) {
    const row = await Packages(device.group!.dataContext).get(packageId);
    // With version 1.4.0 followed and enabled this gives "1.4.0, latest, in use". A missing row or
    // an id unknown to numbers leaves its place blank rather than failing.
    const { activePackageVersionId: id = '', versionFollowRange, disabled = false } = row ?? {};
    return [numbers.get(id), versionFollowRange, disabled ? 'removed' : 'in use'].join(', ');
  },
};

/** It is signed together with the choice, so a choice made apart may take it back. */
const description: Thing = {
  name: 'the description',
  signedRow,
  read: async ({ group }) => (await Packages(group!.dataContext).get(packageId))?.description,
  // If some write of the description and some choice were made without knowledge of each other,
  // whichever row wins carries its own copy of the description, so any noted text may stand.
  // Otherwise only the last ones may. Choices are found by identity, which works because choice is
  // a single constant.
  mayStand(last, acts, all) {
    const choices = all.filter((act) => act.thing === choice);
    const isApart = (one: Act) =>
      choices.some((other) => !one.knew.has(other) && !other.knew.has(one));
    return acts.some(isApart) ? acts : last;
  },
};

/** Releases a new version, goes back to an earlier one, removes the app or brings it back. */
export const release: Deed = async (team, device, seed) => {
  await device.run(async () => {
    const { packages, versions, row } = await appOn(device);
    const known = await versions.list({ packageId }, { sortBy: ['packageVersionId'] });
    // Seed 5 with three known versions goes back: 5 % 4 is 1, and 5 % 3 picks index 2. Seed 4
    // toggles removal, and seeds 6 and 7 release. With no known version the index is NaN, so
    // earlier stays undefined and a new version is released instead.
    const earlier = seed % 4 === 1 ? known[seed % known.length] : undefined;
    if (seed % 4 === 0) await packages.signAndSave({ ...row, disabled: !row.disabled });
    else if (earlier) {
      const { packageVersionId } = earlier;
      const pinned = { activePackageVersionId: packageVersionId, versionFollowRange: 'pinned' };
      await packages.signAndSave({ ...row, ...pinned } as typeof row);
    } else {
      const version = `1.${team.ledger.size}.0`;
      const { packageVersionId } = await versions.signAndSave(versionRow(device, version));
      const followed = { activePackageVersionId: packageVersionId, versionFollowRange: 'latest' };
      await packages.signAndSave({ ...row, ...followed } as typeof row);
    }
  });
  // Read back instead of put together from the branch taken, since the spread row keeps what the
  // branch left alone: a release made while the app is removed still reads as removed.
  const value = (await device.run(() => choice.read(device)))!;
  team.note(device, { thing: choice, value, kind: 'change' });
};

/** Deletes a release that its device does not run. It stays gone, whoever still has it or signs it anew. */
export const withdraw: Deed = async (team, device, seed) => {
  const version = await device.run(async () => {
    const { versions, row } = await appOn(device);
    const known = await versions.list({ packageId }, { sortBy: ['packageVersionId'] });
    const unused = known.filter((one) => one.packageVersionId !== row.activePackageVersionId);
    // When the active version is the only one known, the index is NaN and withdrawn is undefined,
    // so nothing is deleted and nothing noted.
    const withdrawn = unused[seed % unused.length];
    if (withdrawn) await versions.delete(withdrawn);
    return withdrawn;
  });
  if (!version) return;
  const thing: Thing = {
    name: `release ${version.version}`,
    async read({ group }) {
      const row = await PackageVersions(group!.dataContext).get(version.packageVersionId);
      return row ? 'there' : 'withdrawn';
    },
  };
  team.note(device, { thing, value: 'withdrawn', kind: 'change' });
};

export const describe: Deed = async (team, device) => {
  const value = `text ${team.ledger.size}`;
  await device.run(async () => {
    const { packages, row } = await appOn(device);
    // Spreading the row signs this device's present view of the choice along with the new text.
    await packages.signAndSave({ ...row, description: value });
  });
  team.note(device, { thing: description, value, kind: 'change' });
};

export async function startReleases(team: Team): Promise<void> {
  const [first] = team.devices;
  const group = first!.group!.dataContext;
  await first!.run(async () => {
    const { packageVersionId } = await PackageVersions(group).signAndSave(
      versionRow(first!, '1.0.0'),
    );
    const chosen = { activePackageVersionId: packageVersionId, versionFollowRange: 'latest' };
    const createdBy = first!.identity.userId;
    await Packages(group).signAndSave(packageRow({ packageId, createdBy, ...chosen } as object));
  });
  team.note(first!, { thing: description, value: '', kind: 'change' });
}

function versionRow({ identity }: Device, version: string) {
  const createdBy = identity.userId;
  const packageVersionId = newid();
  // Has to be recorded here, since choice finds the number by the id alone.
  numbers.set(packageVersionId, version);
  return packageVersionRow({
    packageVersionId,
    packageId,
    version,
    versionTag: 'stable',
    createdBy,
  });
}

async function appOn({ group }: Device) {
  const [packages, versions] = [Packages(group!.dataContext), PackageVersions(group!.dataContext)];
  // The assertion checks nothing at run time; callers need a device that already holds the app's
  // row.
  return { packages, versions, row: (await packages.get(packageId))! };
}
