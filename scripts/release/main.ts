// `npm run release`: see docs/releasing.md.
import { createPrivateKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { environmentSetting } from '../../sdk/util/environment';
import { errorMessage } from '../../sdk/util/errors';
import { readKeyFile } from './key-file';
import { makeRelease } from './make-release';

/** The settings that a release keeps as they are set while it is made. None of them is a secret. */
const RELEASE_SETTINGS = [
  'ORVEL_UPDATE_FEED_URL',
  'ORVEL_SERVICES_URL',
  'ORVEL_INVITE_URL_BASE',
  'ORVEL_IP_ECHO_URL',
  'ORVEL_PACKAGE_FEED_URL',
  'ORVEL_TRUSTED_PACKAGE_REPO_PREFIX',
  'ORVEL_PACKAGE_REPO_ORGANIZATION',
  'ORVEL_CORE_PACKAGE_REPO_URL',
  'ORVEL_CORE_PUBLISH_PUBLIC_KEY',
  'ORVEL_CORE_REVOKED_PUBLISH_PUBLIC_KEYS',
];

try {
  const settings: Record<string, string> = {};
  for (const name of RELEASE_SETTINGS) {
    const value = environmentSetting(name);
    // An unset name is left out altogether, so the installed application still takes that one from
    // its own environment.
    if (value) settings[name] = value;
  }
  const { version } = JSON.parse(readFileSync('package.json', 'utf8'));
  const maintainer = environmentSetting('ORVEL_RELEASE_MAINTAINER') ?? 'Orvel <orvel@localhost>';
  // The key is loaded as an argument, before `makeRelease` begins, so a key file inside the
  // repository stops the release before any packaging.
  const file = await makeRelease(
    { distFolder: 'dist', outFolder: 'release', version, maintainer, settings },
    loadSigningKey(),
  );
  console.log(`Wrote ${file}, and its signed entry beside it.`);
  console.log(
    settings.ORVEL_UPDATE_FEED_URL
      ? `Serve both at ${settings.ORVEL_UPDATE_FEED_URL}, the entry last.`
      : 'ORVEL_UPDATE_FEED_URL is not set, so this release will never update itself.',
  );
} catch (error) {
  // Only the message is printed. Setting `exitCode` marks the failure and lets the process end by
  // itself.
  console.error(errorMessage(error));
  process.exitCode = 1;
}

function loadSigningKey(): KeyObject {
  const pem = readKeyFile({
    setting: 'ORVEL_RELEASE_KEY_FILE',
    name: 'update-key.pem',
    signs: 'updates',
    // Called only when the key file does not exist yet; later releases read the same key back.
    make: () =>
      String(generateKeyPairSync('ed25519').privateKey.export({ format: 'pem', type: 'pkcs8' })),
  });
  // Parses the text whether it was just made or read, so a file that holds no private key throws
  // here and ends in the `catch` above.
  return createPrivateKey(pem);
}
