// `npm run release:core -- <feed folder> [beta]`: see docs/releasing.md.
import { cpSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { BUNDLE_FILE_NAMES } from '../../orvel-device/packages/bundle-files';
import { buildPublishArtifacts, writeFeedFiles } from '../../orvel-device/packages/feed/publish';
import { buildPackage } from '../../orvel-package/build/build-package';
import { hydrateKeys, newKeys } from '../../sdk/crypto/keys';
import { signPackageAuthor } from '../../sdk/data/packages/author-signing';
import { errorMessage } from '../../sdk/util/errors';
import { makeRunFolder } from '../bundle.mjs';
import { readKeyFile } from './key-file';

// Sets the exit code instead of exiting, so that pending output is still written.
publishCore(...process.argv.slice(2)).catch((error) => {
  console.error(errorMessage(error));
  process.exitCode = 1;
});

/**
 * Without arguments `feedFolder` is empty, which ends in the usage error before a key is read or
 * anything is built.
 */
async function publishCore(feedFolder = '', versionTag = 'stable'): Promise<void> {
  if (!feedFolder || !['stable', 'beta'].includes(versionTag)) {
    throw new Error('Usage: npm run release:core -- <feed folder> [stable|beta]');
  }
  const keyText = readKeyFile({
    setting: 'ORVEL_CORE_KEY_FILE',
    name: 'core-package-key',
    signs: 'core packages',
    // The secret key alone is enough to keep, since `hydrateKeys` gets the public one back from
    // it.
    make: () => newKeys().secretKey,
  });
  const { secretKey, publicKey } = hydrateKeys(keyText.trim());

  const folder = resolve(makeRunFolder(), 'orvel-core');
  // The build runs in a copy, so its `dist` does not land among the sources. The path is relative:
  // start this from the root of the checkout.
  cpSync('packages/orvel-core', folder, { recursive: true });
  const { packageId, version, appNavs } = await buildPackage(folder);
  const read = (name: string) => readFileSync(join(folder, 'dist', name), 'utf8');
  const artifacts = await buildPublishArtifacts({
    packageId,
    version,
    versionTag,
    appNavs,
    bundles: {
      packageBundle: read(BUNDLE_FILE_NAMES.package),
      routesBundle: read(BUNDLE_FILE_NAMES.routes),
      uiBundle: read(BUNDLE_FILE_NAMES.ui),
    },
    publicKey,
    // Passed as a function, so the code that assembles the artifacts gets the public key but never
    // the secret one.
    sign: async (payload) => signPackageAuthor(payload, secretKey),
  });
  const written = await writeFeedFiles(join(feedFolder, 'packages', 'orvel-core'), artifacts);
  // A pointer uploaded first would name a tarball that is not there yet.
  console.log(`Wrote ${written.tarballPath}, and its pointer beside it. Upload the pointer last.`);
  console.log(`Releases that are to trust it need ORVEL_CORE_PUBLISH_PUBLIC_KEY=${publicKey}`);
}
