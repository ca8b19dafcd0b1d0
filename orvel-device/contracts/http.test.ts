/*
 * Sends requests through the HTTP contract to a real local TLS server and checks what arrives
 * there as well as what comes back. Every connection is led to that server, while the name in the
 * URL still decides the policy and the certificate check. The helper send empties the record of
 * received requests first, so a test sees the requests of its latest send only. The group, its
 * package and three credentials are set up once and shared; tests that need other rules use fresh
 * package ids.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { after, mock, test } from 'node:test';
import tls from 'node:tls';
import { constants, createGzip, gzipSync } from 'node:zlib';
import {
  getHttpContractDefinition,
  HTTP_MAX_BODY_BYTES,
  HTTP_MAX_TIMEOUT_MS,
  type HttpContract,
  type HttpRequest,
} from '../../sdk/contracts/system/http';
import { getChunkStore, setChunkDownloader } from '../../sdk/data/files/chunk-registry';
import { Files } from '../../sdk/data/files/files-table';
import { Packages } from '../../sdk/data/packages/packages';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { createIsolatedPackagePersistentVarGateway } from '../../sdk/package-runtime/gateways';
import { setPackageNetworkPolicy } from '../../sdk/package-runtime/network-policies';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicPvarId, newid } from '../../sdk/util/ids';
import { makeCertificate } from '../../test/support/certificate';
import { eventually } from '../../test/support/eventually';
import { bootDevice } from '../../test/support/running-device';
import { storePackage } from '../../test/support/stored-packages';
import { consumerIn } from '../../test/support/system-consumer';
import { MAX_BYTES_IN_FLIGHT } from '../http/package-requests';

/**
 * The characters $& have a meaning in the replacement text of String.replace: they insert what was
 * matched. A careless fill of the format would put {secret} in their place, so the exact header
 * checks below would fail.
 */
const SECRET = 's3cr$&et';

const received: {
  host?: string;
  url?: string;
  method?: string;
  key?: unknown;
  type?: string;
  body: Buffer;
}[] = [];

async function answer(request: IncomingMessage, response: ServerResponse) {
  const { headers, method, url } = request;
  // The body is read to its end before the request is recorded, so an entry in received means that
  // the request has arrived whole.
  const body = await buffer(request);
  received.push({
    host: headers.host,
    url,
    method,
    key: headers['x-key'],
    type: headers['content-type'],
    body,
  });
  const { pathname, searchParams } = new URL(url ?? '', 'https://any');
  const status = Number(searchParams.get('status') ?? 200);
  // Without a target the answer points back to its own URL, which makes an endless loop. The
  // headers are sent here and the response is ended at the bottom.
  if (pathname === '/redirect')
    response.writeHead(status, { location: searchParams.get('to') ?? url });
  // The request is recorded but left open, for the deadline and cancelling tests.
  if (pathname === '/silent') return;
  if (pathname === '/endless') {
    // Writes one MiB and goes on from the callback of that write, until the client has closed the
    // connection.
    const pour = () => !response.destroyed && response.write(Buffer.alloc(1 << 20), pour);
    return pour();
  }
  if (pathname === '/unfinished') {
    // The sync flush hands over all the compressed data although the stream is never ended. The
    // client can thus unpack a body of exactly the limit and must keep it while it waits for the
    // rest.
    const gzip = createGzip({ flush: constants.Z_SYNC_FLUSH });
    gzip.pipe(response.setHeader('content-encoding', 'gzip'));
    return gzip.write(Buffer.alloc(HTTP_MAX_BODY_BYTES));
  }
  // Small on the wire and one byte over the limit once unpacked, so the limit has to count
  // unpacked bytes.
  if (pathname === '/bomb') {
    return response
      .setHeader('content-encoding', 'gzip')
      .end(gzipSync(Buffer.alloc(HTTP_MAX_BODY_BYTES + 1)));
  }
  if (pathname === '/say') response.writeHead(status, { 'content-type': 'text/x-said' });
  if (pathname === '/old') {
    response.writeHead(200, { 'content-type': `text/csv; charset=${searchParams.get('charset')}` });
    // In latin1 the ü is the single byte 0xFC, which is not valid UTF-8.
    return response.end(Buffer.from('M\xfcller', 'latin1'));
  }
  response.end(searchParams.get('text') ?? '');
}

