/*
 * Tests the build tool on real package folders. The tests write sources, run the same functions as
 * the commands, and then either run what was built or check the fault. Small helpers write the
 * declarations, so that each test spells out just the members it is about. The last test goes the
 * other way: it writes declarations from the system contracts and checks that they build to those
 * contracts again.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { workerScriptPath } from '../test/support/worker-script';
import '../sdk/contracts/system';
import { contractShapeChanges } from '../sdk/contracts/registry/shape-changes';
import { listSystemContracts } from '../sdk/contracts/system-contracts';
import { contractRef } from '../sdk/define/contract-ref';
import { SystemGroupMembers } from '../sdk/define/system-contracts';
import { isolatedContractToDefinition } from '../sdk/package-runtime/artifact/definition';
import { contractManifest } from '../sdk/package-runtime/builder/contract-manifest';
import { newid } from '../sdk/util/ids';
import { eventually } from '../test/support/eventually';
import { packageFolder, writeFiles } from '../test/support/package-folder';
import { scratchFolder } from '../test/support/scratch';
import { buildPackage } from './build/build-package';
import { bundle } from './build/bundle';
import { addContract } from './contracts/add-contract';
import { freezePackageContracts } from './contracts/frozen-file';
import { startPackage } from './testing/start-package';

/**
 * Shared by the declarations below, so a package that is rewritten in its folder stays the same
 * package with the same contract.
 */
const [packageId, contractId] = [newid(), newid()];
const IMPORTS = `import * as sdk from '@orvel-app/orvel-sdk/define'; const { z } = sdk;`;

/**
 * `members` goes into the provided contract, `before` ahead of the definition at the module's top
 * level, and `more` after `provides` inside the callback. The imports stay on the first line,
 * which the expected places in error messages rely on.
 */
function declaration(members: string, before = '', more = ''): string {
  return `${IMPORTS} ${before}
    export default sdk.definePackage({ packageId: '${packageId}', version: '1.0.0' }, (pkg) => {
      pkg.provides({ contractId: '${contractId}', version: 1, name: 'Trial', ${members} }); ${more}
    });`;
}

/**
 * `handler`, `input` and `output` are source text and not values. The default output is `z.any()`,
 * which also accepts a missing `value`, so a handler may return `{}`.
 */
function tool(name: string, handler: string, input = '{}', output = '{ value: z.any() }'): string {
  return `sdk.defineTool({ name: '${name}', usageDescription: '', accessLevel: 40, handler: ${handler},
    inputSchema: z.object(${input}), outputSchema: z.object(${output}) })`;
}

