import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

// The repository for which Git started the helper: Git names it in the environment.

/** The object that a ref or a revision names here, if any. */
export function resolveObject(revision: string): Promise<string | undefined> {
  return git([
    'rev-parse',
    '--verify',
    '--quiet',
    '--end-of-options',
    `${revision}^{object}`,
  ]).catch(() => undefined);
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

/** A bundle of all that `tips` reach and `known` do not; nothing when that is nothing. */
export async function createBundle(
  tips: readonly string[],
  known: readonly string[],
): Promise<Uint8Array | undefined> {
  const exclusions = known.map((object) => `^${object}`);
  const newObjects = await git(
    ['rev-list', '--objects', '--max-count=1', '--stdin'],
    [...tips, ...exclusions],
  );
  if (!newObjects) return undefined;
  await assertWholeHistory([...tips, ...exclusions]);
  // A bundle holds refs, and what is pushed may be a bare revision.
  const refs = tips.map((_, index) => `refs/orvel/push-${process.pid}/${index}`);
  await git(
    ['update-ref', '--stdin'],
    refs.map((ref, index) => `update ${ref} ${tips[index]}`),
  );
  try {
    return await withBundleFile(async (path) => {
      await git(['bundle', 'create', '--quiet', path, '--stdin'], [...refs, ...exclusions]);
      return readFile(path);
    });
  } finally {
    await git(
      ['update-ref', '--stdin'],
      refs.map((ref) => `delete ${ref}`),
    );
  }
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

/** Stores the bundle's objects and moves no ref. Fails while the commits it builds on are missing. */
export function unbundle(bytes: Uint8Array): Promise<unknown> {
  return withBundleFile(async (path) => {
    await writeFile(path, bytes);
    return git(['bundle', 'unbundle', path]);
  });
}

async function withBundleFile<Result>(use: (path: string) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'orvel-git-'));
  try {
    return await use(join(folder, 'objects.bundle'));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

function git(args: readonly string[], inputLines: readonly string[] = []): Promise<string> {
  return new Promise((resolve, reject) => {
    const { stdin } = execFile(
      'git',
      args,
      { maxBuffer: Number.POSITIVE_INFINITY },
      (error, stdout, stderr) =>
        error ? reject(new Error(stderr.trim() || error.message)) : resolve(stdout.trim()),
    );
    stdin?.on('error', () => {}); // a command that reads nothing may have ended already
    stdin?.end(inputLines.map((line) => `${line}\n`).join(''));
  });
}
