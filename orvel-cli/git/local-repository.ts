import { execFile } from 'node:child_process';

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

/** Stores the pack's objects and moves no ref. Fails while those that they are deltas of are missing. */
export function storePack(bytes: Uint8Array): Promise<unknown> {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  // Earlier pushes were bundles: "# v2 git bundle", lines that quote commits, an empty one, then the pack.
  const start = buffer.toString('latin1', 0, 1) === '#' ? buffer.indexOf('\n\n') + 2 : 0;
  return run(['index-pack', '--stdin', '--fix-thin'], buffer.subarray(start));
}

function git(args: readonly string[], inputLines: readonly string[] = []): Promise<string> {
  return run(args, inputLines.join('\n')).then((output) => output.toString().trim());
}

function run(args: readonly string[], input: string | Uint8Array): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const options = { encoding: 'buffer', maxBuffer: Number.POSITIVE_INFINITY } as const;
    const { stdin } = execFile('git', args, options, (error, stdout, stderr) =>
      error ? reject(new Error(stderr.toString().trim() || error.message)) : resolve(stdout),
    );
    stdin?.on('error', () => {}); // a command that reads nothing may have ended already
    stdin?.end(input);
  });
}
