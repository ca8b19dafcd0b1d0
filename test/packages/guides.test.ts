// An author who knows only the guides: every command that they name is run as it is written.
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { PackageSummary } from '../../sdk/contracts/system/packages-shape';
import { windowEnvironment } from '../support/application';
import { getPackage, shell, startAuthorHost } from '../support/author-host';
import { eventually } from '../support/eventually';
import { startNpmRegistry } from '../support/npm-registry';

const registry = await startNpmRegistry();
/**
 * The host and the commands in `follow` get the same registry environment, so the registry has to
 * be up first.
 */
const host = await startAuthorHost({
  env: { ...registry.environment, ...(await windowEnvironment()) },
});
after(async () => {
  await host.program.stop();
  registry.close();
});

const { orvel, program } = host;
const workspace = join(program.home, 'orvel');
const folder = join(workspace, 'packages', 'my-list');
const guides = {
  workspace: readFileSync(join(workspace, 'AGENTS.md'), 'utf8'),
  packages: readFileSync(join(workspace, 'packages', 'README.md'), 'utf8'),
  declaration: readFileSync('docs/packages.md', 'utf8'),
  commandLine: readFileSync('docs/command-line.md', 'utf8'),
};
const { groupId } = await orvel.tool<{ groupId: string }>('create-group', { name: 'Home' });

/** Mentions of a command's family, of a tool that the reader has yet to write, and what needs more first. */
const FRAGMENTS = /^orvel (packages|ui|db)$|add-note|^npm run setup|^git (push|pull)/;
/**
 * Compared as whole strings after the whitespace has been tidied, so a variant with another option
 * would run without a time limit.
 */
const ENDLESS = ['npm run watch', 'orvel logs -f'];

/** The commands of the shell blocks and those in the running text, in the order of the page. */
function commandsOf(guide: string): string[] {
  // Fenced blocks come first in the pattern, or their backticks would be read as inline code. Only
  // `sh` blocks are split into lines, and not after `&&`, so a chained command stays whole.
  // Dropping notes after # and folding whitespace makes repeated commands equal.
  return [...guide.matchAll(/```(\w*)\n(.*?)```|`([^`]+)`/gs)]
    .flatMap(
      ([, language, block, inline]) =>
        (language === 'sh' ? block?.split(/(?<!&&)\n/) : inline) ?? [],
    )
    .map((line) => line.replace(/ +#.*/, '').replace(/\s+/g, ' '))
    .filter((line) => /^(orvel|npm|npx|git|cp) /.test(line));
}

async function valueFor(placeholder: string): Promise<string | undefined> {
  if (placeholder === '<name>') return 'My List';
  if (placeholder === '<groupId>') return groupId;
  if (placeholder === '<variable>') return 'weather_token';
  if (placeholder === '<folder>') return folder;
  // Read at the moment of use, because the file exists only once an earlier command has created
  // the package.
  const { packageId, contractId } = JSON.parse(readFileSync(join(folder, 'src/ids.json'), 'utf8'));
  if (placeholder !== '<packageVersionId>')
    return { '<packageId>': packageId, '<contractId>': contractId }[placeholder];
  return (await getPackage(host, packageId)).versions[0]?.packageVersionId;
}

/**
 * One after another, since a command may need what those before it have made.
 */
async function follow(commands: string[]): Promise<void> {
  for (const command of commands.filter((line) => !FRAGMENTS.test(line))) {
    // `timeout` exits with 124 when it had to stop the command, and that counts as success here.
    // Any other failure still fails.
    let line = ENDLESS.includes(command) ? `timeout 3 ${command} || [ $? = 124 ]` : command;
    for (const placeholder of command.match(/<\w+>/g) ?? []) {
      const value = await valueFor(placeholder);
      assert.ok(value, `Nothing stands for ${placeholder} in: ${command}`);
      // Replaces one occurrence at a time. A placeholder that is used twice is also listed twice,
      // so both get their value.
      line = line.replace(placeholder, value);
    }
    // The folder is looked up on each run: commands go to the workspace until the package exists,
    // and to the package after that.
    const run = () =>
      shell(host, existsSync(folder) ? folder : workspace, line, registry.environment);
    await (line.startsWith('orvel ui ') ? eventually(run) : run()); // the window may be loading
  }
}

test('every command of the guides works', async () => {
  const removal = 'orvel packages uninstall <packageId>';
  const named = [guides.packages, guides.workspace, guides.declaration, guides.commandLine].flatMap(
    commandsOf,
  );
  // If the guides worded it differently, the filter below would hold nothing back, and the package
  // could be gone before the other commands have run.
  assert.ok(named.includes(removal));
  await follow([...new Set(named)].filter((command) => command !== removal));
  await follow([removal]);

  // The uninstall applies to the personal store alone; the copy in the group goes on running.
  assert.deepEqual(await orvel.json('packages', 'list'), []);
  const [shared] = await orvel.json<PackageSummary>('packages', 'list', '-c', groupId);
  assert.deepEqual([shared?.state?.status, shared?.requested?.versionTag], ['running', 'beta']);
});

test('every path that they name is there', () => {
  // A path with a placeholder is passed over, because the match may not contain `<`.
  const paths = Object.values(guides).flatMap(
    (guide) => guide.match(/(?<=`)(~\/orvel|src|node_modules)\/[^`<]*(?=`)/g) ?? [],
  );
  const missing = paths.filter(
    (path) =>
      !existsSync(path.startsWith('~') ? join(program.home, path.slice(1)) : join(folder, path)),
  );
  // The count guards against a pattern that finds nothing and so misses nothing.
  assert.deepEqual([paths.length > 10, missing], [true, []]);
});

test('the export has every row, also of a table that takes several answers, and the files', async () => {
  await program.call('setDbAccessEnabled', true);
  const file = await orvel.tool<{ fileId: string }>('save', {
    name: 'a/b.txt',
    bytes: btoa('hello'),
  });
  const script = /^mkdir orvel-export.*?(?=```)/ms.exec(guides.commandLine)?.[0] ?? '';
  // With 50 rows to an answer instead of 5000, the more than 50 tools checked below need at least
  // two answers.
  await shell(host, program.home, script.replace('LIMIT 5000', 'LIMIT 50'));
  const read = (name: string) => readFileSync(join(program.home, 'orvel-export', name), 'utf8');
  const tools = await orvel.json('db', 'query', 'SELECT toolId FROM Tools ORDER BY toolId');
  // Takes the leading id of each row. The heading `toolId` is shorter than 25 characters and drops
  // out.
  const exported = read('Tools.csv')
    .match(/^\w{25,}(?=,)/gm)
    ?.map((toolId) => ({ toolId }));
  assert.deepEqual([tools.length > 50, exported], [true, tools]);
  // The slash of `a/b.txt` has become a dash, since it would otherwise name a folder.
  assert.equal(read(`${file.fileId}-a-b.txt`), 'hello');
});
