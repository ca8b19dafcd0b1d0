/*
 * Keeps the service's ids and secret key in one file, so that it remains the same device after a
 * restart.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { hydrateKeys, newKeys } from '../sdk/crypto/keys';
import { assertWholeSecretKey } from '../sdk/crypto/secret-key-check';
import { Device } from '../sdk/device-links/device';
import { newid } from '../sdk/util/ids';

const keysSchema = z.object({ userId: z.string(), deviceId: z.string(), secretKey: z.string() });

/** Who the service is in a handshake. The first start makes its keys. */
export function openServiceDevice(folder: string): Device {
  const file = join(folder, 'keys.json');
  // Only a missing file leads to new keys. A damaged one stops the start, since new keys would
  // make the service a stranger to its users.
  if (!existsSync(file)) writeNewKeys(file);
  const { userId, deviceId, secretKey } = readKeys(file);
  return new Device(userId, deviceId, hydrateKeys(secretKey), { userName: 'Orvel services' });
}

function writeNewKeys(file: string): void {
  const keys = { userId: newid(), deviceId: newid(), secretKey: newKeys().secretKey };
  // Written in full under another name and then renamed, so a crash cannot leave half a key under
  // the final name. Only the file's owner may read it.
  writeFileSync(`${file}.new`, JSON.stringify(keys), { mode: 0o600, flush: true });
  renameSync(`${file}.new`, file);
}

function readKeys(file: string): z.infer<typeof keysSchema> {
  const text = readFileSync(file, 'utf8');
  try {
    const keys = keysSchema.parse(JSON.parse(text));
    assertWholeSecretKey(keys.secretKey);
    return keys;
  } catch {
    throw new Error(`${file} is damaged`); // the parser's own text would quote the key
  }
}
