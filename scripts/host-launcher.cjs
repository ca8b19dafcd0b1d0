// Starts the host that lies beside this file. Another version of Node ignores the code cache.
// It is no ES module: Node would load its whole loader of those first, and nothing else uses it.
const { existsSync, readFileSync } = require('node:fs');
const { join } = require('node:path');
const { pathToFileURL } = require('node:url');
const { Script } = require('node:vm');

// What a release was built with holds over the environment, from before any module reads it.
const release = join(__dirname, '..', 'release.json');
if (existsSync(release))
  Object.assign(process.env, JSON.parse(readFileSync(release, 'utf8')).settings);

const filename = join(__dirname, 'host.cjs');
const cachedData = readFileSync(`${filename}.cache`);
// The build leaves nothing but ASCII in it, which reads much faster so.
const runHost = new Script(readFileSync(filename, 'latin1'), { filename, cachedData });
runHost.runInThisContext()(require, {}, pathToFileURL(__filename).href);
