// From a saved source file to the new build's first answer, against the least that this could
// take: `npm run` of a bare esbuild script, and a Node for each of the two commands.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PackageResult } from '../sdk/contracts/system/packages-shape';
import { editFile, shell, startAuthorHost } from '../test/support/author-host';
import { startNpmRegistry } from '../test/support/npm-registry';
import { race, report } from './measure';

const registry = await startNpmRegistry();
/**
 * The host gets the registry's environment, so the registry has to be up first.
 */
const host = await startAuthorHost({ env: registry.environment });
const [created] = await host.orvel.json<PackageResult>('packages', 'create', 'My List');
const { packageId = '', localPath: folder = '' } = created?.package ?? {};

const bareBuild = { entryPoints: ['src/package.ts'], bundle: true, outfile: 'bare.js' };
writeFileSync(
  join(folder, 'bare.mjs'),
  `import { build } from 'esbuild';\nawait build(${JSON.stringify(bareBuild)});`,
);
editFile(join(folder, 'package.json'), '"scripts": {', '"scripts": { "bare": "node bare.mjs",');

const toolPath = join(folder, 'src/tools/add-item.ts');
/**
 * Read once, so that each round edits the original text. After the first edit the words to be
 * replaced would no longer be in the file.
 */
const toolSource = readFileSync(toolPath, 'utf8');
const run = (line: string) => shell(host, folder, line, registry.environment);
let round = 0;

async function changeAndAsk(): Promise<void> {
  const title = `build ${++round}`;
  // Builds in a title that is new each round and takes the place of the "milk" that is sent. Only
  // the new build can answer "build 3" in round 3.
  writeFileSync(toolPath, toolSource.replace('title, isDone', `title: '${title}', isDone`));
  const answer = await run(
    `npm run build; orvel packages reload ${packageId}; orvel tools run add-item '{"title":"milk"}'`,
  );
  // The commands are joined by semicolons, so a failed build does not stop the next ones. An
  // answer from an older build is caught here.
  assert.ok(answer.includes(title));
}

const timing = await race(changeAndAsk, () => run('npm run bare; node -e 0; node -e 0'));
report({ name: "a saved file to the new build's first answer", ...timing, aim: 2 });
await host.program.stop();
registry.close();
