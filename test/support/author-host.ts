import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, dirname, join } from 'node:path';
import { buildAuthorKit } from '../../scripts/build-author-kit.mjs';
import { buildCli } from '../../scripts/build-cli.mjs';
import { buildWorker } from '../../scripts/build-worker.mjs';
import type { PackageDetails } from '../../sdk/contracts/system/packages-shape';
import { type CliHost, type CliHostOptions, type OrvelRun, startCliHost } from './orvel-cli';
import { homeEnvironment, scratchFolder } from './scratch';
import { sharedBuild } from './shared-build';

/** Makes a host run packages, and find the template and the Git package. It has no window's files. */
export async function authorEnvironment() {
  const folder = await sharedBuild('author-resources', (resources) =>
    Promise.all([
      buildCli(join(resources, 'cli')),
      buildAuthorKit(resources),
      buildWorker(resources),
    ]),
  );
  return { ORVEL_RESOURCES_DIR: folder, ORVEL_PUBLIC_DIR: folder };
}

/** A host on which `orvel packages` works. To create one, add a `startNpmRegistry`'s environment. */
export async function startAuthorHost({ env, ...options }: CliHostOptions = {}): Promise<CliHost> {
  const ownSettings = { SHELL: '/bin/sh', GIT_CONFIG_NOSYSTEM: '1' };
  return startCliHost({
    ...options,
    env: { ...(await authorEnvironment()), ...ownSettings, ...env },
  });
}

/** Runs a line as the host's user would in a terminal, with `orvel` and the Git helper in the PATH. */
export function runInShell(
  { program, orvel }: CliHost,
  cwd: string,
  line: string,
  variables: Record<string, string> = {},
): Promise<OrvelRun> {
  const PATH = [dirname(orvel.path), process.env.PATH].join(delimiter);
  const env = { PATH, ...homeEnvironment(program.home), TMPDIR: program.home, ...variables };
  return new Promise((resolve) => {
    const child = execFile('bash', ['-ec', line], { cwd, env }, (_error, stdout, stderr) =>
      resolve({ exitCode: child.exitCode, stdout, stderr }),
    );
  });
}

/** What the line prints. Fails unless it succeeds. */
export async function shell(...args: Parameters<typeof runInShell>): Promise<string> {
  const { exitCode, stdout, stderr } = await runInShell(...args);
  assert.equal(exitCode, 0, `${args[2]}\n${stdout}${stderr}`);
  return stdout.trim();
}

export async function getPackage(
  { orvel }: Pick<CliHost, 'orvel'>,
  packageId: string,
  groupId = 'personal',
): Promise<PackageDetails> {
  const [details] = await orvel.json<PackageDetails>('packages', 'get', packageId, '-c', groupId);
  assert.ok(details);
  return details;
}

export function editFile(path: string, text: string | RegExp, replacement: string): void {
  const before = readFileSync(path, 'utf8');
  const after = before.replace(text, replacement);
  assert.notEqual(after, before, `${path} has no ${text}`);
  writeFileSync(path, after);
}

/** A new folder, served as a feed on loopback. */
export async function startFeed() {
  const folder = scratchFolder();
  const requestedPaths: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    requestedPaths.push(url);
    readFile(join(folder, url)).then(
      (body) => response.end(body),
      () => response.writeHead(404).end(),
    );
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { folder, url, requestedPaths, close: () => void server.close().closeAllConnections() };
}