test('a built package runs in the sandbox with all that its declaration offers', async (t) => {
  // Source text with what the sandbox refuses, in three settings: plain strings, the raw text of a
  // tagged template, and a pattern. The escapes written by the build must leave the meaning of
  // each unchanged.
  const refusedTexts = `['import(x)', 'eval (x)', '<!-- -->', String.raw${'`import(\\n`'}, /^[<!--]eval(x)-->/.test('<evalx-->')]`;
  // The field named `constructor` is optional and never given. As objects inherit a member of that
  // name, it shows that an inherited one is not taken for input.
  const folder = packageFolder({
    'src/package.ts': declaration(
      `tables: [Notes], events: [added], observables: [count, title], tools: [
        ${tool('add', 'add', "{ text: z.string().min(2), tag: z.string().default('none'), constructor: z.string().optional() }", '{ tag: z.string() }')},
        ${tool('texts', `() => { let i = 2; while (i-->0); return { value: [i, ...${refusedTexts}] } }`)},
        ${tool('members', 'async (_, ctx) => ({ value: await sdk.SystemGroupMembers(ctx).tools.getMembers({}) })')},
        ${tool('title', '() => ({ value: titleVar() })')},
        ${tool('wrong', '() => ({ value: 1 })', '{}', '{ value: z.string() }')}]`,
      `const Notes = sdk.defineTable({ name: 'Notes', primaryKeyName: 'noteId',
         schema: z.object({ noteId: sdk.zodPeerId, text: z.string(), at: z.date().default(() => new Date(7)), constructor: z.string().optional() }) });
       const added = sdk.defineEvent({ name: 'added', description: '', payloadSchema: z.object({ text: z.string() }) });
       const [counter, titleVar] = [sdk.observable(0), sdk.groupVar('title', { defaultValue: 'A' })];
       const count = sdk.defineObservable({ name: 'count', description: '', schema: z.number(), writable: true, source: counter });
       const title = sdk.defineObservable({ name: 'title', description: '', schema: z.string(), writable: true, source: titleVar });
       async function add({ text, tag }, ctx) {
         await Notes(ctx).save({ noteId: sdk.newid(), text });
         await added.emit({ text });
         return { tag, undeclared: true };
       }`,
      'pkg.consumes(sdk.SystemGroupMembers); pkg.onStart((ctx) => Notes(ctx).watch(() => counter(counter() + 1)));',
    ),
  });
  await buildPackage(folder);
  // The package consumes a system contract, whose one tool is answered here with an empty list of
  // members.
  const running = await startPackage({
    folder,
    consumed: { [SystemGroupMembers.contractId]: { getMembers: () => ({ members: [] }) } },
    workerScriptPath: await workerScriptPath(),
  });
  t.after(() => running.stop());
  const trial = contractRef(contractId, 1);
  const { tools, tables, observables } = running.contract(trial);
  const heard: unknown[] = [];
  // Subscribed before `add` is called, so that its event cannot be missed.
  await running.subscribe(trial, 'added', (payload) => heard.push(payload));

  // Set before a note is saved, so that the start hook's count goes on from 10.
  assert.equal(await observables.count!.set(10), 10);
  // A null tag counts as not given and gets the default, and the `undeclared` member of the
  // handler's result is dropped.
  assert.deepEqual(await tools.add!({ text: 'milk', tag: null }), { tag: 'none' });
  // The handler saves no `at`, so the date comes from the table's default, and it arrives as a
  // Date and not as text.
  assert.deepEqual(
    (await tables.Notes!.list()).map(({ text, at }) => [text, at]),
    [['milk', new Date(7)]],
  );
  await observables.title!.set('B');
  // The event and the watch callback may arrive after the call has returned, hence the retries.
  // The count is 10 as set, plus 1 for the one saved note; `B` was set through the observable and
  // is read through the tool.
  await eventually(async () =>
    assert.deepEqual(
      [heard, await observables.count!.get(), await tools.title!()],
      [[{ text: 'milk' }], 11, { value: 'B' }],
    ),
  );
  // The loop `while (i-->0)` starts at 2 and lowers `i` once more on the test that fails, so it
  // ends at -1. The final `true` is the pattern's match.
  assert.deepEqual(await tools.texts!(), {
    value: [-1, 'import(x)', 'eval (x)', '<!-- -->', 'import(\\n', true],
  });
  assert.deepEqual(await tools.members!(), { value: { members: [] } });
  // One character is less than the `min(2)` of the input schema, so the call is refused by
  // validation.
  await assert.rejects(
    tools.add!({ text: 'x' }),
    /Tool argument validation failed for add: text: String must/,
  );
  // The handler returns the number 1 where its output schema declares a string; results are
  // validated as well as arguments.
  await assert.rejects(tools.wrong!(), /Invalid result of tool wrong: value: Expected string/);
});

test('a mistake is told by file and reason, and leaves the last build', async () => {
  const good = {
    'src/package.ts': declaration(`tools: [${tool('run', '() => ({})')}]`),
    'src/uis.ts': 'export const uis = [];',
  };
  // This first build succeeds and is the one that must survive all the failures below.
  const folder = packageFolder(good);
  await buildPackage(folder);
  const built = () => readFileSync(join(folder, 'dist/package.bundle.js'), 'utf8');
  const lastBuild = built();
  const cases: [Record<string, string>, RegExp][] = [
    [{ 'src/package.ts': 'export default 1 +;' }, /^src\/package.ts:1:19: Unexpected ";"$/],
    [{ 'src/package.ts': 'export default {};' }, /^src\/package.ts: its default export must be/],
    [
      {
        'src/package.ts': `import './add';`,
        'src/add.ts': `${IMPORTS}\n\nsdk.defineTool({ name: 'add' });`,
      },
      /^src\/add.ts:3: Tool add needs a usageDescription$/,
    ],
    [
      { 'src/package.ts': declaration('') },
      /^src\/package.ts: provides\[0\] must declare at least one contract member$/,
    ],
    [
      { 'src/package.ts': `import 'node:fs'; ${good['src/package.ts']}` },
      /^src\/package.ts:1:8: Could not resolve "node:fs"$/,
    ],
    [
      { 'src/package.ts': declaration(`tools: [${tool('run', '({ name }) => import(name)')}]`) },
      /^src\/package.ts:\d+:\d+: This "import" expression/,
    ],
    [
      { 'src/uis.ts': 'export const screens = [];' },
      /No matching export in "src\/uis.ts" for import "uis"$/,
    ],
  ];
  for (const [files, message] of cases) {
    // The good files are written again each time, so that a mistake from one case does not show up
    // in the next.
    writeFiles(folder, { ...good, ...files });
    await assert.rejects(buildPackage(folder), { message });
  }
  assert.equal(built(), lastBuild);
  await assert.rejects(buildPackage(scratchFolder()), /not a package folder/);
});

test("a screen bundle takes the window's libraries, and hands over what it exports", async () => {
  // The screen uses zod, the SDK's hooks and JSX, which all have to come from the window.
  // `GREETING` exists only through the author's own bundler options, which shows that these are
  // applied.
  const folder = packageFolder({
    'src/package.ts': declaration(`tools: [${tool('run', '() => ({})')}]`),
    'src/uis.tsx': `import { z } from 'zod'; import { useRows } from '@orvel-app/orvel-sdk/ui';
      export const uis = [z, useRows, <b key="k">{GREETING}</b>];`,
    'uis.build.mjs': `export default { define: { GREETING: '"hello"' } };`,
  });
  await buildPackage(folder);
  // `Array.of` as `createElement` returns its arguments as a list, which makes the element easy to
  // compare.
  const window = {
    zod: { z: 'zod' },
    OrvelUI: { useRows: 'hook' },
    React: { createElement: Array.of },
  };
  let exported: unknown;
  // Runs the bundle as the body of a function, with `window` and the callback as its parameters,
  // so nothing global is needed.
  new Function('window', 'exportUIs', readFileSync(join(folder, 'dist/uis.bundle.js'), 'utf8'))(
    window,
    (given: unknown) => {
      exported = given;
    },
  );
  // JSX passes the key apart from the props, and the window's `jsx` puts it back among them, where
  // `createElement` expects it.
  assert.deepEqual(exported, { uis: ['zod', 'hook', ['b', { children: 'hello', key: 'k' }]] });
});

test('a build tells that the CSS which a screen imports is left out', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const folder = packageFolder({
    'src/package.ts': declaration(`tools: [${tool('count', '() => ({ value: 1 })')}]`),
    'src/uis.ts': `import './red.css'; export const uis = [];`,
    'src/red.css': 'p { color: red }',
  });
  await buildPackage(folder);
  // The build succeeds all the same; the CSS costs a warning, not a fault.
  assert.match(String(warn.mock.calls[0]?.arguments), /^Left out: the CSS/);
  // With the `text` loader the CSS becomes a string inside the script. No CSS output remains, so
  // the second build adds no warning and the count stays at 1.
  writeFiles(folder, { 'uis.build.mjs': `export default { loader: { '.css': 'text' } };` });
  await buildPackage(folder);
  assert.equal(warn.mock.callCount(), 1);
});

