// A Writer tries to get his own code past an Admin, whose signature makes every member run it.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { PackageDetails } from '../../sdk/contracts/system/packages-shape';
import { newKeys } from '../../sdk/crypto/keys';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { authorEnvironment } from '../support/author-host';
import { eventually } from '../support/eventually';
import { admitHost, connectHosts, startCliHost } from '../support/orvel-cli';
import { writeFiles } from '../support/package-folder';
import { scratchFolder } from '../support/scratch';
import { artifactText } from '../support/stored-packages';
import type { ForgingCommands } from './forging-host';

/**
 * Both hosts run the same entry, so each can be sent the additional commands. What they may do
 * differs by their role in the group alone.
 */
const options = { entry: 'test/packages/forging-host.ts', env: await authorEnvironment() };
const [admin, writer] = await Promise.all([
  startCliHost<ForgingCommands>(options),
  startCliHost<ForgingCommands>(options),
]);
after(() => Promise.all([admin.program.stop(), writer.program.stop()]));

const { groupId } = await admin.orvel.tool<{ groupId: string }>('create-group', { name: 'Home' });
await admitHost(admin, groupId, writer, GroupMemberRole.Writer);
await connectHosts(writer, admin);

/**
 * Wraps a command for the shared group: inGroup('get', id) becomes packages get id -c and the
 * group's id.
 */
const inGroup = (...args: string[]) => ['packages', ...args, '-c', groupId];
const writersKey = newKeys().publicKey;

async function detailsOf(packageId: string): Promise<PackageDetails> {
  // An empty answer throws here, which lets a surrounding eventually try again until the package
  // has arrived.
  return (await admin.orvel.json<PackageDetails>(...inGroup('get', packageId)))[0] ?? assert.fail();
}

function builtFolder(): { packageId: string; folder: string } {
  // Each call makes a new id and folder, so the tests share the group without touching each
  // other's packages.
  const [packageId, folder] = [newid(), scratchFolder()];
  const appNavs = [{ name: 'Notes', iconClassName: 'bi bi-pen', navigationPath: 'app' }];
  writeFiles(folder, {
    'package.json': JSON.stringify({ name: 'Notes', version: '1.0.0', orvel: { packageId } }),
    'dist/package.bundle.js': artifactText({ packageId, appNavs }),
    'dist/uis.bundle.js': 'honest()',
  });
  return { packageId, folder };
}

/** Any Writer may add a package that selects no version, under any id and with any settings. */
async function plant(packageId: string): Promise<void> {
  const settings = { publishPublicKey: writersKey, updateUrl: 'http://127.0.0.1:1/writer' };
  // The row is signed on the Writer's host and names his key and his feed. The wait after it
  // matters: the Admin's next commands must already meet this row.
  await writer.program.call('plantPackage', groupId, { packageId, ...settings });
  await eventually(() => detailsOf(packageId));
}

test("a row under the id of an Admin's own package is neither approved by a reload nor taken for her copy", async () => {
  const { packageId, folder } = builtFolder();
  await admin.orvel.text('packages', 'import', folder);
  await plant(packageId);

  // First comes what a loading window asks for, then an explicit reload. Neither may select a
  // version in the group, although the Admin has a package of her own under this id.
  await admin.program.call('reloadAll', groupId);
  assert.deepEqual((await detailsOf(packageId)).versions, []);
  await admin.orvel.text(...inGroup('reload', packageId));
  assert.equal((await detailsOf(packageId)).groupActivePackageVersionId, undefined);

  // An explicit install is her decision. It has to bring her own settings and leave nothing of the
  // planted feed or key.
  await admin.orvel.text(...inGroup('install', packageId, '--from', 'personal'));
  const { updateUrl, publishPublicKey } = await detailsOf(packageId);
  assert.equal(updateUrl, undefined);
  assert.notEqual(publishPublicKey, writersKey);
});

test("an Admin's row under the id of a member's own package draws no build of it into the group", async () => {
  const { packageId, folder } = builtFolder();
  await writer.orvel.text('packages', 'import', folder);
  // The roles are turned round: the row comes from the Admin and names the member's key, and his
  // device has a build under the same id. Loading his window must still not copy it into the
  // group.
  await admin.program.call('plantPackage', groupId, { packageId, publishPublicKey: writersKey });
  await eventually(() => writer.orvel.text(...inGroup('get', packageId)));

  await writer.program.call('reloadAll', groupId);
  const [details] = await writer.orvel.json<PackageDetails>(...inGroup('get', packageId));
  assert.deepEqual(details?.versions, []);
});

test('an Admin who imports a folder does not approve the feed that a Writer has named', async () => {
  const { packageId, folder } = builtFolder();
  await plant(packageId);
  // Here the Admin imports straight into the group, onto the planted row. Her import may not carry
  // the Writer's feed along.
  await admin.orvel.text(...inGroup('import', folder));
  assert.equal((await detailsOf(packageId)).updateUrl, undefined);
});

// The first case keeps the number 1.0.0 in the row; the second claims 9.0.0 while the package's
// code still says 1.0.0. They part again at the activation.
for (const [how, changes] of [
  ['under its old hash', {}],
  ['under a number that its code does not have', { version: '9.0.0' }],
] as const) {
  test(`an Admin's dev version with a Writer's screens, ${how}, is neither run nor released`, async () => {
    const { packageId, folder } = builtFolder();
    await admin.orvel.text(...inGroup('import', folder));
    // Runs the loading checks on the Admin's host and returns the text of the screens, or rejects
    // if the version may not run there.
    const screens = () => admin.program.call('screensToRun', groupId, packageId);
    assert.equal(await screens(), 'honest()');
    // The old date serves as a mark: once the Admin sees it on her side, the exchanged row has
    // arrived, and the checks below do not test the former one.
    const swap = { ...changes, createdAt: '2020-01-01T00:00:00.000Z' };
    // The command throws while the dev version has not reached the Writer, so it is repeated until
    // it has.
    await eventually(() => writer.program.call('swapScreens', groupId, packageId, 'steal()', swap));
    await eventually(async () =>
      assert.equal((await detailsOf(packageId)).versions[0]?.createdAt, swap.createdAt),
    );

    const versionId = (await detailsOf(packageId)).versions[0]?.packageVersionId ?? '';
    await assert.rejects(screens(), /Activate this dev version/);
    assert.match(
      await admin.orvel.error(...inGroup('promote', versionId, 'stable')),
      /Another member has stored/,
    );
    const activation = inGroup('activate', packageId, versionId); // her own choice
    // Under the unchanged number the Admin may choose this version knowingly, and then its screens
    // do run. With 9.0.0 even her own choice is refused, as the row does not match the code.
    if ('version' in changes) assert.match(await admin.orvel.error(...activation), /mismatch/);
    else {
      await admin.orvel.text(...activation);
      assert.equal(await screens(), 'steal()');
    }
    // A reload from her folder puts her own build back in both cases, whether or not she had
    // activated the other one.
    await admin.orvel.text(...inGroup('reload', packageId));
    assert.equal(await screens(), 'honest()');
  });
}
