// Starts the host that lies beside this file. Another version of Node ignores the code cache.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { Script } from 'node:vm';

const filename = fileURLToPath(new URL('host.cjs', import.meta.url));
const cachedData = readFileSync(`${filename}.cache`);
const runHost = new Script(readFileSync(filename, 'utf8'), { filename, cachedData });
runHost.runInThisContext()(createRequire(filename), {}, import.meta.url);
