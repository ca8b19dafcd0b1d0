/*
 * Plays out what a group runs once somebody with a hand in an app is removed, demoted or leaves.
 * Most tests come from a table: a story sets who made the app, who put it in and what Mo did, then
 * his role changes, 2.0.0 comes out, and the version selected in Ann's store is compared. Releases
 * are made in another group, copied into Ann's store of it and spread by
 * discoverAndPropagateVersions. The last two tests deliver a signed departure instead, and expect
 * the app to be pinned.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { newKeys } from '../../sdk/crypto/keys';
import { addSignatureToObject, signObjectWithSecretKey } from '../../sdk/crypto/signatures';
import { Files } from '../../sdk/data/files/files-table';
import { GroupMembers, membershipOf } from '../../sdk/data/groups/members';
import { signPackageAuthor } from '../../sdk/data/packages/author-signing';
import { type Package, Packages } from '../../sdk/data/packages/packages';
import { releaseIdOf } from '../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../sdk/data/packages/versions';
import { timeOfTakingBack } from '../../sdk/data/signing/signed-after';
import { writeResolvedUserKey } from '../../sdk/data/users/users';
import { UNASKED } from '../../sdk/orm/unasked';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { openGroupStore } from '../../test/support/group-store';
import { openLoadingPerson } from '../../test/support/loading';
import { packageRow } from '../../test/support/package-rows';
import {
  addMember,
  foundGroup,
  joinGroup,
  newIdentity,
  openPerson,
  rotated,
  signedMembership,
} from '../../test/support/people';
import { storeVersion } from '../../test/support/stored-packages';
import { converge, membershipChange } from '../../test/support/synced-stores';
import { discoverAndPropagateVersions } from './propagation';

const { Admin, None, Reader, Writer } = GroupMemberRole;

/** By default Mo, an Admin, has put an app of his own into the group, is removed, and what he approved is kept. */
interface Story {
  /**
   * Whose group the releases come from, and whose key signs their history.
   */
  readonly author?: 'Mo' | 'Ben';
  /**
   * In whose store of the group the first version and the app's row are signed.
   */
  readonly putInBy?: 'Ann' | 'Mo' | 'Ben';
  /** Whether the releases tell who has made them. */
  readonly isSigned?: boolean;
  /** Whom they name then, whoever has made them. */
  readonly named?: 'Ben';
  /** Then he has added the app's row before, which an Admin has approved. */
  readonly isAddedByHim?: boolean;
  /** Then his device passes on what the author releases, as their devices do. */
  readonly isPassedOn?: boolean;
  /**
   * Then the first version is a dev one without a number, so the version that the group runs reads
   * as undefined.
   */
  readonly isDraft?: boolean;
  /** Then the app's row is in the name of Ann, whose device has followed an update. */
  readonly isUpdated?: boolean;
  /** Then it is in the name of Mo, whose device has. */
  readonly isFollowed?: boolean;
  /**
   * His key is replaced after the update and before his removal, so what he signed until then is
   * under the old one.
   */
  readonly hasNewKey?: boolean;
  /** What he takes from Ann's sight then, before somebody whom he has made up releases the next. */
  readonly hides?: 'group';
  readonly role?: GroupMemberRole;
  /**
   * None, the default, also marks his membership as deleted. With Writer he stays a member.
   */
  readonly newRole?: GroupMemberRole;
  readonly endsApprovals?: boolean;
}

/**
 * The middle value is what the group should run after 2.0.0 has come out. Where it is 2.0.0 the
 * update went through, and otherwise the group stayed on what it ran when his role changed.
 */
const STORIES: [what: string, runs: string | undefined, story: Story][] = [
  ['his app is kept', '1.0.0', {}],
  ['he is only made a Writer', '1.0.0', { newRole: Writer }],
  ["another Admin's device has updated it", '1.0.1', { isUpdated: true }],
  ['the same, under an earlier key of his', '1.0.1', { isUpdated: true, hasNewKey: true }],
  ['the same, and his word ends', '1.0.1', { isUpdated: true, endsApprovals: true }],
  ['only a draft of it is there', undefined, { isDraft: true }],
  ['he was a Writer', '1.0.0', { putInBy: 'Ann', role: Writer, isSigned: true }],
  ['his releases name another Admin', '1.0.0', { isSigned: true, named: 'Ben' }],
  [
    'he was a Writer who had added it, and has others release it',
    '1.0.0',
    { author: 'Ben', putInBy: 'Ann', role: Writer, isAddedByHim: true },
  ],
  [
    'he was a Writer, and hides whose it is',
    '1.0.1',
    { putInBy: 'Ann', role: Writer, isUpdated: true, hides: 'group' },
  ],
  [
    'he has only passed on what another Admin has written',
    '2.0.0',
    { author: 'Ben', putInBy: 'Ann', isUpdated: true, isPassedOn: true },
  ],
  ['another Admin has written it', '2.0.0', { author: 'Ben', isSigned: true }],
  ['his device has only updated it', '2.0.0', { author: 'Ben', putInBy: 'Ben', isFollowed: true }],
  ['he has had nothing to do with it', '2.0.0', { author: 'Ben', putInBy: 'Ben' }],
];

