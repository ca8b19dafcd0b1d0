import { newKeys } from '../../sdk/crypto/keys';

// The setting is read when the library loads, so a test imports this file before all others.
export const corePublisherKeys = newKeys();
process.env.ORVEL_CORE_PUBLISH_PUBLIC_KEY = corePublisherKeys.publicKey;
