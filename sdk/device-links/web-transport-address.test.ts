/*
 * Checks that WebTransport addresses survive formatting and parsing, and that malformed addresses,
 * hashes, ports and client ids are refused. Parsing answers undefined for bad input, while the
 * other functions throw.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import {
  decodeWebTransportCertificateHash,
  formatWebTransportAddress,
  parseWebTransportAddress,
  webTransportSessionUrl,
} from './web-transport-address';

const digest = randomBytes(32);
const hash = digest.toString('base64url');

test('a formatted address parses back to its URL and hashes', () => {
  // An IPv6 host gains brackets. Port 443 is written into the address but missing from the parsed
  // URL, since a URL parser drops the default port.
  const cases = [
    ['::1', 3333, 'https://[::1]:3333/orvel'],
    ['10.0.0.2', 443, 'https://10.0.0.2/orvel'],
  ] as const;
  for (const [host, port, url] of cases) {
    const parsed = parseWebTransportAddress(formatWebTransportAddress(host, port, [hash, hash]));
    assert.deepEqual(parsed, { url, certificateHashes: [hash, hash] });
    assert.equal(webTransportSessionUrl(parsed, 'a'.repeat(16)), `${url}?c=${'a'.repeat(16)}`);
  }
  assert.ok(digest.equals(decodeWebTransportCertificateHash(hash)));
});

test('anything else is refused', () => {
  // The first is refused for naming no port at all, and the last because it is no URL.
  const urls = [
    'https://h/orvel',
    'http://h:1/orvel',
    'https://h:1/orvel/',
    'https://h:1/orvel?a',
    'https://u@h:1/orvel',
    '?',
  ];
  for (const url of urls)
    assert.equal(parseWebTransportAddress(`${url}#sha256=${hash}`), undefined);
  // No hash, one of 42 characters, and five where four are the most. The template joins them with
  // commas, as the formatter does.
  for (const hashes of [[], [hash.slice(1)], Array(5).fill(hash)]) {
    assert.equal(parseWebTransportAddress(`https://h:1/orvel#sha256=${hashes}`), undefined);
    assert.throws(
      () => formatWebTransportAddress('h', 1, hashes),
      /Invalid WebTransport certificate hashes/,
    );
  }
  assert.throws(
    () => formatWebTransportAddress('h', 65_536, [hash]),
    /Invalid WebTransport port 65536/,
  );
  assert.throws(
    () => decodeWebTransportCertificateHash('short'),
    /Invalid WebTransport certificate hash/,
  );
  // One id is a character short of 16. The other is long enough but holds a dash.
  for (const clientId of ['a'.repeat(15), `${'a'.repeat(16)}-`]) {
    const address = { url: 'https://h/orvel', certificateHashes: [hash] };
    assert.throws(
      () => webTransportSessionUrl(address, clientId),
      /Invalid WebTransport client id/,
    );
  }
});