for (const [what, runs, story] of STORIES) {
  test(`a removed member gives a group no new code until an Admin wants it: ${what}`, async (t) => {
    const { putInBy = 'Mo', role = Admin, newRole = None, endsApprovals } = story;
    const { person: ann } = await openLoadingPerson(t);
    const [mo, ben] = [await openPerson('Mo'), await openPerson('Ben')];
    t.after(() => Promise.all([mo.close(), ben.close()]));
    const team = await foundGroup(ann, 'Team');
    // Three stores of one group. What is signed in Mo's or Ben's has to be carried into Ann's,
    // which is the one that the assertions read.
    const teams = {
      Ann: team,
      Mo: await joinGroup(team, mo, role),
      Ben: await joinGroup(team, ben, Admin),
    };
    const author = story.author === 'Ben' ? ben : mo;
    // Both can be replaced later, when the story has the next releases come from a group of
    // somebody else.
    let elsewhere = await foundGroup(author, 'Cooking');
    let elsewhereAtAnn = await joinGroup(elsewhere, ann, Reader);
    const chess = await foundGroup(mo, 'Chess');
    const chessAtAnn = await joinGroup(chess, ann, Reader);
    const [packageId, keys] = [newid(), newKeys()];
    // Ann runs the app there too, where nobody was removed, so it could go on from there.
    const club = await foundGroup(ann, 'Club');
    const following = {
      packageId,
      publishPublicKey: keys.publicKey,
      versionFollowRange: 'latest',
    } as const;
    await Packages(club).signAndSave(packageRow(following));

    // Makes a release as its author would. The id comes first, since the signed event contains it
    // and the publisher's signature is made over the finished row.
    async function release(store: DataContext, version: string): Promise<PackageVersion> {
      const stored = await storeVersion(store, packageId, { version });
      const packageVersionId = releaseIdOf(stored);
      const event = {
        action: 'promoted:stable',
        by: (story.named ? ben : author).userId,
        at: new Date().toISOString(),
      };
      // The author's key signs even if the event names Ben, so in that story the signature is not
      // from the person named.
      const signed = signObjectWithSecretKey({ packageVersionId, ...event }, author.keys.secretKey);
      const history = story.isSigned ? [{ ...event, signature: signed.signature }] : undefined;
      // The package's id as the creator means that this field names no person. Who made the
      // release can then be told only from the history, if it has one, or from who signed the row.
      const row = { ...stored, packageVersionId, createdBy: packageId, history };
      const packageAuthorSignature = signPackageAuthor(row, keys.secretKey);
      // The version was stored under another id first, and would otherwise be there twice.
      await PackageVersions(store).delete(stored.packageVersionId);
      return PackageVersions(store).signAndSave({ ...row, packageAuthorSignature });
    }
    // Stands in for sync. The version is saved as it is, so it keeps the signature of whoever
    // wrote it, and its files go first so that its bundles are there when it arrives.
    async function bring(from: DataContext, to: DataContext, version: PackageVersion) {
      for (const file of await Files(from).list()) await Files(to).saveFileRecord(file, from);
      await PackageVersions(to).save(version);
    }
    async function running(): Promise<string | undefined> {
      const { activePackageVersionId = '' } = (await Packages(team).get(packageId)) ?? {};
      return (await PackageVersions(team).get(activePackageVersionId))?.version;
    }
    // Releases a version, lets Ann's device find it, and answers what the team runs then.
    async function runningAfter(version: string): Promise<string | undefined> {
      const released = await release(elsewhere, version);
      if (story.isPassedOn) {
        // Without the history, the copy no longer tells who released it, and in Mo's own group it
        // is signed by him. It also reaches Ann before the original does.
        const { history: _, ...copy } = released;
        const passedOn = { writtenAt: timeOfTakingBack(released) };
        await bring(elsewhere, chess, await PackageVersions(chess).signAndSave(copy, passedOn));
        await bring(chess, chessAtAnn, (await PackageVersions(chess).get(copy.packageVersionId))!);
      }
      await bring(elsewhere, elsewhereAtAnn, released);
      for (const _start of ['first', 'second']) await discoverAndPropagateVersions(ann.userContext);
      const { activePackageVersionId: atClub = '' } = (await Packages(club).get(packageId))!;
      // The club has removed nobody, so it must take each release. This shows that the release did
      // reach Ann's device and could be followed, and that a team which stays behind does so
      // because of the removal.
      assert.equal((await PackageVersions(club).get(atClub))?.version, version);
      return running();
    }

    const store = teams[putInBy];
    const first = story.isDraft
      ? await storeVersion(store, packageId, { versionTag: 'dev' })
      : await release(store, '1.0.0');
    if (story.isAddedByHim) {
      // Signed at time 1, so the row that Ann signs next is the later one, and his remains only as
      // the first in the app's past.
      const added = { ...packageRow(following), signedContextId: team.dataContextId, signedAt: 1 };
      await Packages(team).save(addSignatureToObject(added, mo.keys.secretKey) as Package);
    }
    const activePackageVersionId = first.packageVersionId;
    const row = await Packages(store).signAndSave(
      packageRow({ ...following, activePackageVersionId }),
    );
    // Plain saves keep the signatures of Mo or Ben. To sign here would put the app in Ann's name.
    if (store !== team) {
      await bring(store, team, first);
      await Packages(team).save(row);
    }
    if (story.isFollowed) {
      // The same row under Mo's signature, as if his device had written it. The old signature has
      // to go before the new one is made.
      const { signature: _, signedAt = 0, ...app } = row;
      const followed = { ...app, signedAt: timeOfTakingBack({ signedAt }) };
      await Packages(team).save(addSignatureToObject(followed, mo.keys.secretKey));
    }
    // This has to happen while he is still an Admin: the update puts the row in Ann's name, and
    // the removal must see through that.
    if (story.isUpdated) assert.equal(await runningAfter('1.0.1'), '1.0.1');
    if (story.hasNewKey) await writeResolvedUserKey(team, rotated(mo).user);

    const member = (await membershipOf(team, mo.userId))!;
    const change = { ...member, role: newRole, deleted: newRole === None };
    await GroupMembers(team).signAndSave(change, { endsApprovals });
    if (story.hides) {
      const groupId = elsewhere.dataContextId;
      // He empties his group and lets that sync, so Ann's copy loses the releases too. Then she
      // drops the group, and 2.0.0 comes from Pup's, signed with the same publisher's key. Nothing
      // there leads back to Mo, so only what the team itself still has can.
      for (const { packageVersionId } of await PackageVersions(elsewhere).list())
        await PackageVersions(elsewhere).delete(packageVersionId);
      await converge(await openGroupStore(mo, groupId), await openGroupStore(ann, groupId));
      assert.deepEqual(await PackageVersions(elsewhereAtAnn).list(), []);
      ann.userContext.removeGroupDataContext(groupId);
      const pup = await openPerson('Pup');
      t.after(() => pup.close());
      elsewhere = await foundGroup(pup, 'Baking');
      elsewhereAtAnn = await joinGroup(elsewhere, ann, Reader);
    }
    assert.equal(await runningAfter('2.0.0'), runs);

    const kept = (await Packages(team).get(packageId))!;
    // Ann's signature is now later than the removal, which makes this an Admin's choice with
    // knowledge of it. The range is set as well, because a pinned app would stay where it is. So
    // 3.0.0 must arrive in every story, even where 2.0.0 did not.
    await Packages(team).signAndSave({ ...kept, versionFollowRange: 'latest' });
    assert.equal(await runningAfter('3.0.0'), '3.0.0');
  });
}

