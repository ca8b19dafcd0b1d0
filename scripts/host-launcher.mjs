// Starts the host that lies beside this file. Another version of Node ignores the code cache.
import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { Script } from 'node:vm';

// What a release was built with holds over the environment, from before any module reads it.
const release = new URL('../release.json', import.meta.url);
if (existsSync(release))
  Object.assign(process.env, JSON.parse(readFileSync(release, 'utf8')).settings);

const filename = fileURLToPath(new URL('host.cjs', import.meta.url));
const cachedData = readFileSync(`${filename}.cache`);
const runHost = new Script(readFileSync(filename, 'utf8'), { filename, cachedData });
runHost.runInThisContext()(createRequire(filename), {}, import.meta.url);
