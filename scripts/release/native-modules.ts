import { cpSync, existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** Needed only to compile or to download a module. */
const BUILD_TOOLS = ['prebuild-install', 'node-gyp', 'node-addon-api'];
const BUILD_FOLDERS = ['node_modules', 'deps', 'obj', 'obj.target', '.deps', 'test'];
const RUNTIME_FILE = /\.(node|c?js|mjs|json)$|^licen[cs]e/i;

/**
 * Every library is inside our bundles, but for those with native code. Copies these, with what they
 * load when they run, into `<folder>/node_modules`.
 */
export function copyNativeModules(folder: string): void {
  const modules = dependenciesOf('.')
    .map((module) => [...withDependencies(module)])
    .filter((closure) => closure.some(hasNativeCode))
    .flat();
  for (const module of new Set(modules)) {
    cpSync(module, join(folder, module), {
      recursive: true,
      dereference: true,
      filter: (path) =>
        statSync(path).isDirectory()
          ? !BUILD_FOLDERS.includes(basename(path))
          : RUNTIME_FILE.test(basename(path)),
    });
  }
}

function withDependencies(module: string): Set<string> {
  const modules = new Set([module]);
  for (const found of modules)
    for (const dependency of dependenciesOf(found)) modules.add(dependency);
  return modules;
}

/** Their folders, as Node finds them. Those of other platforms are not installed. */
function dependenciesOf(module: string): string[] {
  const { dependencies, optionalDependencies } = JSON.parse(
    readFileSync(join(module, 'package.json'), 'utf8'),
  );
  return Object.keys({ ...dependencies, ...optionalDependencies })
    .filter((name) => !BUILD_TOOLS.includes(name))
    .flatMap((name) => findModule(name, module) ?? []);
}

function findModule(name: string, from: string): string | undefined {
  const folder = join(from, 'node_modules', name);
  if (existsSync(folder)) return folder;
  return from === '.' ? undefined : findModule(name, dirname(from));
}

function hasNativeCode(module: string): boolean {
  return readdirSync(module, { recursive: true, encoding: 'utf8' }).some((name) =>
    name.endsWith('.node'),
  );
}
