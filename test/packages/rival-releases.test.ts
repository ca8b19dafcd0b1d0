// Two Admins who are apart release the same package: three real hosts, driven by `orvel`.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type {
  PackagePromotionResult,
  PackageResult,
} from '../../sdk/contracts/system/packages-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { startAuthorHost } from '../support/author-host';
import { eventually } from '../support/eventually';
import { admitHost, type CliHost, connectHosts } from '../support/orvel-cli';
import { writeFiles } from '../support/package-folder';
import { scratchFolder } from '../support/scratch';
import { artifactText, providedContract } from '../support/stored-packages';

type Hosts = [ann: CliHost, ben: CliHost, cat: CliHost];

let hosts = (await Promise.all([1, 2, 3].map(() => startAuthorHost()))) as Hosts;
// A host may still be paused by SIGSTOP when the test fails. SIGKILL ends a paused process too,
// whereas SIGTERM would stay pending.
after(() => Promise.all(hosts.map(({ program }) => program.stop('SIGKILL'))));

/**
 * One release of one app. Two builds with the same `versionNumber` but other `topics` describe the
 * same contract and table version in different ways, which is the conflict that the test sets up.
 */
interface Build {
  packageId: string;
  contractId: string;
  version: string;
  /** Of its contract and its table, which both hold what the topics say. */
  versionNumber: number;
  topics: string[];
}

/** Each topic is a field of the table, and a tool that stores it and answers what all rows say of it. */
function folderOf({ packageId, contractId, version, versionNumber, topics }: Build): string {
  const contract = providedContract(
    'Things',
    topics.map((name) => ({ name, suggestedAccessLevel: 0 })),
  );
  const fields = topics.map((name) => ({ name, type: 'string' as const }));
  const folder = scratchFolder();
  // With version '1.0.1', number 2 and the topic 'size', this gives version 2 of the table with
  // the fields `id` and `size`, and a tool `size` that stores '1.0.1' in that field. The given
  // `contractId` replaces the one in `contract`, so that all releases of an app share one
  // contract.
  writeFiles(folder, {
    'package.json': JSON.stringify({ name: 'things', version, orvel: { packageId } }),
    'dist/package.bundle.js': artifactText({
      packageId,
      version,
      provides: [{ ...contract, contractId, version: versionNumber, tables: [{ name: 'Things' }] }],
      tables: [
        {
          name: 'Things',
          versionNumber,
          primaryKeyName: 'id',
          fields: [{ name: 'id', type: 'id' }, ...fields],
        },
      ],
      providerSource: topics
        .map(
          (topic) => `registerContractTool('${contractId}', ${versionNumber}, '${topic}',
            async ({ id }, ctx) => {
              await ctx.saveOwnedTableRecord('Things', { id, ${topic}: '${version}' });
              return (await ctx.listOwnedTableRecords('Things')).map((row) => row.${topic}).sort();
            });`,
        )
        .join('\n'),
    }),
  });
  return folder;
}

/**
 * Imports each build, looks up the version that the import has tagged 'dev', and promotes it to
 * 'stable'. The builds go through side by side, but the results keep their order.
 */
function release(
  { orvel }: CliHost,
  groupId: string,
  builds: Build[],
): Promise<PackagePromotionResult[]> {
  const inGroup = ['-c', groupId];
  const releases = builds.map(async (build) => {
    const folder = folderOf(build);
    const [added] = await orvel.json<PackageResult>('packages', 'import', folder, ...inGroup);
    const dev = added?.package.versions.find(({ versionTag }) => versionTag === 'dev');
    const promotion = ['promote', dev?.packageVersionId ?? '', 'stable', ...inGroup];
    const [promoted] = await orvel.json<PackagePromotionResult>('packages', ...promotion);
    return promoted!;
  });
  return Promise.all(releases);
}

