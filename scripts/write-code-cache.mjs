// Compiles a script without running it. A process of its own, since it switches a flag of V8.
import { readFileSync, writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { Script } from 'node:vm';

const [path] = process.argv.slice(2);
setFlagsFromString('--no-lazy'); // or only the outermost function would be compiled
const script = new Script(readFileSync(path, 'utf8'), { filename: resolve(path) });
setFlagsFromString('--lazy'); // a cache is accepted only under the flags that it was written with
writeFileSync(`${path}.cache`, script.createCachedData());
