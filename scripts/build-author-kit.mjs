// Makes the kit for package authors: our library and our build tool as two npm tarballs, inside a template
// that is shipped as one git bundle. So making a package asks no registry for a name of ours.
import { execFile } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { buildWorker } from './build-worker.mjs';
import { hostBundleOptions, makeRunFolder } from './bundle.mjs';

const run = promisify(execFile);
const { dependencies, devDependencies } = JSON.parse(readFileSync('package.json', 'utf8'));
/**
 * The kit's manifests take their version ranges from here, so they ask for what this repository
 * uses. A name in both lists gets its range from `devDependencies`.
 */
const versions = { ...dependencies, ...devDependencies };
/**
 * Takes the first quoted text that begins with a digit: `'1.2.3'` gives 1.2.3. Without a match the
 * destructuring throws as soon as this module is imported.
 */
const [, sdkVersion] = readFileSync('sdk/util/sdk-version.ts', 'utf8').match(/'(\d[^']*)'/);

const TYPED_ENTRIES = [
  'sdk/index.ts',
  'sdk/define/index.ts',
  'ui/index.ts',
  'orvel-package/testing/index.ts',
];

/** Writes `package-template.bundle` and the Git package's folder into the resources folder. */
export async function buildAuthorKit(resourcesFolder) {
  mkdirSync(resourcesFolder, { recursive: true });
  const stage = resolve(makeRunFolder());
  // The inner folder has to be called `package`, since `pack` archives it by that name and npm
  // tarballs keep their files under it.
  const [sdk, tool] = ['sdk', 'tool'].map((name) => join(stage, name, 'package'));
  // Both must be complete before the next steps, which pack these folders and run the staged tool.
  await Promise.all([stageSdk(sdk), stageTool(tool)]);
  const template = join(stage, 'template');
  cpSync('packages/template', template, { recursive: true });
  mkdirSync(join(template, 'vendor'));
  await Promise.all([
    pack(sdk, join(template, 'vendor/orvel-sdk.tgz')),
    pack(tool, join(template, 'vendor/orvel-package.tgz')),
    buildGitPackage(tool, join(stage, 'git'), join(resourcesFolder, 'packages/git')),
  ]);
  // Comes after the packing, as the commit takes in whatever lies in the template, tarballs
  // included. The path is made absolute because git runs inside the template folder.
  await bundleRepository(template, resolve(resourcesFolder, 'package-template.bundle'));
}

async function stageSdk(folder) {
  const entries = { '.': 'sdk/index', './define': 'sdk/define/index' };
  writeManifest(folder, '@orvel-app/orvel-sdk', ['zod', '@types/react'], {
    exports: {
      ...mapValues(entries, (path) => ({ types: `./types/${path}.d.ts`, default: `./${path}.js` })),
      './ui': { types: './types/ui/index.d.ts' }, // its code is the window's
    },
  });
  cpSync('docs/packages.md', join(folder, 'README.md'));
  // `outbase` keeps the source folders in the output, so `sdk/define/index.ts` becomes
  // `sdk/define/index.js`, the path that `exports` names. zod stays an import and is therefore
  // among the manifest's dependencies.
  await Promise.all([
    writeDeclarations(join(folder, 'types')),
    build({
      entryPoints: Object.values(entries).map((path) => `${path}.ts`),
      outdir: folder,
      outbase: '.',
      bundle: true,
      format: 'esm',
      target: 'es2022',
      external: ['zod'],
      logLevel: 'warning',
    }),
  ]);
}