// A real server with a real certificate. Only the name service and the trusted root are the test's.
const { keyPath, certificatePath } = makeCertificate(
  'subjectAltName=DNS:api.test,DNS:cdn.test,DNS:evil.test',
);
const cert = readFileSync(certificatePath);
const server = createServer(
  { key: readFileSync(keyPath), cert },
  (request, response) => void answer(request, response),
);
server.keepAliveTimeout = 0; // or it may drop an idle connection just as a loaded client reuses it
await once(server.listen(0, '127.0.0.1'), 'listening');
const { port } = server.address() as AddressInfo;
/**
 * Kept before the mock replaces it, or the mock would call itself.
 */
const connect = tls.connect;
mock.method(tls, 'connect', (options: tls.ConnectionOptions) =>
  connect({ ...options, host: '127.0.0.1', port, ca: cert }),
);

const device = await bootDevice();
// Some answers are never finished, so their connections have to be cut for the server to close.
after(() => {
  server.close().closeAllConnections();
  return device.close();
});
const group = await device.joinAs(GroupMemberRole.Reader);
const packageId = newid();
const credential = { header: 'X-Key', format: 'Key {secret}' };
// The host impostor.test is allowed here but missing from the certificate, so it passes the policy
// and fails at the TLS check. The credential unset names the same variable as main but in the
// device scope, where nothing is entered; the value for broken has a line break, which no header
// can carry.
setPackageNetworkPolicy(group.dataContextId, packageId, {
  allowedHosts: ['api.test', 'cdn.test', 'impostor.test'],
  credentials: [
    { ...credential, ref: 'main', secretVar: 'token' },
    { ...credential, ref: 'unset', secretVar: 'token', scope: 'device' },
    { ...credential, ref: 'broken', secretVar: 'lines' },
  ],
});
for (const [secretVar, value] of Object.entries({ token: SECRET, lines: `${SECRET}\nmore` })) {
  await fillIn(`${packageId}_${secretVar}`, value);
}

/**
 * The id is derived from the name, so saving the same name again replaces the value.
 */
function fillIn(name: string, value: string) {
  return PersistentVars(device.personal).save({
    persistentVarId: deterministicPvarId(name),
    name,
    scope: 'user',
    isSecret: true,
    value: { value },
  });
}

/**
 * Leaving out the package id gives a caller that is no package, which may describe a policy but
 * not send.
 */
const httpAs = (callerPackageId?: string, context = group) =>
  consumerIn<HttpContract>(context, getHttpContractDefinition(), callerPackageId).tools;
const http = httpAs(packageId);

/**
 * A URL that starts with a slash goes to api.test; any other is sent as written, even a malformed
 * one. The input is spread last, so a test can set its own method or request id.
 */
