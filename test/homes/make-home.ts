// Drives real hosts through a story, and keeps what they leave: `npm run keep-home <name>`. Every later host must open it
// (`homes.test.ts`).
import assert from 'node:assert/strict';
import { cpSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildPackage } from '../../orvel-package/build/build-package';
import { buildCli } from '../../scripts/build-cli.mjs';
import { buildHost } from '../../scripts/build-host.mjs';
import { buildWorker } from '../../scripts/build-worker.mjs';
import { hydrateKeys } from '../../sdk/crypto/keys';
import type { CredentialRecord } from '../../sdk/identity/credential-record';
import { serializeIsolatedPackageArtifact } from '../../sdk/package-runtime/artifact/text';
import { GroupMemberRole } from '../../sdk/system/levels';
import { Host, startWorld } from '../identity/world';
import { eventually } from '../support/eventually';
import { type GuestPackage, guestPackage } from '../support/guest-packages';
import { packageFolder, writeFiles } from '../support/package-folder';
import { newUser } from '../support/peers';
import { scratchFolder } from '../support/scratch';
import { orvel } from './garden/package.json';
import { gardenersEnvironment, PICTURE, storeOn } from './gardeners';
import { copyHome, HOMES_FOLDER, type KeptFacts, pack } from './packing';

/** Longer than Ann's host takes to end, so that the reminder is left to the next one. */
const REMINDER_DELAY_MS = 10_000;
/**
 * 300 days ahead, or 25,920,000,000 ms. The moment goes into the facts, because the test expects
 * one reminder before it and two after.
 */
const pruningAt = Date.now() + 300 * 24 * 3_600_000;
const { packageId } = orvel;

/**
 * Asked for before any host starts, so a forgotten name costs no time.
 */
const name = process.argv[2];
if (!name) throw new Error('Give the home a name: npm run keep-home <name>');

const ends: (() => unknown)[] = [];
/**
 * Stands in for a test's context, which the helpers ask to clean up after them. unshift puts the
 * latest first, so what was started last ends first.
 */
const owner = { after: (end: () => unknown) => void ends.unshift(end) };
const world = await startWorld(owner);
// Other tests' hosts have no such ports, so nobody answers at the addresses that the stores keep.
const env = { ...world.env, ...(await gardenersEnvironment()) };
const hostAt = (port: number, user = newUser()) =>
  Host.start(owner, { ...env, SOCKET_SERVER_PORT: String(port) }, user);
const [ann, ben] = await Promise.all([hostAt(9341), hostAt(9342)]);
const { userId: annsId } = await ann.identity.getKeyInfo();
const { userId: bensId } = await ben.identity.getKeyInfo();

console.log('Ann meets Ben, and they share an allotment.');
await Promise.all([ann.call('introduce', 'Ann'), ben.call('introduce', 'Ben')]);
await world.bindEmail(ann.identity, annsId);
const { invite } = await ann.invites.createContactInvite();
await ben.invites.acceptInvite({ token: invite.encoded });
// Ann must know Ben's profile before she invites him to the group as a contact.
await eventually(async () => assert.ok(await ann.call('profile', bensId)));
const own = storeOn(ann);
const { groupId } = await own.groups['create-group']({ name: 'Allotment' });
/**
 * The garden's tools are declared for writers, and Ben is to plant and vote.
 */
const role = GroupMemberRole.Writer;
await ann.invites.inviteContactToGroup({ groupId, userId: bensId, role });
// Every attempt lists the invites afresh, so this goes on until the one to the allotment has
// arrived and is accepted.
await eventually(async () => {
  const { invites } = await ben.invites.listInvites();
  const { inviteId = '' } = invites.find((each) => each.groupId === groupId) ?? {};
  await ben.invites.acceptInvite({ inviteId });
});
/**
 * Made only to be removed. Its id is kept in the facts, so that the test can restore it.
 */
const club = await own.groups['create-group']({ name: 'Old club' });
await own.groups['remove-group'](club);
const shared = storeOn(ann, groupId);

