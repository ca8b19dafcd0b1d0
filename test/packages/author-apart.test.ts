// An author's devices that release the same package while they are apart: two real hosts of one user.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { PackageResult } from '../../sdk/contracts/system/packages-shape';
import { newid } from '../../sdk/util/ids';
import { getPackage, startAuthorHost } from '../support/author-host';
import { eventually } from '../support/eventually';
import { type CliHost, connectHosts } from '../support/orvel-cli';
import { writeFiles } from '../support/package-folder';
import { scratchFolder } from '../support/scratch';
import { artifactText } from '../support/stored-packages';

/**
 * Both devices release under this one id, so their versions have to end up in the same package.
 */
const packageId = newid();

/**
 * Each release is imported from a fresh folder as a dev version in the personal store and then
 * promoted to stable. The group is not named here; it has to follow by itself.
 */
async function release({ orvel }: CliHost, version: string): Promise<void> {
  const folder = scratchFolder();
  writeFiles(folder, {
    'package.json': JSON.stringify({ name: 'things', version, orvel: { packageId } }),
    'dist/package.bundle.js': artifactText({ packageId, version }),
  });
  const [added] = await orvel.json<PackageResult>('packages', 'import', folder, '-c', 'personal');
  const dev = added?.package.versions.find(({ versionTag }) => versionTag === 'dev');
  await orvel.text('packages', 'promote', dev?.packageVersionId ?? '', 'stable', '-c', 'personal');
}

test('a new device that releases before it has met the others neither replaces the key nor loses a release', async () => {
  // This is reassigned after the restart. The hook and groupRuns read the variable when they run,
  // so they reach the newer host.
  let laptop = await startAuthorHost();
  after(() => laptop.program.stop());
  const { user } = laptop;
  await release(laptop, '1.0.0');
  const { groupId } = await laptop.orvel.tool<{ groupId: string }>('create-group', {
    name: 'Home',
  });
  await laptop.orvel.text('packages', 'install', packageId, '--from', 'personal', '-c', groupId);
  // The key is noted before the second device exists, and all later checks compare with it.
  const { publishPublicKey } = await getPackage(laptop, packageId, groupId);
  // The laptop is off while the desktop makes its first release, so the desktop cannot learn of
  // the package or its key from it.
  await laptop.program.stop();

  const desktop = await startAuthorHost({ user });
  after(() => desktop.program.stop());
  await release(desktop, '1.1.0');
  // The same home brings back what the laptop had stored; the desktop was started without one.
  laptop = await startAuthorHost({ user, home: laptop.program.home });
  await connectHosts(desktop, laptop);
  // Both devices must agree on the version that the group requests, and on the first key in both
  // stores.
  const groupRuns = (version: string) =>
    eventually(async () => {
      for (const device of [laptop, desktop]) {
        const { requested } = await getPackage(device, packageId, groupId);
        assert.equal(requested?.version, version);
        for (const store of ['personal', groupId]) {
          const details = await getPackage(device, packageId, store);
          assert.equal(details.publishPublicKey, publishPublicKey);
        }
      }
    });
  await groupRuns('1.1.0');
  // Each device releases once more after the meeting, which shows that both can still publish
  // under the shared key.
  await release(laptop, '1.2.0');
  await groupRuns('1.2.0');
  await release(desktop, '1.3.0');
  await groupRuns('1.3.0');
});
