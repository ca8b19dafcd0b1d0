// Two Admins who are apart release the same package: three real hosts, driven by `orvel`.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { PackageResult } from '../../sdk/contracts/system/packages-shape';
import { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { getPackage, startAuthorHost } from '../support/author-host';
import { eventually } from '../support/eventually';
import { admitHost, type CliHost, connectHosts } from '../support/orvel-cli';
import { writeFiles } from '../support/package-folder';
import { scratchFolder } from '../support/scratch';
import { artifactText, providedContract } from '../support/stored-packages';

type Hosts = [ann: CliHost, ben: CliHost, cat: CliHost];

let hosts = (await Promise.all([1, 2, 3].map(() => startAuthorHost()))) as Hosts;
after(() => Promise.all(hosts.map(({ program }) => program.stop('SIGKILL'))));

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

async function release({ orvel }: CliHost, groupId: string, build: Build): Promise<void> {
  const inGroup = ['-c', groupId];
  const [added] = await orvel.json<PackageResult>(
    'packages',
    'import',
    folderOf(build),
    ...inGroup,
  );
  const dev = added?.package.versions.find(({ versionTag }) => versionTag === 'dev');
  await orvel.text('packages', 'promote', dev?.packageVersionId ?? '', 'stable', ...inGroup);
}

/** Waits until these devices run what the group has selected, which are these builds. */
async function allRun(groupId: string, builds: Build[], on: CliHost[] = hosts): Promise<void> {
  await eventually(async () => {
    for (const host of on) {
      for (const { packageId, version } of builds) {
        const details = await getPackage(host, packageId, groupId);
        const { status, running, lastError } = details.state ?? {};
        assert.deepEqual(
          [status, running?.version, running?.packageVersionId, lastError?.message],
          ['running', version, details.groupActivePackageVersionId, undefined],
        );
      }
    }
  });
}

test('of two releases at once, every device runs the same, and then the next', async () => {
  const [ann, ben, cat] = hosts;
  const { groupId } = await ann.orvel.tool<{ groupId: string }>('create-group', { name: 'Us' });
  await admitHost(ann, groupId, ben, GroupMemberRole.Admin);
  await admitHost(ann, groupId, cat, GroupMemberRole.Writer);
  await connectHosts(cat, ann);
  const others = [await connectHosts(ben, ann), await connectHosts(ben, cat)];
  const isAsleep = ({ program }: CliHost, asleep: boolean) =>
    void program.stop(asleep ? 'SIGSTOP' : 'SIGCONT');

  const first = { version: '1.0.0', versionNumber: 1, topics: ['title'] };
  const apps = [1, 2].map(() => ({ ...first, packageId: newid(), contractId: newid() }));
  for (const app of apps) await release(ann, groupId, app);
  await allRun(groupId, apps);

  for (const deviceId of others) await ben.program.call('disconnect', deviceId);
  isAsleep(ben, true);
  const anns = apps.map((app) => ({
    ...app,
    version: '1.0.1',
    versionNumber: 2,
    topics: ['size'],
  }));
  for (const app of anns) await release(ann, groupId, app);
  await allRun(groupId, anns, [ann, cat]);
  for (const host of [ann, cat]) isAsleep(host, true);
  isAsleep(ben, false);
  // One app under the number that Ann has taken too, the other under the next.
  const bens = anns.map((app, n) => ({ ...app, version: `1.0.${n + 1}`, topics: [`colour${n}`] }));
  for (const app of bens) await release(ben, groupId, app);
  for (const host of [ann, cat]) isAsleep(host, false);
  for (const host of [ann, cat]) await connectHosts(ben, host);
  await allRun(groupId, bens);
  for (const { version, topics } of bens) {
    for (const { orvel } of hosts) {
      const colours = await orvel.tool<string[]>(`${topics}`, { id: newid() }, '-c', groupId);
      assert.equal(colours.at(-1), version);
    }
  }

  const next = bens.map((app) => ({
    ...app,
    version: '1.0.3',
    versionNumber: 3,
    topics: [...app.topics, 'weight'],
  }));
  for (const app of next) await release(ann, groupId, app);
  await allRun(groupId, next);
  await Promise.all(hosts.map(({ program }) => program.stop()));
  const again = hosts.map(({ user, program: { home } }) => startAuthorHost({ user, home }));
  hosts = (await Promise.all(again)) as Hosts;
  await allRun(groupId, next);
});
