/*
 * Declares the tools and the live state through which packages are read, added and managed in a
 * data context. The definition is assembled in a callback from three groups of tools, with
 * promotion built apart and placed in the last group. Field keys spell a name, an optional mark
 * and a type in one string, and the value describes the field. The declarations do not refer to
 * the PackagesTools interface, so a change to a tool's fields has to be carried over to that
 * interface by hand.
 */
import { packagesContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, readOnly, tool } from './declare';

/**
 * Part of the contract's identity: the registry resolves a definition by contract id together with
 * this number.
 */
export const PACKAGES_CONTRACT_VERSION = 1;

/**
 * Serves as the whole input of tools that need nothing but a package, and is spread into larger
 * inputs and outputs, so the key and its wording stay the same everywhere.
 */
const packageId = { 'packageId: id': 'Package id.' };

/**
 * The declared counterpart of PackageResult. Eight tools answer with these fields, so a field
 * added here appears in the outputs of all of them, including promotion, which spreads it and adds
 * its own. A warning comes with a completed operation and must not be treated as a failure.
 */
const packageResult = {
  ...packageId,
  'created?: boolean': 'True when a new package was scaffolded.',
  'warning?: string': 'A problem that did not stop the operation. Show it.',
  'package: object': 'The package after the operation.',
};

/**
 * The callback reaches the constants above through the tool functions, so those constants have to
 * be initialised before it can run. The functions may stand below because function declarations
 * are hoisted. The runtime states are observed rather than fetched, and are declared read-only, so
 * a consumer follows them but does not set them.
 */
export const getPackagesContractDefinition = declareSystemContract(
  packagesContractId,
  PACKAGES_CONTRACT_VERSION,
  () => ({
    name: 'System Packages',
    description:
      "Install, inspect, reload, activate and uninstall packages, with each device's observed runtime state.",
    tools: [...readingTools(), ...addingTools(), ...managingTools()],
    observables: [
      readOnly(
        'runtimeStates',
        'object',
        "Runtime state of this context's packages on this device, keyed by package id.",
      ),
    ],
  }),
);

/**
 * Tools that report without changing a package. The first two declare no inputs: capabilities
 * belong to the host, and the list covers the whole data context. Only getPackage returns the
 * stored versions and the local folder, which the summaries leave out.
 */
function readingTools(): ContractTool[] {
  return [
    tool('getCapabilities', 'Tell which package operations this host supports.', {
      outputs: { 'capabilities: object': 'The supported operations.' },
    }),
    tool(
      'listPackages',
      'List the packages of this data context, with their requested version and their runtime state on this device.',
      { outputs: { 'packages: object[]': 'The package summaries.' } },
    ),
    tool('getPackage', 'Read one package with its versions, local folder and runtime state.', {
      inputs: packageId,
      outputs: { 'package: object': 'The package details.' },
    }),
  ];
}

/**
 * The ways a package enters this data context: from a folder, a template, a repository or another
 * context. The last three tools form a path: listPackagesToAdd yields a packageId and a
 * sourceDataContextId, getPackageRequirements takes that pair as packageId and fromDataContextId
 * to show what would be unmet, and installPackage takes the same pair to copy it. Without
 * fromDataContextId the two differ: the report concerns the package in this context, while the
 * installation searches for a source.
 */
function addingTools(): ContractTool[] {
  // Each tool here that brings in a package answers with the same result; the two that only look
  // things up declare outputs of their own.
  const outputs = packageResult;
  return [
    tool('importPackage', 'Import an existing package folder on this device and load it.', {
      inputs: {
        'path: string': 'The folder on the host: absolute, or beginning with "~".',
        'name?: string': "The display name; by default from the folder's package.json.",
      },
      outputs,
    }),
    tool(
      'createPackage',
      'Scaffold a new package from the template, or import the folder when it already exists.',
      {
        inputs: {
          'name: string': 'The display name.',
          'location?: string': 'The folder; by default in the packages folder.',
        },
        outputs,
      },
    ),
    tool('clonePackage', 'Clone a package repository, build it and import it.', {
      inputs: { 'url: string': 'The URL of the Git repository.' },
      outputs,
    }),
    tool(
      'listPackagesToAdd',
      "List the packages in the user's other data contexts that this one lacks, for installPackage.",
      { outputs: { 'packages: object[]': 'Each with the data context that it is in.' } },
    ),
    tool(
      'getPackageRequirements',
      "List the contracts that a package requires and nothing in this data context provides, each with the packages that could: installed here but not running, or in the user's other data contexts.",
      {
        inputs: {
          ...packageId,
          'fromDataContextId?: id':
            "Report on that context's copy, for a package not added here yet.",
        },
        outputs: { 'requirements: object': "The package's unmet requirements here." },
      },
    ),
    tool(
      'installPackage',
      "Re-enable a disabled package, or copy one here from another of the user's data contexts, then load it. A package whose required contract nothing here provides is added and waits.",
      {
        inputs: {
          ...packageId,
          'fromDataContextId?: id': 'The context to copy from; searched when absent.',
        },
        outputs,
      },
    ),
  ];
}

