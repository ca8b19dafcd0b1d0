import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { z } from 'zod';

/** Needed only to compile or to download a module. */
const BUILD_TOOLS = ['prebuild-install', 'node-gyp', 'node-addon-api'];

const manifestSchema = z.object({
  name: z.string(),
  version: z.string(),
  /** Older packages have an object or a list here. */
  license: z.unknown(),
  licenses: z.unknown(),
  dependencies: z.record(z.string()).default({}),
  optionalDependencies: z.record(z.string()).default({}),
});

export function readManifest(module: string) {
  return manifestSchema.parse(JSON.parse(readFileSync(join(module, 'package.json'), 'utf8')));
}

/** A module's folder with those of all that it loads when it runs. */
export function withDependencies(module: string): Set<string> {
  const modules = new Set([module]);
  for (const found of modules)
    for (const dependency of dependenciesOf(found)) modules.add(dependency);
  return modules;
}

/** The folders of a module's own dependencies, as Node finds them. Those of other platforms are not installed. */
export function dependenciesOf(module: string): string[] {
  const { dependencies, optionalDependencies } = readManifest(module);
  return Object.keys({ ...dependencies, ...optionalDependencies })
    .filter((name) => !BUILD_TOOLS.includes(name))
    .flatMap((name) => findModule(name, module) ?? []);
}

function findModule(name: string, from: string): string | undefined {
  const folder = join(from, 'node_modules', name);
  if (existsSync(folder)) return folder;
  return from === '.' ? undefined : findModule(name, dirname(from));
}