/** Waits until these devices run these releases, as the group's choice and without an error. */
async function allRun(
  groupId: string,
  releases: PackagePromotionResult[],
  on: CliHost[] = hosts,
): Promise<void> {
  // The comparison is strict and takes in the whole state, so an additional field, such as an
  // error, fails it too. `on` falls back to the value that `hosts` has at the time of the call,
  // which matters after the restart below.
  for (const { program } of on) {
    for (const { packageId, packageVersionId } of releases) {
      await eventually(async () =>
        assert.deepEqual(await program.call('packageState', packageId, groupId), {
          status: 'running',
          selectedId: packageVersionId,
          runningId: packageVersionId,
        }),
      );
    }
  }
}

test('of two releases at once, every device runs the same, and then the next', async () => {
  const [ann, ben, cat] = hosts;
  const { groupId } = await ann.orvel.tool<{ groupId: string }>('create-group', { name: 'Us' });
  await admitHost(ann, groupId, ben, GroupMemberRole.Admin);
  await admitHost(ann, groupId, cat, GroupMemberRole.Writer);
  await connectHosts(cat, ann);
  // Keeps what Ben's two connections return, because he is cut off through these ids later. The
  // link between Cat and Ann stays.
  const others = [await connectHosts(ben, ann), await connectHosts(ben, cat)];
  const signal = (name: 'SIGSTOP' | 'SIGCONT', ...to: CliHost[]) => {
    // Not awaited, since these signals pause and resume a process without ending it.
    for (const { program } of to) void program.stop(name);
  };

  const first = { version: '1.0.0', versionNumber: 1, topics: ['title'] };
  const apps = [1, 2].map(() => ({ ...first, packageId: newid(), contractId: newid() }));
  await allRun(groupId, await release(ann, groupId, apps));

  // Ben is cut off and then paused, so he neither hears of Ann's releases nor acts while she makes
  // them. Before he goes on, the other two are paused in their turn.
  for (const deviceId of others) await ben.program.call('disconnect', deviceId);
  signal('SIGSTOP', ben);
  const anns = apps.map((app) => ({
    ...app,
    version: '1.0.1',
    versionNumber: 2,
    topics: ['size'],
  }));
  // Asks Ann and Cat only, as the paused Ben could not answer.
  await allRun(groupId, await release(ann, groupId, anns), [ann, cat]);
  signal('SIGSTOP', ann, cat);
  signal('SIGCONT', ben);
  // One app under the number that Ann has taken too, the other under the next.
  const bens = anns.map((app, n) => ({ ...app, version: `1.0.${n + 1}`, topics: [`colour${n}`] }));
  // The first app is now 1.0.1 with `colour0`, the second 1.0.2 with `colour1`. Both keep number
  // 2, under which Ann has released `size`. Ben's releases are the ones expected to stand on all
  // three devices.
  const standing = await release(ben, groupId, bens);
  signal('SIGCONT', ann, cat);
  for (const host of [ann, cat]) await connectHosts(ben, host);
  await allRun(groupId, standing);
  for (const { version, topics } of bens) {
    // The call names no package, so the two apps need different tool names. `topics` has one entry
    // here, and the template turns it into plain text such as 'colour0'.
    const ask = ({ orvel }: CliHost) =>
      orvel.tool<string[]>(`${topics}`, { id: newid() }, '-c', groupId);
    // Each device stores a row and gets back the sorted values of all rows. A row without this
    // colour would sort to the end as undefined and fail the check.
    for (const colours of await Promise.all(hosts.map(ask))) assert.equal(colours.at(-1), version);
  }

  // Keeps Ben's topic and adds one, such as `colour0` and `weight`, under a number that nobody has
  // used. Ann, whose own releases did not stand, makes this one.
  const next = bens.map((app) => ({
    ...app,
    version: '1.0.3',
    versionNumber: 3,
    topics: [...app.topics, 'weight'],
  }));
  const last = await release(ann, groupId, next);
  await allRun(groupId, last);
  await Promise.all(hosts.map(({ program }) => program.stop()));
  // Same user and same home folder, so the hosts must come back to the last releases from what
  // they have stored. No connection is asked for again.
  const again = hosts.map(({ user, program: { home } }) => startAuthorHost({ user, home }));
  hosts = (await Promise.all(again)) as Hosts;
  await allRun(groupId, last);
});
