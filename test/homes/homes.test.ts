// People update, and their devices do so weeks apart. So each kept home must open, and the program that lies beside it
// plays the devices that have yet to be updated. `make-home.ts` tells the story behind what is found here.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { type TestContext, test } from 'node:test';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { GroupMemberRole } from '../../sdk/system/levels';
import { errorMessage } from '../../sdk/util/errors';
import { Host } from '../identity/world';
import { eventually } from '../support/eventually';
import { orvel } from './garden/package.json';
import { gardenersEnvironment, PICTURE, type Store, storeOn } from './gardeners';
import { HOMES_FOLDER, type KeptFacts, unpack } from './packing';

const ADVICE = `This build does not take over what an earlier one has written, or no longer works together with it.
People would lose their work. CONTRIBUTING.md tells what to do "When a format changes".`;

const SIGN = 'Mind the cat';
/**
 * What Ann's own store answers. Her device was set to 1.1.0, and pictures holds bytes, because the
 * look below reads each file in place of its id.
 */
const BEDS = {
  version: '1.1.0',
  plants: ['Apple'],
  pictures: [PICTURE],
  votes: ['Hens'],
  diary: [] as string[],
  signs: [SIGN, SIGN, SIGN],
};
/**
 * The group stayed on the stable 1.0.0. It still has one picture, since Pear and Quince were
 * planted without any.
 */
const ALLOTMENT = {
  ...BEDS,
  version: '1.0.0',
  plants: ['Apple', 'Pear', 'Quince'],
  votes: ['Hens', 'Pond'],
};

// One test for each archive, so a newly kept home is covered as soon as it lies in the folder. The
// folder's path is relative, so the tests must run from the root of the repository.
for (const file of readdirSync(HOMES_FOLDER).filter((name) => name.endsWith('.tar.gz'))) {
  test(`a host finds all that is in ${file}, and writes on with devices of that time`, async (t) => {
    await openHome(t, join(HOMES_FOLDER, file)).catch((cause) => {
      throw new Error(`${ADVICE}\n${errorMessage(cause)}`, { cause });
    });
  });
}

/**
 * The steps build on each other: what one writes is part of what the later ones expect. Ann's host
 * is of today's code, while Ben's and the laptop run the program from the archive.
 */
async function openHome(t: TestContext, file: string): Promise<void> {
  const folder = unpack(file);
  const facts: KeptFacts = JSON.parse(readFileSync(join(folder, 'facts.json'), 'utf8'));
  const { annsId, groupId, pruningAt } = facts;
  // Once the pruning is due, slice(0) keeps both reminders. Before that, slice(1) leaves only
  // 'Water the beds'. The two stand in alphabetical order, as look sorts the diary.
  const reminders = ['Prune the apple', 'Water the beds'].slice(pruningAt < Date.now() ? 0 : 1);
  const ann = await Host.start(t, await gardenersEnvironment(), undefined, {
    home: join(folder, 'ann'),
  });
  const [beds, allotment] = [storeOn(ann), storeOn(ann, groupId)];
  const bedsThen = { ...BEDS, diary: reminders };
  await findIdentity(ann, facts);
  // The reminder that was left over rings only after the host has started, so the diary may need a
  // moment to fill.
  await eventually(async () => assert.deepEqual(await look(beds), bedsThen));
  assert.deepEqual(await look(allotment), ALLOTMENT);
  await runApps(ann, facts);

  const entry = join(folder, 'program', 'dist', 'server', 'main.js');
  const earlier = { NODE_PATH: resolve('node_modules') }; // where that program finds its native libraries
  const ben = await Host.start(t, earlier, undefined, { home: join(folder, 'ben'), entry });
  const hisAllotment = storeOn(ben, groupId);
  // Only the group's sign reaches Ben. The other two were painted by Ann for her user and her
  // device.
  const hisSigns = { signs: [SIGN, '', ''] };
  await ann.connectTo(ben);
  // runApps has just released the garden from Ann's source folder, which was left at 1.2.0. Ben
  // sees that number only if his older program accepts the release.
  const released = { version: '1.2.0' };
  await eventually(async () =>
    assert.deepEqual(await look(hisAllotment), { ...ALLOTMENT, ...hisSigns, ...released }),
  );
  await joinClub(ann, ben, facts);
  await showNews(ann, ben, facts);

  await allotment.garden.plant({ name: 'Medlar' });
  await hisAllotment.garden.plant({ name: 'Plum' });
  await hisAllotment.garden.vote({ subject: 'Bees' });
  const title = 'The plums are ripe';
  // Ben's older program writes a plant, a vote and a notification, and Ann's host must take in all
  // three. Her Medlar goes the other way.
  await hisAllotment.notifications.notify({ level: 'loud', title, recipientUserIds: [annsId] });
  const allotmentNow = {
    ...ALLOTMENT,
    ...released,
    plants: ['Apple', 'Medlar', 'Pear', 'Plum', 'Quince'],
    votes: ['Bees', 'Hens', 'Pond'],
  };
  await eventually(async () =>
    assert.deepEqual(await look(hisAllotment), { ...allotmentNow, ...hisSigns }),
  );

  // This is the key after her change of keys, read while she is signed in. The laptop starts with
  // it, and the sign-in at the end needs it again.
  const { secretKey } = (await ann.call('record'))!;
  const user = { userId: annsId, keys: hydrateKeys(secretKey) };
  const laptop = await Host.start(t, earlier, user, { entry });
  await ann.connectTo(laptop);
  // The laptop brings no kept home, so planting fails until the garden has reached it. The attempt
  // is repeated, and bedsNow allows for one Fig only.
  await eventually(() => storeOn(laptop).garden.plant({ name: 'Fig' }));
  const bedsNow = { ...bedsThen, plants: ['Apple', 'Fig'] };
  await eventually(async () => assert.deepEqual(await look(beds), bedsNow));

  // After a restart the answers must come from what was stored. Her own beds have already been
  // seen complete, so they are compared without waiting.
  await ann.restart();
  assert.deepEqual(await look(beds), bedsNow);
  await eventually(async () => {
    assert.deepEqual(await look(allotment), allotmentNow);
    const { notifications } = await ann.notifications.listNotifications();
    // Two titles date from the making of the home, one is Ben's from above, and the rest are the
    // reminders that have rung: four in all before the pruning is due, five after. Both sides are
    // sorted, as the order of arrival is not fixed.
    const titles = ['Bring the ladder', 'Mend the gate', title, ...reminders];
    assert.deepEqual(notifications.map((each) => each.title).sort(), titles.sort());
  });

  // Whoever was logged out during the update gets in again by the database key that the keychain has kept.
  await ann.call('loseSignIn');
  await ann.restart();
  await ann.identity.signIn({ userId: annsId, secretKey });
  await eventually(async () => assert.deepEqual(await look(beds), bedsNow));
}

