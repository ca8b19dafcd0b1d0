// Refuses imports against the layers, and modules that import each other in a circle.
// esbuild has dropped type imports by the time it lists a file's imports, so those are free.
import { isBuiltin } from 'node:module';
import { build } from 'esbuild';
import { nodeBundleOptions } from './bundle.mjs';
import { sourceFiles } from './sources.mjs';

/**
 * Shared by both `server/` rows below. `server/main.ts` stands before `server/` there because the
 * first match wins, and so it can reach `data/system/tools/` too.
 */
const HOST = ['sdk/', 'shared/', 'orvel-isolate/', 'orvel-device/'];

/** The folders that a path may import from, beside its own. The first matching prefix counts. */
const IMPORTS_BY_PREFIX = {
  'sdk/': [],
  'shared/': ['sdk/'],
  'worker/': ['sdk/'],
  'orvel-isolate/': ['sdk/', 'worker/'],
  'orvel-device/': ['sdk/'],
  'orvel-webrtc/': ['sdk/', 'shared/'],
  'orvel-services/': ['sdk/', 'shared/', 'orvel-device/native/'],
  'orvel-cli/': ['sdk/', 'shared/', 'packages/git/src/protocol.ts'],
  'orvel-package/': ['sdk/', 'shared/', 'orvel-isolate/'],
  'server/main.ts': [...HOST, 'server/', 'data/system/tools/'],
  'server/': HOST,
  'data/system/tools/': ['sdk/', 'server/'],
  'ui/': ['sdk/', 'shared/', 'public/'],
  'packages/': ['sdk/define/', 'sdk/index.ts', 'ui/index.ts'],
};

/** Inside `sdk/`, from the ground up: a file imports from its own floor and those below. */
const SDK_FLOORS = [
  ['util/'],
  ['crypto/'],
  ['events/'],
  ['system/'],
  ['mentions/'],
  ['orm/'],
  ['identity/', 'invites/'],
  ['context/current.ts'],
  ['logging/', 'data/'],
  ['key-resolution/'],
  ['write-checks/', 'group-approval/'],
  ['define/'],
  ['contracts/'],
  ['context/'],
  ['device-links/', 'pairing/'],
  ['services/'],
  ['package-runtime/', 'package-loading/'],
  ['index.ts'],
];

const DEVICE_FLOORS = [
  ['native/', 'store/', 'net/'],
  ['sync/'],
  ['files/', 'http/', 'sidecar/', 'cloud-client/'],
  ['mesh/'],
  ['identity/', 'notifications/', 'mentions/', 'folders/'],
  ['pairing/', 'invites/', 'packages/', 'scheduler/', 'diagnostics/'],
  ['runtime/'],
  ['contracts/'],
  ['boot.ts'],
];

const SERVER_FLOORS = [
  ['base/'],
  ['database/'],
  ['desktop/', 'credentials/', 'connections/'],
  ['cli-installer/', 'workspace/', 'packages/', 'migration/', 'lifecycle/'],
  ['app-updates/', 'menu/'],
  ['window/'],
  ['data-explorer/', 'notifications/'],
  ['loopback/', 'troubleshooter/', 'runtime-boot/'],
  ['device-pairing/'],
  ['main.ts'],
];

const UI_FLOORS = [
  ['base/', 'styles/'],
  ['clients/'],
  ['navigation/'],
  ['shell-state/'],
  ['components/'],
  ['mentions/'],
  ['editor/'],
  ['screens/'],
  ['shell/'],
  ['console-capture.ts', 'window-properties.ts', 'index.ts', 'main.tsx'],
];

/**
 * Imports inside one of these folders are judged by its floors, so a new subfolder must be given a
 * floor before anything can import from it.
 */
const FLOORS_BY_FOLDER = {
  'sdk/': SDK_FLOORS,
  'orvel-device/': DEVICE_FLOORS,
  'server/': SERVER_FLOORS,
  'ui/': UI_FLOORS,
};

/** Change tracking and synchronisation know no sockets, and connections know neither of them. */
const BARRED_BY_PREFIX = {
  'orvel-device/store/': ['orvel-device/net/'],
  'orvel-device/sync/': ['orvel-device/net/'],
  'orvel-device/net/': ['orvel-device/store/'],
};

/** The package author's entry stays tiny: it brings none of the tables along. */
const DEFINE_IMPORTS = [
  'sdk/define/',
  'sdk/util/',
  'sdk/system/',
  'sdk/events/observable.ts',
  'sdk/orm/types.ts',
  'sdk/orm/query/filter-operands.ts',
  'sdk/orm/schema/id-schema.ts',
];

