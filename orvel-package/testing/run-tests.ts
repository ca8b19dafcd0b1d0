/*
 * Bundles each test file of a package into a script of its own, then runs all the scripts in one
 * Node test process. Bundling has to finish first, since that process is given the scripts' paths.
 * Its exit status decides the answer.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { bundle } from '../build/bundle';
import { PackageFault } from '../build/package-fault';

/** Where Node finds the package's dependencies, and where nobody commits anything. */
const BUNDLE_FOLDER = 'node_modules/.cache/orvel-package';

/** Runs each `test/**\/*.test.ts` with Node's own test runner. Answers whether all passed. */
export async function runTests(folder: string): Promise<boolean> {
  const testFolder = join(folder, 'test');
  // A missing folder counts as an empty one, so both end in the same fault below.
  const names = existsSync(testFolder)
    ? readdirSync(testFolder, { recursive: true, encoding: 'utf8' })
    : [];
  const files = names.filter((name) => /\.test\.tsx?$/.test(name));
  if (files.length === 0) throw new PackageFault('test', 'there is no *.test.ts file to run');
  const scripts = await Promise.all(files.map((file) => bundleTest(folder, file)));
  const flags = ['--enable-source-maps', '--test', '--test-reporter=spec'];
  const { status } = spawnSync(process.execPath, [...flags, ...scripts], {
    cwd: folder,
    stdio: 'inherit',
  });
  // The status is null when a signal ended the process or it never started, which counts as
  // failure.
  return status === 0;
}

async function bundleTest(folder: string, file: string): Promise<string> {
  const { text } = await bundle(folder, {
    entryPoints: [join(folder, 'test', file)],
    platform: 'node',
    format: 'esm',
    packages: 'external',
    sourcemap: 'inline',
    sourceRoot: `${folder}/`,
  });
  // Subfolders are kept: `a/b.test.ts` becomes `a/b.test.mjs`, which Node loads as an ES module
  // whatever the package.json says.
  const script = join(folder, BUNDLE_FOLDER, file.replace(/\.tsx?$/, '.mjs'));
  mkdirSync(dirname(script), { recursive: true });
  writeFileSync(script, text);
  return script;
}