/**
 * Runs before anything is changed, so each value is one that the story left. The single succession
 * stands for the one change of keys.
 */
async function findIdentity(ann: Host, { annsId, bensId, groupId }: KeptFacts): Promise<void> {
  const { userId, anchors } = await ann.identity.getKeyInfo();
  assert.equal(userId, annsId);
  assert.equal(anchors?.onRecord.length, 1);
  assert.equal((await ann.call('profile', annsId))?.keySuccession?.length, 1);
  assert.equal((await ann.call('profile', bensId))?.name, 'Ben');
  assert.equal(await ann.call('readSecret', 'of the shed'), 'of the shed');
  assert.equal(await ann.call('readSecret', 'of the gate', groupId), 'of the gate');
  const { folders, groups } = storeOn(ann);
  // The removed club is still among the groups, which is what lets joinClub restore it later.
  const query = 'SELECT name FROM Groups ORDER BY name';
  assert.deepEqual((await groups['query-database']({ query })).rows, [['Allotment'], ['Old club']]);
  const { grants } = await folders.listGrants();
  assert.deepEqual(
    grants.map((grant) => [grant.groupId, grant.mode, grant.absolutePath]),
    [[groupId, 'read', '/usr/share']],
  );
}

/** All that the garden has, with the pictures' bytes in place of their ids. */
async function look({ garden, files }: Store) {
  // File ids differ from home to home, so they are taken out and the bytes compared instead.
  // Promise.all keeps the order of the plants.
  const { pictures, ...rest } = await garden.look();
  const contents = pictures.map(async (fileId) =>
    Buffer.from((await files.read({ fileId })).bytes),
  );
  return { ...rest, pictures: await Promise.all(contents) };
}

async function runApps(ann: Host, { shed, compost, compostPackage }: KeptFacts): Promise<void> {
  const { packages } = storeOn(ann);
  // Only that it answers matters, since the working directory depends on the machine.
  await ann.tools<{ where(): Promise<string> }>(shed).where();
  const { echo } = ann.tools<{ echo(text: string): Promise<string> }>(compost);
  // Compost was disabled when the home was made, so the call must fail first. Installing it again
  // is what makes the same call work.
  await assert.rejects(echo('worms'));
  await packages.installPackage({ packageId: compostPackage });
  assert.equal(await echo('worms'), 'worms');
  // From her own source, and signed with her key to it.
  const { package: built } = await packages.reloadPackage(orvel);
  assert.ok(built.localPath);
  const { packageVersionId = '' } = built.versions[0] ?? {};
  const release = await packages.promotePackageVersion({ packageVersionId, versionTag: 'stable' });
  assert.ok(release.signed);
}

/** By an open link to a group that she brings back, which takes a message each way. */
async function joinClub(ann: Host, ben: Host, { clubId }: KeptFacts): Promise<void> {
  // The club was removed in the story, so it has to be restored before anybody can be invited to
  // it.
  await storeOn(ann).groups['restore-group']({ groupId: clubId });
  const role = GroupMemberRole.Writer;
  const { invite } = await ann.invites.createGroupInvite({ groupId: clubId, role, mode: 'open' });
  await ben.invites.acceptInvite({ token: invite.encoded });
  const picture = { name: 'pear.bmp', bytes: PICTURE };
  // Ben's host may still be joining, so saving is tried until it succeeds. PICTURE is one byte
  // longer than a chunk, so Ann has the right bytes only once both chunks have come.
  const { fileId } = await eventually(() => storeOn(ben, clubId).files.save(picture));
  await eventually(async () =>
    assert.ok(PICTURE.equals((await storeOn(ann, clubId).files.read({ fileId })).bytes)),
  );
}

/** What she signs and sends now counts on a device of that time. */
async function showNews(ann: Host, ben: Host, facts: KeptFacts): Promise<void> {
  const { annsId, bensId, groupId } = facts;
  const [hers, his] = [storeOn(ann, groupId), storeOn(ben, groupId)];
  const title = 'Call me Anna';
  await ann.call('introduce', 'Anna');
  await hers.notifications.notify({ level: 'loud', title, recipientUserIds: [bensId] });
  // Both must arrive: the new name as a row in the group's store on Ben's device, and the
  // notification in his list.
  await eventually(async () => {
    const query = `SELECT name FROM Users WHERE userId = '${annsId}'`;
    assert.deepEqual((await his.groups['query-database']({ query })).rows, [['Anna']]);
    const { notifications } = await ben.notifications.listNotifications();
    assert.ok(notifications.some((each) => each.title === title));
  });
}