console.log('She makes apps, and releases one.');
// Must come before the planting, which calls the garden's tools in both stores, and after own and
// shared are set, which it uses.
await releaseGarden();
const shed = guestPackage({
  tools: { where: () => process.cwd() },
  manifest: { executionMode: 'privileged' },
});
await addPackage('shed', shed);
const compost = guestPackage();
await addPackage('compost', compost);
// Left disabled on purpose: the test expects its echo to fail until the package is installed
// again.
await ann.call('changePackage', compost.packageId, { disabled: true });

console.log('She plants.');
// The same in both stores, so that a personal and a group store each hold a picture, a vote and
// painted signs. The file is saved in the store whose plant refers to it.
for (const { garden, files } of [own, shared]) {
  const { fileId: picture } = await files.save({ name: 'apple.bmp', bytes: PICTURE });
  await garden.plant({ name: 'Apple', picture });
  await garden.vote({ subject: 'Hens' });
  await garden.paint({ text: 'Mind the cat' });
}
await own.garden.remind({ text: 'Prune the apple', at: pruningAt });
await own.notifications.notify({ level: 'loud', title: 'Mend the gate' });
await own.folders.requestGrant({ groupId, mode: 'read', absolutePath: '/usr/share' });
await ann.call('saveSecret', 'of the shed', 'user');
await ann.call('saveSecret', 'of the gate', 'group', groupId);

console.log('She changes her key, and gets a laptop.');
await world.openSession(ann.identity, annsId);
await ann.restartBy(() => ann.identity.rotateKey());
/**
 * Read after the change of keys, so that the laptop starts with the new key and not the first one.
 */
const keys = hydrateKeys((await recordOf(ann)).secretKey);
const laptop = await hostAt(9343, { userId: annsId, keys });
await laptop.connectTo(ann);
await ann.connectTo(ben);
const benKnowsHerKey = async () =>
  assert.equal((await ben.call('profile', annsId, groupId))?.publicKey, keys.publicKey);
// Ben has to hold her new key before the story goes on, so that his kept home knows her by it.
await eventually(benKnowsHerKey);

console.log('Ben takes part.');
const his = storeOn(ben, groupId);
// The garden comes to Ben through the group, so his first call is repeated until the tool is
// there.
await eventually(() => his.garden.plant({ name: 'Pear' }));
await his.garden.vote({ subject: 'Pond' });
await his.notifications.notify({
  level: 'loud',
  title: 'Bring the ladder',
  recipientUserIds: [annsId],
});
// Ben is stopped soon, so all that he wrote must have reached Ann first. The two notifications are
// her own 'Mend the gate' and his 'Bring the ladder'.
await eventually(async () => {
  const { plants, votes } = await shared.garden.look();
  assert.deepEqual(plants, ['Apple', 'Pear']);
  assert.deepEqual(votes, ['Hens', 'Pond']);
  assert.equal((await ann.notifications.listNotifications()).notifications.length, 2);
});
/**
 * A record can be asked only of a running host, and copyHome needs the dbSecret in it. So it is
 * read before the stop, here and for Ann below.
 */
const ofBen = await recordOf(ben);
await Promise.all([ben.program.stop(), laptop.program.stop()]);

console.log('While he is away, she goes on.');
await world.service.dispose();
// Ben and the laptop have stopped, so Quince is in Ann's home alone. Ben's host gets it in the
// test, once the two are connected.
await shared.garden.plant({ name: 'Quince' });
const ofAnn = await recordOf(ann);
// The last thing before the stop, as the ten seconds count from here. Anything slow put in between
// could let the reminder ring in this host.
await own.garden.remind({ text: 'Water the beds', at: Date.now() + REMINDER_DELAY_MS });
await ann.program.stop();

const folder = scratchFolder();
copyHome(ann.home, join(folder, 'ann'), ofAnn);
copyHome(ben.home, join(folder, 'ben'), ofBen);
/**
 * Ids are new with each run, so the test can learn them only from here.
 */
