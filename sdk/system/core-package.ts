import { environmentSetting } from '../util/environment';

// Chosen by whoever publishes the core package. Without a key, nothing is trusted as core.

export const orvelCorePackageRepoUrl: string | undefined = environmentSetting(
  'ORVEL_CORE_PACKAGE_REPO_URL',
);

/** An Ed25519 key in base64url, with which the core package's versions are signed. */
export const orvelCorePublishPublicKey: string | undefined = environmentSetting(
  'ORVEL_CORE_PUBLISH_PUBLIC_KEY',
);

/** Former keys: a record may still name one, but a signature made with one never verifies. */
export const orvelCoreRevokedPublishPublicKeys: readonly string[] =
  environmentSetting('ORVEL_CORE_REVOKED_PUBLISH_PUBLIC_KEYS')?.match(/[^\s,]+/g) ?? [];