/**
 * Tools for packages that are already here. Selecting and loading are separate concerns:
 * activation changes which version is wanted and then loads it, while reloading keeps the
 * selection and reads the bundles again. Calling reloadPackage loads the selected version even
 * when nothing changed, whereas reloadAllPackages touches only packages with changed bundles.
 */
function managingTools(): ContractTool[] {
  const outputs = packageResult;
  // For activation, an absent scope means the device. So packageId P with packageVersionId V pins
  // this device to V, and a later call with P alone drops that choice and follows the group again.
  // The group scope has no such meaning for an absent version.
  return [
    tool(
      'activatePackageVersion',
      'Select a stored version for this device or the whole group, then load it on this device.',
      {
        inputs: {
          ...packageId,
          'packageVersionId?: id': 'The version. Absent with device scope: follow the group again.',
          'scope?: string': '"device" (the default) or "group".',
        },
        outputs,
      },
    ),
    tool(
      'reloadPackage',
      'Read the local bundles, then reload the selected version even when unchanged. A changed build under a released version number is refused.',
      { inputs: packageId, outputs },
    ),
    tool(
      'reloadAllPackages',
      'Read every package folder on this device again, and reload the packages whose bundles changed.',
      {
        outputs: {
          'skipped?: string': 'Why the host skipped the reload.',
          'results: object[]': 'The outcome for each package.',
        },
      },
    ),
    tool(
      'linkRemoteRepo',
      "Record a package's source repository: the given address, or one created with the host's tooling. A package that has a source keeps it.",
      {
        inputs: {
          ...packageId,
          'remoteRepo?: string':
            'Record this address instead of creating a repository: "https://", "git@host:" or an "orvel://" Git package address.',
        },
        outputs,
      },
    ),
    tool(
      'uninstallPackage',
      'Remove a package from this data context for every member device, and unload it here. Versions, files and device preferences stay.',
      {
        inputs: packageId,
        outputs: { ...packageId, 'removed: boolean': 'True when the package row was removed.' },
      },
    ),
    promotionTool(),
    tool('installDefaultPackages', 'Install the default packages into this data context.', {
      outputs: { 'installed: boolean': 'True when anything was installed or updated.' },
    }),
  ];
}

/**
 * The input names a version and no package; the packageId comes back through the shared result.
 * The channel is declared as a plain string, so the declaration itself does not limit it to the
 * targets that packageVersionPromotionTargets offers, for example only stable for a beta version.
 */
function promotionTool(): ContractTool {
  // Three outputs are easily confused. The signed flag tells whether this device signed the
  // version, groupRunsPromotedVersion is also true when the group had selected it before the call,
  // and activated tells whether this promotion activated it for the group or the device.
  return tool(
    'promotePackageVersion',
    "Promote a stored version from dev to beta or stable, or from beta to stable. Re-signs it with the package author key when this device holds it, records the promotion in its history, activates it when this device was running it and the group follows the new tag, optionally selects it for the group, and reports the group's selection and any next command.",
    {
      inputs: {
        'packageVersionId: id': 'The version to promote.',
        'versionTag: string': 'The new release channel: "beta" or "stable".',
        'activateForGroup?: boolean':
          'Also select this version for the group and follow it here. Needs Admin.',
      },
      outputs: {
        ...packageResult,
        'packageVersionId: id': 'The promoted version.',
        'version: string': 'Its version number.',
        'versionTag: string': 'Its new channel.',
        'signed: boolean': 'True when this device signed the promoted version.',
        'groupActivePackageVersionId?: id': "The group's selection afterwards.",
        'groupRunsPromotedVersion?: boolean':
          'Whether the group now selects the promoted version, also when it did before.',
        'activationNote?: string': 'What the group now runs, and any next command.',
        'activated: boolean':
          'True when the promotion also activated the version for the group or this device.',
      },
    },
  );
}