test('a frozen contract version can no longer change its shape', async () => {
  const withInput = (input: string) => ({
    'src/package.ts': declaration(`tools: [${tool('run', '() => ({})', input)}]`),
  });
  const folder = packageFolder(withInput('{}'));
  // The first freeze records the contract under the package version that froze it.
  assert.deepEqual(
    (await freezePackageContracts(folder)).map(({ frozenBy }) => frozenBy),
    ['1.0.0'],
  );
  // A second freeze with the same shape has nothing to add.
  assert.deepEqual(await freezePackageContracts(folder), []);
  writeFiles(folder, withInput('{ more: z.string() }'));
  // Both commands have to refuse the new input field: a build must not ship the changed shape, and
  // a freeze must not record it over the old one.
  for (const command of [buildPackage, freezePackageContracts]) {
    await assert.rejects(
      command(folder),
      /frozen-contracts.json: Trial .* Declare a new version instead/,
    );
  }
});

test('the declaration written for a contract builds to that contract, for every system contract', async () => {
  const definitions = listSystemContracts().map((record) => record.getDefinition());
  // Guards the loop below, which would pass without checking anything if the list were empty. The
  // number has to follow when a system contract is added or removed.
  assert.equal(definitions.length, 23);
  // As in a manifest, where a flag that is not set is left out.
  const plain = (value: unknown) =>
    JSON.parse(JSON.stringify(value, (_, member) => (member === false ? undefined : member)));
  for (const definition of definitions) {
    // The saved answer holds just the definition, without the lists of tools and tables that could
    // add access levels and the like.
    const folder = packageFolder({ 'saved.json': JSON.stringify({ definition }) });
    const entryPoints = [addContract(folder, join(folder, 'saved.json'))];
    const { text } = await bundle(folder, { entryPoints, format: 'iife', globalName: 'added' });
    // Evaluates the bundled module and takes its single export, whose name is derived from the
    // contract's and so differs each time.
    const [declared] = Object.values<never>(new Function(`${text}; return added`)());
    const { contract, tables } = contractManifest(declared!);
    // The written declaration has no place for this flag, so it is taken out of what is expected.
    const { requiresUserContext: _, ...expected } = definition;
    const rebuilt = isolatedContractToDefinition(contract, tables);
    // An empty list means that no change of shape was found; the contract's name is shown when the
    // check fails.
    assert.deepEqual(contractShapeChanges(plain(expected), plain(rebuilt)), [], definition.name);
  }
});