function send(url: string, input: Partial<HttpRequest> = {}, tools = http) {
  received.length = 0;
  return tools.request({
    requestId: newid(),
    method: 'GET',
    url: url.replace(/^\//, 'https://api.test/'),
    ...input,
  });
}
/**
 * The target is encoded so that redirects can be nested: the query of the inner one stays a single
 * value of the outer one.
 */
const redirect = (to: string, status = 302) =>
  `/redirect?status=${status}&to=${encodeURIComponent(to)}`;

test('an answer is decoded as asked, and one outside 2xx is still an answer', async () => {
  // Without a response type, text that parses as JSON is decoded even though the content type says
  // otherwise. An empty body asked for as JSON becomes null, and HTML asked for as JSON comes back
  // as text instead of failing, so the caller still learns of the 503.
  for (const [status, text, responseType, body] of [
    [200, '{"a":"é"}', undefined, { a: 'é' }],
    [200, '{"a":1}', 'text', '{"a":1}'],
    [201, 'hi', 'base64', 'aGk='],
    [204, '', 'json', null],
    [503, '<h1>Down</h1>', 'json', '<h1>Down</h1>'],
  ] as const) {
    const response = await send(`/say?status=${status}&text=${text}`, { responseType });
    assert.deepEqual(response, { status, ok: status < 300, contentType: 'text/x-said', body });
  }
  // A charset that is not known falls back to UTF-8, where the lone byte 0xFC turns into the
  // replacement character.
  for (const [charset, body] of [
    ['ISO-8859-1', 'Müller'],
    ['unheard-of', 'M\ufffdller'],
  ]) {
    assert.equal((await send(`/old?charset=${charset}`)).body, body);
  }
});

test('bytes win over text and parts over both, and no header leads to another site', async () => {
  const post = {
    method: 'POST',
    body: 'text',
    headers: { Host: 'evil.test', 'Content-Length': '1' },
  } as const;
  await send('/', post);
  // The given Host header did not replace the one of the URL, and the given length of 1 did not
  // cut the body to its first letter.
  assert.deepEqual([received[0]?.host, String(received[0]?.body)], ['api.test', 'text']);
  // The text body is still set, but the base64 wins: it stands for the bytes 255 and 0, which
  // would not survive being sent as text.
  await send('/', { ...post, bodyBase64: '/wA=' });
  assert.deepEqual([...received[0]!.body], [255, 0]);

  // The first name holds a quote and a line break, which would end the part's header early if they
  // were written as they are.
  const multipart = [
    { name: 'a"\r\nb', bodyBase64: 'aGk=' },
    { name: 'file', bodyBase64: '/wA=', filename: 'x.bin', contentType: 'image/png' },
  ];
  await send('/', { ...post, multipart });
  const { body, type = '' } = received[0]!;
  // Parsed by the platform's own form reader with the received content type, so the boundary in
  // the header must match the one in the body. A part with a file name comes back as a File, one
  // without as a string.
  const form = await new Response(new Uint8Array(body), {
    headers: { 'content-type': type },
  }).formData();
  const [text, file] = [...form.values()] as [string, File];
  assert.deepEqual([text, file.name, file.type, file.size], ['hi', 'x.bin', 'image/png', 2]);
});

test('nothing is sent to a host, or for a caller, that is not declared', async () => {
  // In the address with an @, api.test is only the user name and the host is evil.test. The new
  // package id, and the same id in the personal store, have no policy, since one belongs to a
  // store and a package together. The pattern for broken ends at the end of the message, so the
  // message cannot go on to quote the value.
  for (const [url, input, tools, refusal] of [
    ['https://evil.test/', {}, http, /Permission denied: .*evil\.test/],
    ['https://sub.api.test/', {}, http, /Permission denied/],
    ['https://api.test@evil.test/', {}, http, /Permission denied/],
    ['http://api.test/', {}, http, /not https/],
    ['api.test', {}, http, /no absolute URL/],
    ['https://impostor.test/', {}, http, /not reachable: .*altnames/],
    ['/', {}, httpAs(newid()), /Permission denied/],
    ['/', {}, httpAs(packageId, device.personal), /Permission denied/],
    ['/', {}, httpAs(), /only a package/],
    ['/', { method: 'TRACE' as never }, http, /Invalid request: method/],
    ['/', { method: 'PUT', body: 'x'.repeat(HTTP_MAX_BODY_BYTES + 1) }, http, /over the limit/],
    ['/', { credentialRef: 'other' }, http, /declares no credential "other"/],
    ['/', { credentialRef: 'unset' }, http, new RegExp(`"${packageId}_token": enter it`)],
    ['/', { credentialRef: 'broken' }, http, /: Credential "broken" cannot be sent as a header$/],
  ] as const) {
    await assert.rejects(send(url, input, tools), refusal);
    // The refusal has to come before sending, not as a reaction to an answer.
    assert.deepEqual(received, []);
  }
});

test('a credential follows a redirect on its own host, and never comes back once it has left', async () => {
  // Read from the outside in: api.test answers 307 to itself, then 303 to cdn.test, which answers
  // 302 back to api.test. That makes four requests.
  const way = redirect(redirect(`https://cdn.test${redirect('https://api.test/end')}`, 303), 307);
  await send(way, {
    method: 'POST',
    body: 'b',
    credentialRef: 'main',
    headers: { 'x-key': 'mine' },
  });
  // The 307 keeps the method and body, the 303 turns the request into a GET without one. The
  // credential replaces the caller's own x-key on the first two requests. On cdn.test neither is
  // sent, and returning to api.test does not bring them back.
  assert.deepEqual(
    received.map(({ host, method, key, body }) => [host, method, key, String(body)]),
    [
      ['api.test', 'POST', `Key ${SECRET}`, 'b'],
      ['api.test', 'POST', `Key ${SECRET}`, 'b'],
      ['cdn.test', 'GET', undefined, ''],
      ['api.test', 'GET', undefined, ''],
    ],
  );
  // Both targets carry the secret in their URL, as a server might echo it. The error must name the
  // refusal without quoting it, and the second request must not go out.
  for (const to of [`https://evil.test/?${SECRET}`, `http://api.test/?${SECRET}`]) {
    await assert.rejects(
      send(redirect(to), { credentialRef: 'main' }),
      ({ message }: Error) => message.includes('Permission denied') && !message.includes(SECRET),
    );
    assert.equal(received.length, 1);
  }
  await assert.rejects(send('/redirect?status=302'), /redirected more than 10 times/);
});

test('a secret goes to the package for which the user has entered it, whichever of its id came first', async (t) => {
  const first = group;
  // The second group is joined with the clock one day ahead, so dates in its rows must not decide
  // which of the two stores has a right to the secret.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 86_400_000 }); // a clock that ran ahead
  const second = await device.joinAs(GroupMemberRole.Reader);
  t.mock.timers.reset();
  const { personal } = device;
  const id = newid();
  // Declares the same package id in the given store and returns the URL to call. The first group
  // has another host than the rest, so the policies of the stores differ.
  const declare = (store: typeof group, secretVar = 'token') => {
    const host = store === first ? 'cdn.test' : 'api.test';
    const network = {
      allowedHosts: [host],
      credentials: [{ ...credential, ref: 'main', secretVar }],
    };
    setPackageNetworkPolicy(store.dataContextId, id, network);
    return `https://${host}/`;
  };
  // Gives the header that the server received, so a value shows which secret was really sent.
  const keyFor = async (store: typeof group, secretVar?: string) => {
    await send(declare(store, secretVar), { credentialRef: 'main' }, httpAs(id, store));
    return received[0]?.key;
  };
  const refusal = /is kept for another group's package/;

  // What a package has stored itself says nothing about secrets.
  await createIsolatedPackagePersistentVarGateway(first).set(
    { packageId: id, scope: 'user', name: 'seed' },
    'own',
  );
  assert.equal(await keyFor(first, 'seed'), 'Key own');
  declare(second);
  await fillIn(`${id}_token`, 'whose');
  // Two groups now declare the id and the plain name does not say which is meant, so neither gets
  // the value.
  for (const store of [first, second]) await assert.rejects(keyFor(store), refusal);

  // With the group's id at the end of the name the choice is clear, and only that group's package
  // gets the value.
  await fillIn(`${id}_token_${second.dataContextId}`, 'second');
  assert.equal(await keyFor(second), 'Key second');
  // The first group declares a variable whose full name comes out the same as the second group's.
  // The name matches, but the value is still refused.
  await assert.rejects(keyFor(first, `token_${second.dataContextId}`), refusal);

  // With the package stored in the personal store, the plain name belongs to that one. Deleting it
  // later does not pass the value on to the first group.
  await storePackage(personal, { packageId: id });
  await fillIn(`${id}_token`, 'mine');
  assert.equal(await keyFor(personal), 'Key mine');
  await assert.rejects(keyFor(first), refusal);
  await Packages(personal).delete(id);
  await assert.rejects(keyFor(first), refusal);
});

test('saving a secret asks no other device for the code of a package of that id', async () => {
  const store = await device.joinAs(GroupMemberRole.Admin);
  const network = { allowedHosts: ['api.test'] };
  // Switched off, or the device would fetch the code to run it.
  const { packageId: id, version } = await storePackage(store, { network }, { disabled: true });
  const { chunkHashes = [] } = (await Files(store).get(version.packageBundleFileId))!;
  // With the bundle's chunks gone from this device, reading the code would have to go through the
  // downloader, which here only notes each hash and brings nothing.
  await (await getChunkStore()).delete(chunkHashes, Number.POSITIVE_INFINITY);
  const asked: string[] = [];
  setChunkDownloader(async (hash) => void asked.push(hash));
  await fillIn(`${id}_token`, SECRET);
  assert.deepEqual(asked, []);
});

test('a request ends at the body limit, at its deadline, or when its own package cancels it', async () => {
  for (const path of ['/endless', '/bomb']) await assert.rejects(send(path), /over the limit/);
  await assert.rejects(send('/silent', { timeoutMs: 50 }), /timed out after 50 ms/);

  const requestId = 'mine';
  const pending = assert.rejects(send('/silent?second', { requestId }), /cancelled/);
  // Waits until the server has the request, so that the cancel below hits one in flight. This must
  // come before the next send, which empties the record.
  await eventually(() => assert.ok(received.some(({ url }) => url === '/silent?second')));
  await assert.rejects(send('/', { requestId }), /still in flight/);
  // Request ids count per package: another package that uses the same id finds nothing to cancel.
  assert.deepEqual(await httpAs(newid()).cancel({ requestId }), { cancelled: false });
  assert.deepEqual(await httpAs(packageId).cancel({ requestId }), { cancelled: true });
  await pending;
  assert.deepEqual(await http.cancel({ requestId }), { cancelled: false });
});

test("a package's open requests cannot fill the host's memory", async () => {
  // As many bodies of the full size as the limit holds, so the requests together reach it although
  // each one stays within its own limit.
  const requestIds = Array.from({ length: MAX_BYTES_IN_FLIGHT / HTTP_MAX_BODY_BYTES }, () =>
    newid(),
  );
  // A loaded machine may need longer than the usual deadline to send all that.
  const timeoutMs = HTTP_MAX_TIMEOUT_MS;
  const pending: Promise<unknown>[] = [];
  for (const requestId of requestIds) {
    const response = send('/unfinished', { requestId, timeoutMs });
    // This handler only keeps an early failure from counting as unhandled; the promise itself
    // still rejects for the race below.
    response.catch(() => {}); // the last one to fill the memory may be any of them
    pending.push(response);
    // One after the other: the library gives each connection ten seconds, whatever the load.
    await eventually(() => assert.equal(received.length, 1));
  }
  // The requests that are not refused stay open without an end, so waiting for all of them here
  // would hang.
  await assert.rejects(Promise.race(pending), /too many requests in flight/);
  for (const requestId of requestIds) await http.cancel({ requestId });
  await Promise.allSettled(pending);
  const body = 'x'.repeat(HTTP_MAX_BODY_BYTES);
  // A body of the full size passes again, which shows that cancelled and refused requests give
  // back the bytes they held.
  assert.equal((await send('/say', { method: 'POST', body, timeoutMs })).status, 200);
});

test('a policy is described without its secrets, and is empty for a package that has none', async () => {
  const { allowedHosts, credentials } = await httpAs().describePolicy({ packageId });
  assert.equal(allowedHosts.length, 3);
  // The header format is left out of the description, and the scope that the policy did not state
  // is given as user.
  assert.deepEqual(credentials[0], {
    ref: 'main',
    header: 'X-Key',
    secretVar: 'token',
    scope: 'user',
  });
  assert.deepEqual(await httpAs().describePolicy({ packageId: newid() }), {
    allowedHosts: [],
    credentials: [],
  });

  const network = { allowedHosts: ['api.example.org'] };
  // The package is switched off and no policy is set for it here, so its hosts have to be read
  // from the stored bundle. That is why deleting the bundle file makes the description fail.
  const off = await storePackage(device.personal, { network }, { disabled: true });
  const describeOff = () =>
    httpAs(undefined, device.personal).describePolicy({ packageId: off.packageId });
  assert.deepEqual(await describeOff(), { ...network, credentials: [] });
  await Files(device.personal).deleteFile(off.version.packageBundleFileId);
  await assert.rejects(describeOff(), /Couldn't read what Notes declares/); // not that it declares none
});
