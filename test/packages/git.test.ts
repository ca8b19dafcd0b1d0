// Real git on two real hosts. Each test goes on where the one before has ended.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { PackageResult } from '../../sdk/contracts/system/packages-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { authorEnvironment, runInShell, shell, startAuthorHost } from '../support/author-host';
import { eventually } from '../support/eventually';
import { admitHost, type CliHost, connectHosts } from '../support/orvel-cli';

/**
 * Git takes names and addresses from these variables, so commits work without any git config. The
 * two roles give four entries: GIT_AUTHOR_NAME, GIT_AUTHOR_EMAIL, GIT_COMMITTER_NAME and
 * GIT_COMMITTER_EMAIL.
 */
const IDENTITY = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap((role) => [
    [`GIT_${role}_NAME`, 'Someone'],
    [`GIT_${role}_EMAIL`, 'someone@localhost'],
  ]),
);

/**
 * Not constants, because a restart yields a new host object that has to be put back in here. The
 * hook below reads them only at the end, so it stops the hosts of the last restart.
 */
let [ann, ben] = await Promise.all([startAuthorHost(), startAuthorHost()]);
after(() => Promise.all([ann.program.stop(), ben.program.stop()]));

const { groupId } = await ann.orvel.tool<{ groupId: string }>('create-group', { name: 'Team' });
const address = `orvel://${groupId}/${newid()}`;

const workOf = (host: CliHost) => join(host.program.home, 'work');
const run = (host: CliHost, line: string) => shell(host, workOf(host), line, IDENTITY);
/**
 * File, content and message share one name, so a later `ls` or `git log` tells which commits have
 * arrived. `git add .` also takes in a file that was made earlier in the same line, such as
 * `large`.
 */
const commit = (name: string) => `echo ${name} > ${name}; git add .; git commit -qm ${name}`;
const refsOn = (host: CliHost) => shell(host, host.program.home, `git ls-remote ${address}`);
/**
 * ls-remote prints a hash with every ref, so equal output means the same branches and tags at the
 * same commits. Both sides are read anew on each attempt.
 */
const inStep = () => eventually(async () => assert.equal(await refsOn(ben), await refsOn(ann)));
const restart = ({ user, program }: CliHost) => startAuthorHost({ user, home: program.home });

/**
 * For lines that have to fail: success is what breaks the test, and git's complaint is handed back
 * for the caller to match.
 */
async function refusal(host: CliHost, line: string): Promise<string> {
  const { exitCode, stderr } = await runInShell(host, workOf(host), line, IDENTITY);
  assert.notEqual(exitCode, 0, `${line}\n${stderr}`);
  return stderr;
}

test('without the Git package, git says how to get it, and that works', async () => {
  await shell(ann, ann.program.home, 'git init -q -b main work');
  await run(ann, `${commit('first')}; git remote add origin ${address}`);
  const advice = await refusal(ann, 'git push -u origin main');
  // Takes the indented lines that start with `orvel`, without their indentation. Without a match
  // the list is empty, and the check of the first command then fails with the whole advice as its
  // message.
  const commands = advice.match(/(?<=^ +)orvel .*/gm) ?? [];
  assert.match(advice, /The Git package is not installed/);
  assert.ok(commands[0]?.includes((await authorEnvironment()).ORVEL_RESOURCES_DIR), advice);

  // The advised commands are started together, and only the answer of the first is used: it names
  // the version that is then promoted for the group.
  const [imported] = await Promise.all(commands.map((line) => run(ann, `${line} --json`)));
  const { requested }: PackageResult['package'] = JSON.parse(imported ?? '').package;
  assert.match(advice, /orvel packages promote/);
  await ann.orvel.text(
    'packages',
    'promote',
    requested?.packageVersionId ?? '',
    'stable',
    '-c',
    groupId,
  );
  await run(ann, 'git push -u origin main');
});

test('another member clones, pushes and pulls, with branches, tags and large files', async () => {
  await admitHost(ann, groupId, ben, GroupMemberRole.Writer);
  await connectHosts(ben, ann);
  // Ben must know Ann's refs before he clones, or he could get an empty repository.
  await inStep();
  await shell(ben, ben.program.home, `git clone ${address} work`);
  // Random bytes do not compress, so what is pushed stays about as large as the file.
  await run(ben, `head -c 5000000 /dev/urandom > large; ${commit('second')}; git push`);
  // HEAD~ is `first`. So `light` and the remote branch `old` point to `first`, while the annotated
  // tag v1 points to `second`.
  await run(
    ben,
    'git tag light HEAD~; git tag -a v1 -m One; git push --tags; git push origin HEAD~:refs/heads/old',
  );
  await inStep();
  await run(ann, 'git pull');
  // Compares the hashes of four names and the tag messages, after fsck has checked the objects
  // themselves.
  const state = 'git fsck --strict; git rev-parse HEAD light v1 origin/old; git tag -n1';
  assert.equal(await run(ann, state), await run(ben, state));

  // Nothing before the colon means deletion. The tag v1 stays, and the Reader tries to delete it
  // later.
  await run(ann, 'git push origin :old :light');
  await inStep();
  assert.doesNotMatch(await refsOn(ben), /old|light/);
});

