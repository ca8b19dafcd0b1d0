/*
 * Tests `RemoteRepository` with real Git repositories in scratch folders and an in-memory store in
 * place of the Git package. One repository pushes into a `StoredRepository`, and another fetches
 * from it. Which of them the tested code works on depends on `GIT_DIR`, which the whole process
 * shares, so `use()` must come before each push or fetch, and these tests must not overlap.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { scratchFolder } from '../../test/support/scratch';
import type { Session } from '../session';
import { RemoteRepository } from './remote-repository';

/** What the Git package keeps of one repository. Unlike the package, it lets every push through. */
class StoredRepository {
  readonly refs: Record<string, string> = {};
  readonly bundles: { bundleId: string; updates: PushedRef[] }[] = [];
  readonly packsById = new Map<string, { objects: string }>();

  /**
   * Offers just those parts of a session that these tests reach. Every contract gets the same two
   * tools, so a pack must stay small enough to be kept as a row, as the files tools are absent.
   */
  open(): Promise<RemoteRepository> {
    const { refs, bundles, packsById } = this;
    const session = {
      tools: () => ({
        'git-read-repository': async () => ({ refs, bundles }),
        'git-record-push': async (push: { objects?: string; refs: PushedRef[] }) => {
          // Ids count from zero, so "5" is the sixth push.
          const bundleId = String(bundles.length);
          if (push.objects) packsById.set(bundleId, { objects: push.objects });
          bundles.push({ bundleId, updates: push.refs });
          for (const { name, commit } of push.refs) if (commit) refs[name] = commit;
        },
      }),
      contract: () => ({ table: () => ({ get: async (id: string) => packsById.get(id) }) }),
    } as unknown as Session;
    // The constructor copies the refs, so a later push shows only in a repository that is opened
    // after it.
    return RemoteRepository.open(session, 'any');
  }
}

interface PushedRef {
  name: string;
  commit?: string;
}

/** A new repository for Git to work in. */
function newRepository() {
  const folder = scratchFolder();
  // An explicit `--git-dir` overrides `GIT_DIR`, so these commands stay in their own folder
  // whichever repository is in use.
  const place = ['-C', folder, '--git-dir=.git', '--work-tree=.'];
  const author = ['-c', 'user.name=Ann', '-c', 'user.email=ann@home.invalid'];
  const git = (...args: string[]) =>
    execFileSync('git', [...place, ...author, ...args], { stdio: 'pipe' })
      .toString()
      .trim();
  git('init', '-q', '-b', 'main');
  return {
    git,
    write: (name: string, content: string | Buffer) => writeFileSync(join(folder, name), content),
    /** Makes it the one that is pushed from and fetched into. */
    use() {
      process.env.GIT_DIR = join(folder, '.git');
    },
  };
}

test("whatever package answers for a group, it writes no line of its own into Git's protocol", async () => {
  const commit = 'a'.repeat(40);
  const stored = new StoredRepository();
  // One ref has line breaks in its name and another in its commit. Printed as they are, both would
  // add lines to the listing.
  Object.assign(stored.refs, {
    'refs/heads/main': commit,
    'refs/heads/x\n\nlock /home/ann/the only copy': commit,
    'refs/heads/y': `${commit} z\n\nlock /home/ann/the only copy`,
  });
  assert.deepEqual((await stored.open()).refs, { 'refs/heads/main': commit });
});

test('many pushes are fetched at once, also while one of them has not arrived', async () => {
  const stored = new StoredRepository();
  const ann = newRepository();
  const lines = Array.from({ length: 200 }, (_, index) => `line ${index * index}`);
  const book = lines.map((line) => `${line} of the book`);
  async function push(name: string, source = 'HEAD') {
    ann.use();
    const refusals = await (await stored.open()).push([{ source, name, isForced: true }]);
    assert.deepEqual(refusals, new Map());
  }
  for (let count = 0; count < 12; count++) {
    // One file goes back and forth, so several packs have the same contents. The other is always a delta of the last.
    ann.write('song', lines.with(7, `verse ${count % 2}`).join('\n'));
    book[count] = `page ${count}`;
    ann.write('book', book.join('\n'));
    ann.git('add', '.');
    // The ninth round amends the commit of the eighth, so its tip does not descend from the one
    // before. The push passes because it is forced.
    ann.git('commit', '-qm', `push ${count}`, ...(count === 8 ? ['--amend'] : []));
    await push('refs/heads/main');
  }
  // An annotated tag is an object of its own, so this push brings a new object though its commit
  // is already known.
  ann.git('tag', '-am', 'One', 'v1');
  await push('refs/tags/v1', 'v1');

  const ben = newRepository();
  async function fetch() {
    ben.use();
    const refs = await (await stored.open()).fetch();
    // Fetching only stores objects. In real use Git then moves the refs, so the test has to do it
    // here.
    for (const [name, commit] of Object.entries(refs)) ben.git('update-ref', name, commit);
  }
  // Both refs reach the commit of this push. Without its pack neither is whole, so the fetch
  // throws instead of warning and answering the rest.
  const late = stored.packsById.get('5')!;
  stored.packsById.delete('5');
  await assert.rejects(fetch(), /Could not fetch/);
  stored.packsById.set('5', late);
  await fetch();
  const state = ['log', '-p', '--format=%H %D %s', 'v1'];
  // Printing each commit's patch makes Git read the file contents too, not just compare the ids.
  assert.equal(ben.git(...state), ann.git(...state));
  ben.git('fsck', '--strict');

  // A history that nobody had yet comes as a single pack.
  const cy = newRepository();
  cy.use();
  assert.deepEqual(await (await stored.open()).fetch(), stored.refs);
  // Twelve commits and a tag made 13 bundles, few and small enough to be stored in one go.
  assert.match(cy.git('count-objects', '-v'), /^packs: 1$/m);
});

test('large pushes are stored one by one, as many together would fill the memory', async () => {
  const stored = new StoredRepository();
  const ann = newRepository();
  for (const name of ['first', 'second', 'third']) {
    // Random bytes hardly compress, so each pack has about 3 MB. One fits under the limit of 4
    // MiB, but two do not, so each is stored before the next is added.
    ann.write(name, randomBytes(3_000_000));
    ann.git('add', '.');
    ann.git('commit', '-qm', name);
    ann.use();
    await (await stored.open()).push([
      { source: 'HEAD', name: 'refs/heads/main', isForced: false },
    ]);
  }
  const ben = newRepository();
  ben.use();
  assert.deepEqual(await (await stored.open()).fetch(), stored.refs);
  // A pack that is stored alone stays a pack of its own, so three pushes leave three.
  assert.match(ben.git('count-objects', '-v'), /^packs: 3$/m);
});
