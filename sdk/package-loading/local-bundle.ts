import { processSlot } from '../util/process-slot';

/** Gives one of the platform's modules by name, as `require` does. */
export type ModuleLoadingHook = (name: string) => unknown;

interface PlatformModules {
  'node:fs/promises': { readFile(path: string, encoding: 'utf8'): Promise<string> };
  'node:os': { homedir(): string };
}

const hookSlot = processSlot<ModuleLoadingHook>('@orvel-app/orvel-sdk/default-require');

/** The library's only way to the file system. The host sets it; the window has none. */
export const setDefaultRequire = hookSlot.set;

/** The development bundle in a package's source folder; nothing when it cannot be read. */
export async function readLocalBundle(folder: string): Promise<string | undefined> {
  const hook = hookSlot.get();
  if (!hook) return undefined;
  const load = <Name extends keyof PlatformModules>(name: Name) =>
    hook(name) as PlatformModules[Name];
  try {
    const root = folder.replace(/^~(?=$|[\\/])/, () => load('node:os').homedir());
    return await load('node:fs/promises').readFile(`${root}/dist/package.bundle.js`, 'utf8');
  } catch {
    return undefined;
  }
}