test('a push that has diverged is refused until it is merged or forced', async () => {
  await run(ann, `${commit('anns')}; git push`);
  await inStep();
  // Git says "fetch first" as long as Ben lacks Ann's commit. Once he has fetched it, the same
  // push is refused as a non-fast-forward.
  assert.match(await refusal(ben, `${commit('bens')}; git push`), /fetch first/);
  assert.match(await refusal(ben, 'git fetch; git push'), /non-fast-forward/);
  // The rebase puts `bens` on top of `anns`, so the first push is a plain one. Amending then
  // replaces a commit that is already pushed, which needs force.
  await run(
    ben,
    'git pull --rebase; git push; git commit -q --amend -m amended; git push --force-with-lease',
  );
  await inStep();
  assert.equal(await run(ann, 'git pull -q; git log --format=%s'), 'amended\nanns\nsecond\nfirst');
});

test('a shallow clone can add to a history, and cannot push one that nobody could clone', async () => {
  // Git ignores --depth when it clones from a plain path, hence the file URL.
  await run(ann, 'git clone -q --depth 1 "file://$PWD" ../shallow');
  const elsewhere = `orvel://${groupId}/${newid()}`;
  assert.match(await refusal(ann, `git -C ../shallow push ${elsewhere} main`), /shallow update/);
  // The older commits are already at this address, so here the missing parents do no harm.
  await run(ann, `cd ../shallow; ${commit('shallow')}; git push ${address} main:shallow`);
});

test('two pushes made apart lose no commit', async () => {
  // The hosts take turns being down, so each accepts a push to main without knowing of the
  // other's.
  await ben.program.stop();
  await run(ann, `${commit('north')}; git push`);
  await ann.program.stop();
  ben = await restart(ben);
  await run(ben, `${commit('south')}; git push`);
  ann = await restart(ann);
  await connectHosts(ben, ann);
  await eventually(async () => assert.match(await refsOn(ann), /main-diverged-/));
  await inStep();

  // The pattern covers origin/main as well as its diverged twin, so one merge joins both tips, and
  // the push can replace them with a single main.
  await run(
    ann,
    'git fetch; git merge --no-edit $(git for-each-ref --format="%(refname)" refs/remotes/origin/main*); git push',
  );
  await inStep();
  assert.doesNotMatch(await refsOn(ben), /diverged/);
  assert.match(await run(ben, 'git pull -q --ff-only; ls'), /north.*south/s);
});

test('a Reader clones and cannot push', async (t) => {
  const rita = await startAuthorHost();
  t.after(() => rita.program.stop());
  await admitHost(ann, groupId, rita, GroupMemberRole.Reader);
  await connectHosts(rita, ann);
  const refs = await refsOn(ann);
  await eventually(async () => assert.equal(await refsOn(rita), refs));
  await shell(rita, rita.program.home, `git clone ${address} work`);
  assert.match(await run(rita, 'ls'), /north.*south/s);
  for (const push of [`${commit('ritas')}; git push`, 'git push origin :v1']) {
    assert.match(await refusal(rita, push), /Permission denied/);
  }
  assert.equal(await refsOn(rita), refs);
});

test('after its author has gone, a push can be fetched unless it is large, which keeps nobody from the rest', async () => {
  await run(ben, `${commit('last')}; git push; git switch -qc away`);
  await run(ben, `head -c 5000000 /dev/urandom > film; ${commit('apart')}; git push origin away`);
  await inStep();
  await ben.program.stop();
  const { stderr } = await runInShell(
    ann,
    ann.program.home,
    `git clone ${address} again`,
    IDENTITY,
  );
  assert.match(stderr, /Could not fetch refs\/heads\/away: No connected device/);
  assert.match(await run(ann, 'ls ../again'), /last.*north.*south/s);
  // A clone that lacks one branch must still serve for work on main; `cd -` goes back to the first
  // working copy, which pulls the result.
  await run(ann, `cd ../again; ${commit('more')}; git push; cd -; git pull`);

  ben = await restart(ben);
  await connectHosts(ben, ann);
  // rev-parse fails until the branch has really been fetched, so each attempt fetches again.
  await eventually(() => run(ann, 'git fetch; git rev-parse origin/away'));
});