async function stageTool(folder) {
  writeManifest(folder, '@orvel-app/orvel-package', ['esbuild', '@types/node'], {
    bin: { 'orvel-package': 'main.js' },
    exports: { './testing': { types: './testing.d.ts', default: './testing.js' } },
  });
  writeFileSync(
    join(folder, 'testing.d.ts'),
    `export * from '../orvel-sdk/types/orvel-package/testing/index.js';\n`,
  );
  // The banner replaces the shared one and repeats it after the `#!` line, which counts only as
  // the very first line of a script.
  await Promise.all([
    buildWorker(folder),
    build({
      ...hostBundleOptions,
      entryPoints: { main: 'orvel-package/main.ts', testing: 'orvel-package/testing/index.ts' },
      outdir: folder,
      external: ['esbuild'],
      banner: { js: `#!/usr/bin/env node\n${hostBundleOptions.banner.js}` },
    }),
  ]);
}

/**
 * Creates the folder too, so it has to run before anything else is written there. A need missing
 * from `versions` would vanish from the file, as JSON leaves out undefined values.
 */
function writeManifest(folder, name, needs, members) {
  const dependencies = Object.fromEntries(needs.map((need) => [need, versions[need]]));
  const manifest = {
    name,
    version: sdkVersion,
    private: true,
    type: 'module',
    ...members,
    dependencies,
  };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`);
}

async function writeDeclarations(outDir) {
  const compilerOptions = {
    noEmit: false,
    noCheck: true,
    declaration: true,
    emitDeclarationOnly: true,
    rootDir: resolve('.'),
    typeRoots: [resolve('node_modules/@types')],
    outDir,
  };
  // Two levels above `types`, thus beside the `package` folder and outside the tarball. `extends`
  // and the files are absolute because the project lies away from the checkout.
  const project = join(outDir, '../../tsconfig.json');
  const files = TYPED_ENTRIES.map((entry) => resolve(entry));
  writeFileSync(
    project,
    JSON.stringify({ extends: resolve('tsconfig.json'), compilerOptions, files }),
  );
  // The compiler prints its complaints to stdout, which the plain rejection message would not
  // show.
  await run(process.execPath, ['node_modules/typescript/bin/tsc', '-p', project]).catch(
    ({ stdout }) => {
      throw new Error(`Could not write the type declarations for package authors:\n${stdout}`);
    },
  );
}

/** Packs a folder by relative paths: on Windows some tars read "C:" as the name of a host. */
async function pack(folder, tarball) {
  // Runs in the parent folder, so that the archive is written and filled by bare names; only the
  // copy afterwards uses the full target path.
  const cwd = join(folder, '..');
  await run('tar', ['-czf', 'package.tgz', 'package'], { cwd });
  cpSync(join(cwd, 'package.tgz'), tarball);
}

/** Ready to be imported. It is built inside the checkout, where our library has its name. */
async function buildGitPackage(tool, cwd, folder) {
  cpSync('packages/git', cwd, { recursive: true });
  // Built with the tool staged just before, in a copy, so the sources in `packages/git` gain no
  // output.
  await run(process.execPath, [join(tool, 'main.js'), 'build'], { cwd });
  for (const name of ['package.json', 'README.md', 'dist']) {
    cpSync(join(cwd, name), join(folder, name), { recursive: true });
  }
}

async function bundleRepository(cwd, bundlePath) {
  // None of the builder's own settings, such as hooks or signing, belongs in it.
  const env = { PATH: process.env.PATH, GIT_CONFIG_NOSYSTEM: '1', HOME: cwd };
  // Resolves when git exits successfully and rejects otherwise, so a failed step stops those after
  // it.
  const git = (...args) => run('git', args, { cwd, env });
  await git('init', '--quiet', '--initial-branch=main');
  await git('-c', 'core.compression=0', 'add', '.');
  // With the settings shut out there is no identity to fall back on, so the commit brings its own.
  await git(
    '-c',
    'user.name=Orvel',
    '-c',
    'user.email=orvel@localhost',
    'commit',
    '-m',
    'The package template',
  );
  // Names `HEAD` besides the branch, so that a clone of the bundle knows what to check out.
  await git('bundle', 'create', bundlePath, 'HEAD', 'main');
}

function mapValues(record, convert) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, convert(value)]));
}
