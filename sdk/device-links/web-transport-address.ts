/*
 * Writes and reads the address of a WebTransport listener, which carries the certificate hashes in
 * the URL fragment. A dialler parses the address, decodes the hashes and adds its client id to the
 * URL; the listener reads that id back from the request path and can derive a connection id from
 * it. Both sides apply the same pattern to the client id.
 */
import { decodeBase64 } from '../crypto/base64url';

export const WEBTRANSPORT_PATH = '/orvel';
export const WEBTRANSPORT_CONNECTION_PREFIX = 'wt:';
export const MAX_WEBTRANSPORT_CERTIFICATE_HASHES = 4;

export interface WebTransportAddress {
  url: string;
  /** SHA-256 digests in base64url, by which a browser accepts a self-signed certificate. */
  certificateHashes: string[];
}

const HASHES_MARK = '#sha256=';
/**
 * A digest of 32 bytes is 256 bits, which at six bits a character takes 43 characters without
 * padding.
 */
const CERTIFICATE_HASH = /^[\w-]{43}$/;
/**
 * These characters need no escaping, so the id can stand in a query as it is.
 */
const CLIENT_ID = /^[A-Za-z0-9]{16,64}$/;
// A URL parser drops the default port.
const NAMES_PORT_443 = /^https:\/\/[^/]+:443\//i;

export function formatWebTransportAddress(
  host: string,
  port: number,
  certificateHashes: readonly string[],
): string {
  if (!Number.isInteger(port) || port < 1 || port > 65535) {
    throw new Error(`Invalid WebTransport port ${port}`);
  }
  if (!areValidHashes(certificateHashes))
    throw new Error('Invalid WebTransport certificate hashes');
  // The colons of a bare IPv6 address would be taken for the port mark, so `::1` becomes `[::1]`.
  const urlHost = host.includes(':') && !host.startsWith('[') ? `[${host}]` : host;
  return `https://${urlHost}:${port}${WEBTRANSPORT_PATH}${HASHES_MARK}${certificateHashes.join(',')}`;
}

/**
 * Looks for the mark alone, so a text that passes may still fail to parse.
 */
export function isWebTransportAddress(text: string): boolean {
  return text.includes(HASHES_MARK);
}

export function parseWebTransportAddress(text: string): WebTransportAddress | undefined {
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  if (url.protocol !== 'https:' || url.pathname !== WEBTRANSPORT_PATH) return undefined;
  if (url.username || url.password || url.search) return undefined;
  if (!url.port && !NAMES_PORT_443.test(text)) return undefined;
  if (!url.hash.startsWith(HASHES_MARK)) return undefined;
  const certificateHashes = url.hash.slice(HASHES_MARK.length).split(',');
  if (!areValidHashes(certificateHashes)) return undefined;
  // `host` keeps a port other than 443, and the fragment is left out of the URL.
  return { url: `https://${url.host}${WEBTRANSPORT_PATH}`, certificateHashes };
}

export function webTransportSessionUrl(address: WebTransportAddress, clientId: string): string {
  if (!CLIENT_ID.test(clientId)) throw new Error('Invalid WebTransport client id');
  return `${address.url}?c=${clientId}`;
}

/** The listener's side of `webTransportSessionUrl`: nothing for any other path. */
export function readWebTransportClientId(requestPath: string): string | undefined {
  const [path, clientId = ''] = requestPath.split('?c=');
  return path === WEBTRANSPORT_PATH && CLIENT_ID.test(clientId) ? clientId : undefined;
}

export function webTransportConnectionId(clientId: string): string {
  return WEBTRANSPORT_CONNECTION_PREFIX + clientId;
}

export function decodeWebTransportCertificateHash(hash: string): Uint8Array {
  // Checked before decoding, so that what is decoded has the length of a SHA-256 digest.
  if (!CERTIFICATE_HASH.test(hash)) throw new Error('Invalid WebTransport certificate hash');
  return decodeBase64(hash);
}

function areValidHashes(hashes: readonly string[]): boolean {
  return (
    hashes.length > 0 &&
    hashes.length <= MAX_WEBTRANSPORT_CERTIFICATE_HASHES &&
    hashes.every((hash) => CERTIFICATE_HASH.test(hash))
  );
}
