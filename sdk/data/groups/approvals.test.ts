/*
 * Checks which approvals outlive the role of whoever signed them, and that a refused removal
 * leaves other rows untouched. Two of the tests share a fixture in which one Owner signs rows in
 * her own context; these are then saved in the founder's, so that the founder's changes act on
 * somebody else's signatures. The last test builds its memberships straight from keys instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { packageRow, packageVersionRow } from '../../../test/support/package-rows';
import {
  addMember,
  foundGroup,
  identityOf,
  joinGroup,
  newIdentity,
  openPerson,
  signedMembership,
} from '../../../test/support/people';
import { signedByKey } from '../../crypto/signatures';
import { GroupMemberRole } from '../../system/levels';
import { newid } from '../../util/ids';
import { getGroupAuthority } from '../authority/authority';
import { isPackageRowAdminSigned } from '../packages/approval';
import { Packages } from '../packages/packages';
import { PackageVersions } from '../packages/versions';
import { Groups } from './groups';
import { GroupMembers } from './members';

const { None, Reader, Writer, Admin, Owner } = GroupMemberRole;

/** A group in which Olga has let in Mia and Xaver, approved an app, and opened it to everybody. */
async function groupOnOlgasWord() {
  const [fay, olga] = [await openPerson('Fay'), await openPerson('Olga')];
  const [mia, xaver] = [newIdentity('Mia'), newIdentity('Xaver')];
  const group = await foundGroup(fay);
  const groupId = group.dataContextId;
  const olgas = await joinGroup(group, olga, Owner);
  const { packageVersionId, ...version } = packageVersionRow({ versionTag: 'stable' });
  const rows = [
    await addMember(olgas, mia, Writer),
    await addMember(olgas, xaver, Owner),
    await Groups(olgas).signAndSave({
      ...(await Groups(olgas).get(groupId))!,
      publicRole: Reader,
    }),
    await PackageVersions(olgas).signAndSave({ packageVersionId, ...version }),
    await Packages(olgas).signAndSave(packageRow({ activePackageVersionId: packageVersionId })),
  ] as const;
  const [miasRow, xaversRow, groupRow, versionRow, app] = rows;
  // From here on `save` keeps Olga's signatures on the rows. With `signAndSave` they would become
  // Fay's own word, and nothing would be at stake when Olga goes.
  await GroupMembers(group).save(miasRow);
  await GroupMembers(group).save(xaversRow);
  await Groups(group).save(groupRow);
  await PackageVersions(group).save(versionRow);
  await Packages(group).save(app);

  async function standing() {
    const { publicRole, roles } = await getGroupAuthority(fay.userContext, groupId);
    const release = await PackageVersions(group).get(packageVersionId);
    // Roles come in the order Olga, Mia, Xaver, with undefined for whoever has none.
    // `releasedByOlga` turns false once somebody else has signed the stored version again.
    return {
      roles: [olga, mia, xaver].map(({ userId }) => roles.get(userId)),
      publicRole,
      isAppApproved: await isPackageRowAdminSigned(
        (await Packages(group).get(app.packageId))!,
        group,
      ),
      releasedByOlga: signedByKey(release!) === olga.keys.publicKey,
    };
  }
  const olgasRow = (await GroupMembers(group).findOne({ userId: olga.userId }))!;
  return { olga, group, olgas, olgasRow, miasRow, standing };
}

test('with a removed Owner goes the door that they had opened to strangers, and nobody and nothing else', async () => {
  const kept = { isAppApproved: true };
  const { group, olgasRow, standing } = await groupOnOlgasWord();
  // Xaver has to stay Owner here, although Olga, who gave that role, now ranks below it.
  await GroupMembers(group).signAndSave({ ...olgasRow, role: Admin });
  const isOpen = { publicRole: Reader, releasedByOlga: true };
  assert.deepEqual(await standing(), { roles: [Admin, Writer, Owner], ...isOpen, ...kept });
  await GroupMembers(group).delete(olgasRow.groupMemberId);
  // The version is still stored, but under another signature, whereas the public role falls from
  // Reader to None instead of being renewed.
  const isClosed = { publicRole: None, releasedByOlga: false };
  assert.deepEqual(await standing(), { roles: [undefined, Writer, Owner], ...isClosed, ...kept });
});

test('an Admin who tries to remove an Owner removes nobody else by that', async () => {
  const { group, miasRow, olgasRow } = await groupOnOlgasWord();
  const adams = await joinGroup(group, await openPerson('Adam'), Admin);
  await GroupMembers(adams).save(miasRow);
  const removal = { ...olgasRow, role: None, deleted: true };
  const attempt = GroupMembers(adams).signAndSave(removal);
  await assert.rejects(attempt, /can't set this membership/);
  // The whole row is compared, not just the role: had Adam signed it again before the refusal, Mia
  // would still be a Writer, but by another signature.
  assert.deepEqual(await GroupMembers(adams).get(miasRow.groupMemberId), miasRow);
});

test('whomever an Admin had let in stays, though only a Reader has shown the key of that Admin', async () => {
  const [ann, mo, hal] = [await openPerson('Ann'), newIdentity('Mo'), newIdentity('Hal')];
  const group = await foundGroup(ann);
  const members = GroupMembers(group);
  const groupId = group.dataContextId;
  const mosRow = await members.save(signedMembership(groupId, ann, mo, Admin));
  // Zed has a user id of their own but Mo's keys, so one key stands for an Admin and a Reader at
  // once. Judged by Zed's role, Hal's membership would seem to be given by a mere Reader.
  await addMember(group, identityOf({ userId: newid(), name: 'Zed' }, mo.keys), Reader);
  await members.save(signedMembership(groupId, mo, hal, Writer));
  await members.delete(mosRow);
  assert.equal(await members.roleOf(hal.userId), Writer);
});
