/*
 * Picks the installed modules that cannot do without a compiled binary, and copies only what they
 * load at run time.
 */
import { cpSync, readdirSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { dependenciesOf, withDependencies } from './installed-modules';

const BUILD_FOLDERS = ['node_modules', 'deps', 'obj', 'obj.target', '.deps', 'test'];
const RUNTIME_FILE = /\.(node|c?js|mjs|json)$|^licen[cs]e/i;

/** Copies the libraries with native code, and what they load, into `<folder>/node_modules`. Others are bundled. */
export function copyNativeModules(folder: string): void {
  // A closure is kept whole as soon as one member holds a `.node` file, so a plain wrapper travels
  // with its binary.
  const modules = dependenciesOf('.')
    .map((module) => [...withDependencies(module)])
    .filter((closure) => closure.some(hasNativeCode))
    .flat();
  // Closures may overlap; the set copies a shared module once.
  for (const module of new Set(modules)) {
    cpSync(module, join(folder, module), {
      recursive: true,
      dereference: true,
      // Refusing a folder skips all that is in it.
      filter: (path) =>
        statSync(path).isDirectory()
          ? !BUILD_FOLDERS.includes(basename(path))
          : RUNTIME_FILE.test(basename(path)),
    });
  }
}

function hasNativeCode(module: string): boolean {
  return readdirSync(module, { recursive: true, encoding: 'utf8' }).some((name) =>
    name.endsWith('.node'),
  );
}