const facts: KeptFacts = {
  annsId,
  bensId,
  pruningAt,
  groupId,
  clubId: club.groupId,
  shed: shed.contractId,
  compost: compost.contractId,
  compostPackage: compost.packageId,
};
writeFileSync(join(folder, 'facts.json'), JSON.stringify(facts));
await buildProgram(join(folder, 'program'));
const file = join(HOMES_FOLDER, `${name}.tar.gz`);
pack(folder, file);
console.log(`Made ${file}, of ${Math.ceil(statSync(file).size / 1000)} kB.`);
// One after the other, in the order that unshift has made. The exit then ends the script even if
// something still holds the process open.
for (const end of ends) await end();
process.exit();

/** Three versions, of which her device runs the second, and the group the first. */
async function releaseGarden(): Promise<void> {
  const source = packageFolder({});
  // Works on a copy, because the version in package.json is rewritten below.
  cpSync('test/homes/garden', source, { recursive: true });
  const manifest = readFileSync(join(source, 'package.json'), 'utf8');
  let chosenId = '';
  // Keys such as '1.0.0' are not integers, so Object.entries gives them in the order written, and
  // the versions are built from old to new.
  for (const [version, tags] of Object.entries({
    '1.0.0': ['beta', 'stable'],
    '1.1.0': ['beta'],
    '1.2.0': [],
  })) {
    // Starts from the first manifest each time, so '1.0.0' is always there to be replaced. A
    // string pattern changes only the first match, so the version must be the first '1.0.0' in
    // package.json.
    writeFileSync(join(source, 'package.json'), manifest.replace('1.0.0', version));
    await buildPackage(source);
    cpSync(source, folderOf('garden'), { recursive: true });
    // The first round imports the folder, and later ones reload the package after its files there
    // have been overwritten.
    const { package: built } = await (version === '1.0.0'
      ? own.packages.importPackage({ path: folderOf('garden') })
      : own.packages.reloadPackage({ packageId }));
    let { packageVersionId = '' } = built.versions[0] ?? {};
    // Each promotion answers with a version id that the next one starts from: 1.0.0 goes from the
    // build to beta, and from beta to stable.
    for (const versionTag of tags) {
      const promotion = { packageVersionId, versionTag };
      ({ packageVersionId } = await own.packages.promotePackageVersion(promotion));
    }
    // The group installs while 1.0.0 is stable. No later version gets that tag here, so the group
    // stays on it.
    if (version === '1.0.0') await shared.packages.installPackage({ packageId });
    if (version === '1.1.0') chosenId = packageVersionId;
  }
  // Comes after 1.2.0 is built, so that her device ends on 1.1.0, with a newer version lying
  // ready.
  await own.packages.activatePackageVersion({ packageId, packageVersionId: chosenId });
}

async function addPackage(name: string, { packageId, artifact }: GuestPackage): Promise<void> {
  writeFiles(folderOf(name), {
    'package.json': JSON.stringify({ name, version: '1.0.0', orvel: { packageId } }),
    'dist/package.bundle.js': serializeIsolatedPackageArtifact(artifact),
  });
  await own.packages.importPackage({ path: folderOf(name) });
}

/** Not where packages are looked for, so that only the setting leads there. */
function folderOf(name: string): string {
  return join(ann.home, 'apps', name);
}

async function recordOf(host: Host): Promise<CredentialRecord> {
  return (await host.call('record')) ?? assert.fail('Nobody is signed in');
}

/** The program of today, which later plays a device that has not been updated. */
async function buildProgram(folder: string): Promise<void> {
  // The test starts dist/server/main.js in this folder, so the layout has to stay as it is.
  const dist = join(folder, 'dist');
  await Promise.all([
    buildHost('server/main.ts', join(dist, 'server'), { minify: true }),
    buildCli(join(dist, 'cli')),
    buildWorker(join(dist, 'public')),
  ]);
  writeFileSync(join(dist, 'server', 'host.cjs.cache'), ''); // of use to this version of Node only
  cpSync('package.json', join(folder, 'package.json'));
}
