/*
 * Runs the update client against real local HTTP servers, with releases signed by a key pair made
 * for the run. Most tests write an entry and a release file into a scratch folder, serve it, and
 * compare the client's events, requests and files on disk. The last two use servers of their own,
 * which cut off a download or send bytes too slowly.
 */
import assert from 'node:assert/strict';
import { createHash, generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { sleep } from '../../../sdk/util/timers';
import { scratchFolder } from '../../../test/support/scratch';
import { serveFolder } from '../../../test/support/static-folder';
import { type FeedEntry, feedEntryName, signFeedEntry } from './feed-entry';
import { FeedUpdateClient } from './feed-update-client';

const target = { platform: 'linux', arch: 'x64' };
const { privateKey, publicKey } = generateKeyPairSync('ed25519');
const PROGRAM = 'the new program';
/**
 * The program is 15 ASCII characters, so its length is also its size in bytes.
 */
const release = {
  version: '1.1.0',
  file: 'Orvel.AppImage',
  size: PROGRAM.length,
  sha512: createHash('sha512').update(PROGRAM).digest('base64url'),
};
/**
 * Changes go in before signing, so the signature is valid for them. A case that needs a broken
 * signature alters the result instead.
 */
const signed = (changes = {}) => signFeedEntry({ ...release, ...changes }, target, privateKey);

/**
 * A text is served as the entry just as it stands, and an object as JSON. With a feedUrl the
 * client asks that server, and the folder served here goes unused.
 */
async function clientOf(entry: FeedEntry | string, served = PROGRAM, feedUrl?: string) {
  const [feedFolder, folder] = [scratchFolder(), scratchFolder()];
  writeFileSync(
    join(feedFolder, feedEntryName(target)),
    typeof entry === 'string' ? entry : JSON.stringify(entry),
  );
  // The file keeps this name whatever the entry says, so an entry that names gone.AppImage gets a
  // 404.
  writeFileSync(join(feedFolder, release.file), served);
  const { url, requests } = await serveFolder(feedFolder);
  // Nothing exists at this path until an install puts a file there, so its absence proves that
  // none took place.
  const appImagePath = join(scratchFolder(), 'running.AppImage');
  const events: string[] = [];
  const client = new FeedUpdateClient({
    ...target,
    getFeed: () => ({ url: feedUrl ?? url, publicKey: publicKey.export({ format: 'jwk' }).x! }),
    currentVersion: '1.0.0',
    folder,
    appImagePath,
    command: [],
    quit: () => events.push('quit'),
  });
  for (const name of [
    'checking',
    'found',
    'nothingNewer',
    'progress',
    'downloaded',
    'error',
  ] as const) {
    // The error listener is needed for more than the record: an EventEmitter throws when it emits
    // an error that nobody listens to.
    client.on(name, () => events.push(name));
  }
  return { client, events, requests, folder, appImagePath };
}

test('a signed release is fetched once, fetched again when it is spoilt, and swapped in', async () => {
  const { client, events, requests, folder, appImagePath } = await clientOf(signed());
  await client.check();
  // Calls made together share one promise, so they give one downloaded event.
  await Promise.all([client.download(), client.download()]);
  // Finds the file with the right digest and fetches nothing, but still reports it as downloaded.
  // That is the second such event.
  await client.download();
  assert.deepEqual(events.splice(0), ['checking', 'found', 'progress', 'downloaded', 'downloaded']);
  // The digest no longer fits, so the next download makes the second of the two requests counted
  // below.
  writeFileSync(join(folder, release.file), 'spoilt');
  await client.download();
  assert.equal(requests.filter((name) => name === release.file).length, 2);

  client.quitAndInstall({ runAfter: false });
  assert.deepEqual(
    [readFileSync(appImagePath, 'utf8'), statSync(appImagePath).mode & 0o777, events.at(-1)],
    [PROGRAM, 0o755, 'quit'],
  );
});

test('a download that was swapped is not installed, and the next run says why', async () => {
  const { client, folder, appImagePath } = await clientOf(signed());
  const errors: unknown[] = [];
  client.on('error', (error) => errors.push(String(error)));
  await client.check();
  await client.download();
  const file = join(folder, release.file);
  writeFileSync(file, 'swapped');
  // The failed swap also writes its reason into a note beside the download, which the next
  // download reads.
  assert.throws(() => client.quitAndInstall({ runAfter: false }), /not the one that was signed/);
  assert.equal(existsSync(appImagePath), false);

  // With the right bytes back, the download needs no fetch. A fetch would clear the folder of
  // other files, the note included, before it was read.
  writeFileSync(file, PROGRAM);
  await client.download();
  assert.match(errors.join(), /^Error: The last install failed: .*not the one that was signed$/);
});

test('whatever is not exactly the signed, newer release is refused, and leaves nothing to run', async () => {
  const stranger = generateKeyPairSync('ed25519').privateKey;
  // The third member replaces the served program. In capitals it still has 15 bytes, so only the
  // digest gives it away; repeated, it exceeds the signed size. The 20,000 blanks exceed the
  // 16,384 bytes allowed for an entry.
  const cases: [entry: FeedEntry | string, RegExp, served?: string][] = [
    [signFeedEntry(release, target, stranger), /signature is not valid/],
    [signFeedEntry(release, { ...target, arch: 'arm64' }, privateKey), /signature is not valid/],
    [{ ...signed({ version: '0.9.0' }), version: '1.1.0' }, /signature is not valid/],
    [signed({ version: '0.9.0' }), /No newer version/],
    [signed({ file: '../Orvel.AppImage' }), /malformed/],
    ['<html>', /malformed/],
    [' '.repeat(20_000), /larger than/],
    [signed({ file: 'orvel.deb' }), /cannot install orvel.deb/],
    [signed({ file: 'gone.AppImage' }), /answered 404/],
    [signed(), /not the file that was signed/, PROGRAM.toUpperCase()],
    [signed(), /larger than/, PROGRAM.repeat(1000)],
  ];
  for (const [entry, refusal, served] of cases) {
    const { client, folder } = await clientOf(entry, served);
    // Some cases fail in the check and others in the download, so the two are chained and either
    // may refuse.
    await assert.rejects(
      client.check().then(() => client.download()),
      refusal,
    );
    // Drafts must be gone too: one that is empty or has reached the signed size is removed on
    // failure.
    assert.deepEqual(readdirSync(folder), []);
    assert.throws(
      () => client.quitAndInstall({ runAfter: false }),
      /No update has been downloaded/,
    );
  }
});

test('a download that a bad line cuts off goes on where it was, if the feed allows it', async (t) => {
  for (const canResume of [true, false]) {
    const sent: string[] = [];
    const feed = createServer(({ url = '', headers }, response) => {
      if (!url.endsWith(release.file)) return response.end(JSON.stringify(signed()));
      // A range of "bytes=4-" gives 4, and a request without one gives 0. The server that can't
      // resume ignores the header.
      const from = canResume ? Number(headers.range?.match(/\d+/)?.[0] ?? 0) : 0;
      const rest = PROGRAM.slice(from);
      response.writeHead(from > 0 ? 206 : 200, { 'content-length': rest.length });
      sent.push(rest);
      if (sent.length > 1) return response.end(rest);
      // The first answer promises 15 bytes, sends 4 and then drops the connection. The 50 ms let
      // those bytes reach the client's draft.
      return response.write(rest.slice(0, 4), () => setTimeout(() => response.destroy(), 50));
    });
    await once(feed.listen(0, '127.0.0.1'), 'listening');
    t.after(() => feed.close());
    const { port } = feed.address() as AddressInfo;
    const { client, folder } = await clientOf('', '', `http://127.0.0.1:${port}`);
    await client.check();
    await assert.rejects(client.download());
    await client.download();
    // Also shows that the 4 bytes in the draft aren't written twice when the server sends the
    // whole file again.
    assert.equal(readFileSync(join(folder, release.file), 'utf8'), PROGRAM);
    // Resumed, the second answer is "new program", without the first 4 bytes.
    assert.deepEqual(sent, [PROGRAM, canResume ? PROGRAM.slice(4) : PROGRAM]);
  }
});

test('a feed that sends a byte now and then is given up like a silent one', async (t) => {
  const feed = createServer(async (_request, response) => {
    // Twenty blanks at 100 ms take about two seconds, well past the shortened limit, and are far
    // too few bytes to renew it.
    for (let count = 0; count < 20; count++) {
      response.write(' ');
      await sleep(100);
    }
    response.end();
  });
  await once(feed.listen(0, '127.0.0.1'), 'listening');
  t.after(() => feed.close());
  const { port } = feed.address() as AddressInfo;
  const { client } = await clientOf('', '', `http://127.0.0.1:${port}`);
  // Taken before the mock is in place, as the replacement would otherwise call itself.
  const { setTimeout } = globalThis;
  // Its minute passes in half a second.
  t.mock.method(globalThis, 'setTimeout', (work: () => void, delayMs: number) =>
    setTimeout(work, delayMs === 60_000 ? 500 : delayMs),
  );
  // Without the limit the blanks would arrive in full and fail as malformed, so the message tells
  // the two apart.
  await assert.rejects(client.check(), /did not answer/);
});