/** The window loads these, and it has none of Node's modules. */
const PAGE_FOLDERS = ['sdk/', 'shared/', 'ui/'];

/**
 * Keyed by path from the repository's root. Both checks read it, so it is filled first, and a
 * module that imports this one waits until the checks are done.
 */
const importsByFile = await readImports();
/**
 * Both lists are gathered whole, so one run prints every fault before it exits.
 */
const faults = [...layerFaults(), ...circleFaults()];
for (const fault of faults) console.error(fault);
if (faults.length > 0) process.exit(1);

async function readImports() {
  // The lookbehind passes over `.test.ts` and `.d.ts` files; tests, benches and scripts stand
  // outside the layers.
  const files = sourceFiles(/(?<!\.test|\.d)\.tsx?$/).filter(
    (file) => !/^(test|bench|scripts)\//.test(file),
  );
  // An entry that exists only in memory imports every file, so a single bundling lists the imports
  // of them all and writes nothing.
  const { metafile } = await build({
    ...nodeBundleOptions,
    stdin: { contents: files.map((file) => `import './${file}';`).join('\n'), resolveDir: '.' },
    sourcemap: false,
    write: false,
    metafile: true,
  });
  return new Map(files.map((file) => [file, metafile.inputs[file]?.imports ?? []]));
}

function* layerFaults() {
  for (const [file, imports] of importsByFile) {
    for (const { path, external } of imports) {
      const isAllowed = external ? mayImportPackage(file, path) : mayImport(file, path);
      if (!isAllowed) yield `${file} may not import ${path}`;
    }
  }
}

/**
 * `node:fs` is refused to a file in `ui/` and allowed to one in `server/`, while a library such as
 * `zod` passes anywhere.
 */
function mayImportPackage(file, name) {
  return !isBuiltin(name) || !isUnder(file, PAGE_FOLDERS);
}

function mayImport(file, imported) {
  // Answered before the floors, which would let more through: `sdk/identity/` lies below
  // `sdk/define/`, yet is refused here.
  if (file.startsWith('sdk/define/')) return isUnder(imported, DEFINE_IMPORTS);
  // Must come before the floors as well: `store/` and `net/` share one, and files on the same
  // floor may import each other.
  for (const [prefix, barred] of Object.entries(BARRED_BY_PREFIX)) {
    if (file.startsWith(prefix) && isUnder(imported, barred)) return false;
  }
  const folder = Object.keys(FLOORS_BY_FOLDER).find((known) => file.startsWith(known));
  if (folder && imported.startsWith(folder)) {
    // Floors count from 0, so `ui/screens/` (7) may import `ui/clients/` (1), but not the reverse.
    // An unlisted target gives -1, which would pass as the lowest floor without the first test.
    return floorOf(imported, folder) >= 0 && floorOf(imported, folder) <= floorOf(file, folder);
  }
  // For imports that cross folders, and those within a folder without floors. A file under no
  // known prefix may import no other source file.
  const prefix = Object.keys(IMPORTS_BY_PREFIX).find((known) => file.startsWith(known));
  return prefix !== undefined && isUnder(imported, [prefix, ...IMPORTS_BY_PREFIX[prefix]]);
}

/**
 * Answers the first floor that matches, or -1. Hence `sdk/context/current.ts` is on floor 7,
 * though the rest of `sdk/context/` is on 13.
 */
function floorOf(file, folder) {
  return FLOORS_BY_FOLDER[folder].findIndex((floor) => isUnder(file.slice(folder.length), floor));
}

/**
 * Compares plain text, so a folder's prefix needs its closing slash: `ui` alone would also match
 * `ui-other/`.
 */
function isUnder(file, prefixes) {
  return prefixes.some((prefix) => file.startsWith(prefix));
}

/**
 * Walks the imports depth first, with `trail` holding the way from the start to the present file.
 * If a imports b, b imports c and c imports b, it reports `b → c → b` and leaves a out.
 */
function* circleFaults() {
  const finished = new Set();
  function* visit(file, trail) {
    if (finished.has(file)) return;
    if (trail.includes(file)) {
      yield `Import circle: ${[...trail.slice(trail.indexOf(file)), file].join(' → ')}`;
      return;
    }
    for (const { path, external } of importsByFile.get(file) ?? []) {
      if (!external) yield* visit(path, [...trail, file]);
    }
    // Marked only after its imports are walked. Any earlier, the first test in `visit` would
    // return before a circle back to this file was seen.
    finished.add(file);
  }
  // `finished` is shared by all the starts, so what an earlier walk went through is not walked
  // again.
  for (const file of importsByFile.keys()) yield* visit(file, []);
}
