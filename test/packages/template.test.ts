/*
 * Builds the author kit, clones the package template out of it and treats the clone as a new
 * author would: install, test, type check. A local registry records the names npm asks for, and
 * two planted mistakes show that the type check really looks.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { buildAuthorKit } from '../../scripts/build-author-kit.mjs';
import { newid } from '../../sdk/util/ids';
import { startNpmRegistry } from '../support/npm-registry';
import { homeEnvironment, scratchFolder } from '../support/scratch';

test("the template installs without a name of ours in any registry, and passes its tests and an editor's checks", async (t) => {
  const [resources, folder, registry] = [
    scratchFolder(),
    scratchFolder(),
    await startNpmRegistry(),
  ];
  t.after(registry.close);
  const env = {
    PATH: process.env.PATH,
    ...homeEnvironment(scratchFolder()),
    ...registry.environment,
  };
  // Never rejects: a failing program gives its output after 'Failed: ', so an assertion that does
  // not match shows what went wrong.
  const run = (program: string, ...args: string[]) =>
    promisify(execFile)(program, args, { cwd: folder, env }).then(
      ({ stdout }) => stdout,
      ({ stdout, stderr }) => `Failed: ${stdout}${stderr}`,
    );
  const typeErrors = () => run(process.execPath, resolve('node_modules/typescript/bin/tsc'));
  const edit = (file: string, text: RegExp, by: () => string) =>
    writeFileSync(join(folder, file), readFileSync(join(folder, file), 'utf8').replace(text, by));

  await buildAuthorKit(resources);
  await run('git', 'clone', join(resources, 'package-template.bundle'), '.');
  // The function runs once for every match, so each placeholder gets an id of its own.
  edit('src/ids.json', /<[a-z-]+>/g, newid);
  assert.doesNotMatch(await run('npm', 'install'), /^Failed/);
  assert.deepEqual(
    [...registry.requestedNames].filter((name) => name.includes('orvel')),
    [],
  );
  assert.match(await run('npm', 'test'), /^(?!Failed).*ℹ pass 2\n/s);

  assert.equal(await typeErrors(), '');
  // Plants a number where the tool takes a text, and a text where a boolean belongs. The first
  // error is reported across two files, so the tool's types have to reach the screen.
  edit('src/screens/list-screen.tsx', /add\.run\(\{ title \}\)/, () => 'add.run({ title: 5 })');
  edit('src/tools/add-item.ts', /isDone: false/, () => 'isDone: title');
  assert.match(
    await typeErrors(),
    /list-screen.tsx.*'number' is not assignable.*add-item.ts.*'string' is not assignable/s,
  );
});
