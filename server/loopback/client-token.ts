import { timingSafeEqual } from 'node:crypto';
import { newToken } from '../../sdk/crypto/keys';

let clientToken: string | undefined;

/** The token that a client must present to be let in. Every run of the host has a new one. */
export function getClientToken(): string {
  clientToken ??= newToken(16);
  return clientToken;
}

export function isClientToken(candidate: unknown): boolean {
  if (typeof candidate !== 'string') return false;
  const [given, expected] = [Buffer.from(candidate), Buffer.from(getClientToken())];
  return given.length === expected.length && timingSafeEqual(given, expected);
}
