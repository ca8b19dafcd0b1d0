/*
 * Builds the package operations that a trial may break off at one of their writes. An action
 * prepares stores or folders, acts on the desk, tells from stored or loaded state whether the act
 * is done, and proves the outcome on the desk or on all devices. Acts go through manage, which
 * configures the packages host for the device and hands a new PackageManager to the work. The
 * installer behind it writes to real folders, but asks the device's fate before each write. The
 * scratch home, and one package id for the stored and imported app, are shared by the actions.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { configurePackagesHost, type PackagesHost } from '../../../orvel-device/packages/host';
import {
  buildPackageInstallerDeps,
  type IPackageInstallerDeps,
} from '../../../orvel-device/packages/installer-deps';
import { PackageManager } from '../../../orvel-device/packages/package-manager';
import { Packages } from '../../../sdk/data/packages/packages';
import { PackageVersions } from '../../../sdk/data/packages/versions';
import { setIsolatedPackageRuntimeFactory } from '../../../sdk/package-runtime/runtime';
import { idFromKey } from '../../../sdk/util/ids';
import { loadingIn } from '../../support/loading';
import { writeFiles } from '../../support/package-folder';
import { enterScratchHome } from '../../support/scratch';
import { ScriptedRuntime } from '../../support/scripted-runtime';
import { artifactText, storePackage, storeVersion } from '../../support/stored-packages';
import { fault } from '../disk';
import type { Device } from '../last-word/device';
import type { Team } from '../last-word/team';
import type { Action } from './action';
import { desk } from './steps';

const home = enterScratchHome();
const packageId = idFromKey('app that is released');

// Set while the module loads, so it is in place before stateOn has a loader load any package.
setIsolatedPackageRuntimeFactory((given) => new ScriptedRuntime(given));

export const promoting: Action = {
  by: desk,
  prepare: (team) => store(team, '1.1.0', 'dev'),
  act: (_team, device) =>
    manage(device, async (manager) => {
      // The tag is part of the lookup, so this finds the build only while it is still tagged dev.
      const { packageVersionId } = await findVersion(device, '1.1.0', 'dev');
      const request = { packageVersionId, versionTag: 'stable', activateForGroup: true } as const;
      const { activated, activationNote } = await manager.promote(request);
      // A promotion can come back without having activated anything. The assertion turns that into
      // a failed act, with the manager's note as its message.
      assert.ok(activated, activationNote);
    }),
  isDone: async (_team, device) => (await selectedOn(device)) === '1.1.0',
  prove: (team) => assertRunning(team, 'running 1.1.0'),
};

export const rollingBack: Action = {
  by: desk,
  prepare: (team) => store(team, '0.9.0', 'stable'),
  act: (_team, device) =>
    manage(device, async (manager) => {
      const { packageVersionId } = await findVersion(device, '0.9.0', 'stable');
      await manager.activate({ packageId, packageVersionId, scope: 'group' });
    }),
  isDone: async (_team, device) => (await selectedOn(device)) === '0.9.0',
  prove: (team) => assertRunning(team, 'running 0.9.0'),
};

export const uninstalling: Action = {
  by: desk,
  prepare: (team) => store(team, '0.9.0', 'stable'),
  act: (_team, device) => manage(device, (manager) => manager.uninstall(packageId)),
  isDone: async (_team, device) => (await selectedOn(device)) === undefined,
  prove: (team) => assertRunning(team, ''),
};

export const installingAgain: Action = {
  by: desk,
  prepare: async (team) => {
    await store(team, '0.9.0', 'stable');
    // The act of another action serves as preparation here, so installing starts from a package
    // that the group had and gave up.
    await uninstalling.act(team, desk(team));
  },
  act: (_team, device) => manage(device, (manager) => manager.install({ packageId })),
  isDone: async (_team, device) => (await selectedOn(device)) === '1.0.0',
  prove: (team) => assertRunning(team, 'running 1.0.0'),
};

/** One's own app, which the group does not have yet. */
export const givingAnAppToTheGroup: Action = {
  ...installingAgain,
  // The spread keeps isDone and prove, so 1.0.0 must be selected and run in the group here too.
  // The app now lies in the personal store, and the act names that store by the user's id.
  prepare: async (team) => {
    const device = desk(team);
    await device.run(() => storePackage(device.person.personal, { packageId }));
  },
  act: (_team, device) =>
    manage(device, (manager) =>
      manager.install({ packageId, fromDataContextId: device.identity.userId }),
    ),
};

/** Its build runs only on this device until it is promoted. */
export const importing: Action = {
  by: desk,
  isLocal: true,
  // Written directly and not through the installer, so preparing is not subject to the device's
  // fate. Both files carry the same package id.
  prepare: async () =>
    writeFiles(`${home}/app`, {
      'package.json': JSON.stringify({ name: 'app', version: '1.0.0', orvel: { packageId } }),
      'dist/package.bundle.js': artifactText({ packageId }),
    }),
  act: (_team, device) => manage(device, (manager) => manager.import({ path: `${home}/app` })),
  // Asks the loader what runs here, since the build is not yet the group's.
  isDone: async (_team, device) => (await stateOn(device)) === 'running 1.0.0',
  prove: async (team) => {
    const device = desk(team);
    // This also proves that the import left a version tagged dev. The other devices can be
    // expected to run it only after the promotion below.
    const { packageVersionId } = await findVersion(device, '1.0.0', 'dev');
    const request = { packageVersionId, versionTag: 'stable', activateForGroup: true } as const;
    await manage(device, (manager) => manager.promote(request));
    await assertRunning(team, 'running 1.0.0');
  },
};

