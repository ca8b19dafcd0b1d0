import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';

// The repository for which Git started the helper: Git names it in the environment.

/** The object that a ref or a revision names here, if any. */
export function resolveObject(revision: string): Promise<string | undefined> {
  const args = ['rev-parse', '--verify', '--quiet', '--end-of-options', `${revision}^{object}`];
  return git(args).catch(() => undefined);
}

/** Picks the objects that this repository has. */
export async function presentObjects(objects: readonly string[]): Promise<Set<string>> {
  const answers = await git(['cat-file', '--batch-check=%(objectname)'], objects);
  return new Set(answers.split('\n').filter((line) => line && !line.endsWith(' missing')));
}

/** Picks the objects that are here with all that they reach. */
export async function wholeObjects(objects: readonly string[]): Promise<Set<string>> {
  const areWhole = (some: readonly string[]) =>
    git(['rev-list', '--objects', '--quiet', '--stdin', '--not', '--all'], some).then(
      () => true,
      () => false,
    );
  if (await areWhole(objects)) return new Set(objects);
  const whole = new Set<string>();
  for (const object of objects) if (await areWhole([object])) whole.add(object);
  return whole;
}

export function isAncestor(ancestor: string, descendant: string): Promise<boolean> {
  return git(['merge-base', '--is-ancestor', ancestor, descendant]).then(
    () => true,
    () => false,
  );
}

/** A pack of all that `tips` reach and `known` do not; nothing when that is nothing. */
export async function createPack(
  tips: readonly string[],
  known: readonly string[],
): Promise<Uint8Array | undefined> {
  const revisions = [...tips, ...known.map((object) => `^${object}`)];
  const newObjects = await git(['rev-list', '--objects', '--max-count=1', '--stdin'], revisions);
  if (!newObjects) return undefined;
  await assertWholeHistory(revisions);
  const options = ['--revs', '--thin', '--delta-base-offset', '--stdout', '--quiet'];
  return run(['pack-objects', ...options], revisions.join('\n'));
}

/** A shallow clone passes its oldest commits off as roots, and nobody could fetch what they lack. */
async function assertWholeHistory(revisions: readonly string[]): Promise<void> {
  const roots = await git(['rev-list', '--max-parents=0', '--stdin'], revisions);
  for (const root of roots.split('\n').filter(Boolean)) {
    if (/^tree \w+\nparent /.test(await git(['cat-file', 'commit', root]))) {
      throw new Error('shallow update not allowed: run "git fetch --unshallow" first');
    }
  }
}

/** Stores the packs' objects and moves no ref. Fails while those that they are deltas of are missing, and stores none. */
export async function storePacks(packs: readonly Uint8Array[]): Promise<void> {
  const [pack, ...others] = packs.map(withoutBundleHeader);
  if (!pack) return;
  if (others.length > 0) await storeAsOne([pack, ...others]);
  else await run(['index-pack', '--stdin', '--fix-thin'], pack);
}

/** Earlier pushes were bundles: "# v2 git bundle", lines that quote commits, an empty one, then the pack. */
function withoutBundleHeader(bytes: Uint8Array): Buffer {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  return buffer.toString('latin1', 0, 1) === '#'
    ? buffer.subarray(buffer.indexOf('\n\n') + 2)
    : buffer;
}

/**
 * Unpacks all and makes one pack of that, since each further pack slows Git down. `index-pack` cannot take them joined:
 * it fails where two have the same object, as when a file went back to an earlier content.
 */
async function storeAsOne(packs: readonly Buffer[]): Promise<void> {
  const objects = resolve(await git(['rev-parse', '--git-path', 'objects']));
  // Commits are unpacked before their files, and one that is here counts as fetched. So this happens aside, in a
  // folder whose name lets "git gc" remove what a killed command has left.
  const aside = await mkdtemp(join(objects, 'tmp_objdir-incoming-'));
  const env = {
    GIT_OBJECT_DIRECTORY: aside,
    GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(objects), // quoted, as its path may have a colon
  };
  try {
    await run(['unpack-objects', '-q'], joinPacks(packs), env);
    const files = await readdir(aside, { recursive: true });
    const names = files.map((path) => path.replace(sep, '')).filter((name) => name.length === 40);
    await run(['pack-objects', '-q', join(objects, 'pack', 'pack')], names.join('\n'), env);
  } finally {
    await rm(aside, { recursive: true, force: true });
  }
}

/** A pack is "PACK", a version and the number of its objects, in four bytes each, then these, and a checksum. */
function joinPacks(packs: readonly Buffer[]): Buffer {
  const objectCount = packs.reduce((count, pack) => count + pack.readUInt32BE(8), 0);
  const header = Buffer.from('PACK\0\0\0\x02\0\0\0\0');
  header.writeUInt32BE(objectCount, 8);
  const content = Buffer.concat([header, ...packs.map((pack) => pack.subarray(12, -20))]);
  return Buffer.concat([content, createHash('sha1').update(content).digest()]);
}

function git(args: readonly string[], inputLines: readonly string[] = []): Promise<string> {
  return run(args, inputLines.join('\n')).then((output) => output.toString().trim());
}

function run(
  args: readonly string[],
  input: string | Uint8Array,
  variables: Record<string, string> = {},
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const env = { ...process.env, ...variables };
    const options = { encoding: 'buffer', maxBuffer: Number.POSITIVE_INFINITY, env } as const;
    const { stdin } = execFile('git', args, options, (error, stdout, stderr) =>
      error ? reject(new Error(stderr.toString().trim() || error.message)) : resolve(stdout),
    );
    stdin?.on('error', () => {}); // a command that reads nothing may have ended already
    stdin?.end(input);
  });
}