for (const by of ['Mo', 'a guest of his'])
  test(`an Admin who leaves gives a group no new code either, though another device has updated the app of ${by}`, async () => {
    // Mo and Eve need no stores here, since what they write is signed with their keys and saved
    // into Ann's.
    const [ann, mo, eve] = [await openPerson('Ann'), newIdentity('Mo'), newIdentity('Eve')];
    const team = await foundGroup(ann);
    const groupId = team.dataContextId;
    await addMember(team, mo, Admin);
    // Eve is in the group on Mo's word alone, so her place falls with his.
    await GroupMembers(team).save(signedMembership(groupId, mo, eve, Writer));
    const maker = by === 'Mo' ? mo : eve;
    const [packageId, keys] = [newid(), newKeys()];
    const release = { ...(await storeVersion(team, packageId)), createdBy: maker.userId };
    const packageAuthorSignature = signPackageAuthor(release, keys.secretKey);
    const { packageVersionId } = release;
    await PackageVersions(team).signAndSave({ ...release, packageAuthorSignature });
    const app = packageRow({
      packageId,
      publishPublicKey: keys.publicKey,
      activePackageVersionId: packageVersionId,
      versionFollowRange: 'latest',
    });
    const row = { ...app, signedContextId: groupId, signedAt: Date.now() };
    await Packages(team).save(addSignatureToObject(row, mo.keys.secretKey));
    // Signs the row again in Ann's name but marked as unasked, as a device does when it follows a
    // release. That must not count as her approval.
    await Packages(team).signAndSave((await Packages(team).get(app.packageId))!, UNASKED);

    const atAnn = await openGroupStore(ann, groupId);
    // Mo signs his own removal, so no Admin who stays has decided anything about the app.
    const farewell = signedMembership(groupId, mo, mo, None, { deleted: true });
    await atAnn.receive([membershipChange(farewell)], mo.user);
    await atAnn.sync.settle();
    const kept = await Packages(team).get(app.packageId);
    // The version stays selected, and only the range has gone from latest to pinned.
    assert.deepEqual(
      [kept?.versionFollowRange, kept?.activePackageVersionId],
      ['pinned', packageVersionId],
    );
  });
