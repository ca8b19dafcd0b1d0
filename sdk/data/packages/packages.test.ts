/*
 * Runs the signed package tables against real group and personal stores. Rows are signed and saved
 * through Packages and PackageVersions, then read back to see what the signature binds and which
 * of two competing changes survives. Where two Admins are involved, each writes to their own
 * store, and converge has to run before the stores are compared. The last test swaps the write
 * checks registered by table name, which outlive a single store, and so has to put them back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openGroupStore } from '../../../test/support/group-store';
import { packageRow, packageVersionRow } from '../../../test/support/package-rows';
import { foundGroup, joinGroup, openPerson } from '../../../test/support/people';
import { converge } from '../../../test/support/synced-stores';
import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { getTableWriteCheck, registerTableWriteCheck, writeNotAuthorized } from '../write-check';
import { type Package, Packages } from './packages';
import { PackageVersions } from './versions';

test('an approval is signed for the one store it is saved in', async () => {
  const ann = await openPerson();
  const group = await foundGroup(ann);
  const appNavs = [{ name: 'Notes', iconClassName: 'bi', navigationPath: 'notes' }];
  let row = packageRow({ versionFollowRange: 'minor' });
  let version = packageVersionRow({ appNavs });
  // The second round saves the rows read back from the group, which already carry its
  // signedContextId and a signature. Saving them in the personal store has to replace that
  // context, or an approval given for one store would count in another.
  for (const store of [group, ann.personal]) {
    await Packages(store).signAndSave(row);
    await PackageVersions(store).signAndSave(version);
    row = (await Packages(store).get(row.packageId))!;
    version = (await PackageVersions(store).get(version.packageVersionId))!;
    for (const stored of [row, version]) {
      assert.equal(stored.signedContextId, store.groupId);
      assert.equal(signedByKey(stored), ann.keys.publicKey);
    }
  }
});

test('what an Admin has decided to run stands, whatever another changes of the package apart', async () => {
  const [ann, bob] = [await openPerson('Ann'), await openPerson('Bob')];
  const founded = await foundGroup(ann);
  const joined = await joinGroup(founded, bob, GroupMemberRole.Admin);
  const anns = await openGroupStore(ann, founded.dataContextId);
  const bobs = await openGroupStore(bob, joined.dataContextId);
  const [good, bad] = [packageVersionRow(), packageVersionRow()];
  for (const version of [good, bad]) await PackageVersions(founded).signAndSave(version);
  // Starts from the row that the given store holds at that moment, so a store that has yet to
  // converge signs its outdated selection along with the change.
  const change = async (store: typeof founded, packageId: string, changes: Partial<Package>) =>
    void (await Packages(store).signAndSave({
      ...(await Packages(store).get(packageId))!,
      ...changes,
    }));

  const decisions: Record<string, Partial<Package> | 'removed'> = {
    'taken back': { activePackageVersionId: good.packageVersionId },
    pinned: { versionFollowRange: 'pinned' },
    disabled: { disabled: true },
    removed: 'removed',
  };
  for (const [name, decision] of Object.entries(decisions)) {
    const row = packageRow({ activePackageVersionId: bad.packageVersionId });
    const { packageId } = row;
    // Backdating leaves room between the two writes. A change of details is dated one second after
    // the stored signedAt, here about 59 seconds ago, while a decision on what runs gets no such
    // early date and so counts as later.
    await Packages(founded).signAndSave(row, { writtenAt: Date.now() - 60_000 });
    await converge(anns, bobs);
    if (decision === 'removed') await Packages(founded).delete(packageId);
    else await change(founded, packageId, decision);
    const decided = await Packages(founded).get(packageId);
    // Bob has not yet received the decision: his row still selects the bad version, unpinned and
    // enabled. From "no pin" to "minor" is a change of details to timeOfDetails, so his whole row
    // gets the early date and must lose.
    await change(joined, packageId, { description: 'Mended', versionFollowRange: 'minor' });
    await converge(anns, bobs);
    for (const store of [founded, joined]) {
      // After a removal there is no row to find, so equality here also shows that Bob's late save
      // did not bring the package back.
      assert.deepEqual(await Packages(store).get(packageId), decided, name);
    }
    if (decision === 'removed') continue;
    // Bob now holds the decision, so his signature repeats it and the new description gets
    // through. The follow range is left out this time: going from "pinned" to "minor" would itself
    // be a new decision.
    await change(joined, packageId, { description: 'Mended' });
    await converge(anns, bobs);
    assert.equal((await Packages(founded).get(packageId))?.description, 'Mended');
  }
});

test("no save to a group's signed tables passes their registered check by", async (t) => {
  const group = await foundGroup(await openPerson());
  await Packages(group).signAndSave(packageRow());
  await PackageVersions(group).signAndSave(packageVersionRow());
  for (const tableName of ['Groups', 'GroupMembers', 'Packages', 'PackageVersions']) {
    const table = group.tableContainer.getTableByName(tableName);
    const check = getTableWriteCheck(tableName)!;
    // Registered before the check is replaced, so that the real one returns even when an assertion
    // below fails. The rows above had to be saved first, since the rejecting check would have
    // refused them too.
    t.after(() => registerTableWriteCheck(tableName, check));
    registerTableWriteCheck(tableName, () => Promise.reject(writeNotAuthorized(tableName, 'no')));
    const stored = await table.list();
    const changed = { ...stored[0], signature: 'changed' };
    await assert.rejects(table.save(changed), {
      message: `Write not authorized: ${tableName}: no`,
    });
    await assert.rejects(table.update(changed));
    await assert.rejects(table.bulkSave([changed]));
    assert.deepEqual(await table.list(), stored);
  }
});