export const creating: Action = {
  by: desk,
  isLocal: true,
  mostWrites: 20,
  // The proof allows a single folder of packages, so whatever an earlier action left has to go
  // first. With force, a missing folder is no error.
  prepare: async () => rmSync(`${home}/orvel`, { recursive: true, force: true }),
  act: (_team, device) => manage(device, (manager) => manager.create({ name: 'Notes' })),
  isDone: async (_team, device) => {
    const [app] = await Packages(device.group!.dataContext).list();
    return !!app?.activePackageVersionId;
  },
  /** There is one, which runs, and nothing else lies in the folder of packages. */
  prove: async (team) => {
    const device = desk(team);
    const [app, ...others] = await Packages(device.group!.dataContext).list();
    // An act that was cut short and done again must not leave a second package. Had it left none,
    // reading app below would throw.
    assert.deepEqual(others, []);
    const { packageId, activePackageVersionId: packageVersionId } = app!;
    await manage(device, async (manager) => {
      await manager.install({ packageId }); // a clone is disabled
      await manager.activate({ packageId, packageVersionId }); // as it may say itself
    });
    assert.equal(await stateOn(device, packageId), 'running 1.0.0');
    // Names with a leading dot are passed over. Anything else beside notes, such as a half-made
    // folder under another name, fails the proof.
    const folders = readdirSync(`${home}/orvel/packages`).filter((name) => !name.startsWith('.'));
    assert.deepEqual(folders, ['notes']);
  },
};

/** Of a repository that has never been a package of anybody. */
export const cloning: Action = {
  ...creating,
  act: (_team, device) =>
    manage(device, (manager) => manager.clone({ url: 'https://example.invalid/notes' })),
};

async function store(team: Team, version: string, versionTag: string): Promise<void> {
  const device = desk(team);
  await device.run(async () => {
    const group = device.group!.dataContext;
    await storePackage(group, { packageId }, { versionFollowRange: 'latest' });
    await storeVersion(group, packageId, { version, versionTag });
  });
}

function manage<Result>(
  device: Device,
  work: (manager: PackageManager) => Promise<Result>,
): Promise<Result> {
  const installerDeps = installerDepsOf(device);
  const getSecretKey = async () => device.identity.keys.secretKey;
  // The manager is not handed this configuration, so it is set anew for each call, and calls for
  // different devices must not overlap. The casts hide that just two members are given: an action
  // that needs another must add it here.
  configurePackagesHost({ installerDeps, getSecretKey } as Partial<PackagesHost> as PackagesHost);
  return device.run(() => work(new PackageManager(device.group!.dataContext)));
}

/** What is written to its folders may be cut short like a store. No program runs: git and npm are stood in for. */
function installerDepsOf(device: Device): IPackageInstallerDeps {
  const { fs, ...deps } = buildPackageInstallerDeps({
    shellPath: async () => '',
    // Replaces a leading ~ alone: ~/app becomes the app folder in the scratch home, and other
    // paths stay as they are.
    resolvePath: (given) => given.replace(/^~/, home),
    defaultTemplateRepo: 'template',
  });
  const cutShort =
    <Args extends unknown[], Result>(write: (...args: Args) => Promise<Result>) =>
    async (...args: Args) => {
      // Fate is asked before the write, so a write that fails has changed nothing, and those
      // before it stay.
      if (device.fateAtWrite()) throw fault();
      return write(...args);
    };
  const writeText = cutShort(async (path: string, text: string) =>
    writeFiles('/', { [path]: text }),
  );
  async function exec(_program: string, args: string[], { cwd = '' } = {}) {
    // Goes by the arguments and not by the program. A clone writes to the folder named last, a
    // build writes the bundle from the package.json in cwd, and any other command does nothing and
    // succeeds.
    if (args[0] === 'clone')
      await writeText(`${args.at(-1)}/package.json`, '{ "version": "1.0.0" }');
    if (args[1] === 'build') {
      const { orvel } = JSON.parse(readFileSync(`${cwd}/package.json`, 'utf8'));
      await writeText(`${cwd}/dist/package.bundle.js`, artifactText({ ...orvel }));
    }
    return { stdout: '' };
  }
  const { copyFolder, move, remove } = fs;
  const writes = {
    copyFolder: cutShort(copyFolder),
    move: cutShort(move),
    remove: cutShort(remove),
    writeFile: writeText,
  };
  // The later spread wins: the four writes are replaced, while the other functions of fs stay as
  // they were built.
  return { ...deps, fs: { ...fs, ...writes }, shell: { exec } };
}

async function findVersion({ group }: Device, version: string, versionTag: string) {
  const filter = { packageId, version, versionTag };
  const found = await PackageVersions(group!.dataContext).findOne(filter);
  return found ?? assert.fail(`There is no ${version}`);
}

/**
 * Follows the active version's id from the package to the version. A missing package or version
 * comes out as undefined, which is what uninstalling waits for.
 */
async function selectedOn({ group }: Device): Promise<string | undefined> {
  const row = await Packages(group!.dataContext).get(packageId);
  const id = row?.activePackageVersionId ?? '';
  return (await PackageVersions(group!.dataContext).get(id))?.version;
}

async function stateOn(device: Device, id = packageId): Promise<string> {
  const { loader, stateOf } = loadingIn(device.group!.dataContext);
  await device.run(() => loader.loadAllPackages());
  return stateOf({ packageId: id });
}

/** On the devices of all members. */
async function assertRunning(team: Team, expected: string): Promise<void> {
  // Loading earlier could read a store that the change has not reached yet.
  await team.comeToRest();
  for (const device of team.devices) assert.equal(await stateOn(device), expected, device.name);
}
