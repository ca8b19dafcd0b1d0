/*
 * Drives the life of a package from the terminal: making or importing it, reloading, releasing,
 * activating, installing and removing. The actions reach the same packages tools through
 * `packagesOf`. Those that answer with a `PackageResult` hand their pending promise to `report`,
 * which adds hints to known refusals, prints the headline and sets the exit code. The small
 * functions at the end turn a package's state into words, and the list, the details and the
 * reports share them, so a change there shows in all three.
 */
import { resolve } from 'node:path';
import type { Command } from 'commander';
import type {
  PackageDetails,
  PackageResult,
  PackageSummary,
  PackagesTools,
} from '../../sdk/contracts/system/packages-shape';
import type { PackageVersionFields } from '../../sdk/package-loading/runtime-state';
import { packagesContractId } from '../../sdk/system/ids';
import { errorMessage } from '../../sdk/util/errors';
import { isPersonalStoreName } from '../../shared/loopback-wire';
import { addCommand, withSession } from '../command';
import { printList, printRecord, printRemark, printTable, printWarning } from '../output';
import type { Session } from '../session';

export function addPackagesCommands(program: Command): void {
  const packages = addCommand(
    program,
    'packages',
    'make, run and release packages',
    'orvel packages create "My List"',
  );
  // Each example is given without `orvel packages`, which is put in front here.
  const add = (usage: string, description: string, example: string) =>
    addCommand(packages, usage, description, `orvel packages ${example}`);

  add('list', 'list the packages with their version and state', 'list').action(withSession(list));
  add(
    'create <name>',
    'make a package from the template, build it and run it',
    'create "My List"',
  ).action(withSession(create));
  add(
    'import <folder>',
    'register a built package folder and run it',
    'import ~/orvel/packages/my-list',
  ).action(withSession(importFolder));
  add(
    'get <packageId>',
    "show a package's versions, folder, state and last error",
    'get <packageId> --json',
  ).action(withSession(get));
  add('reload <packageId>', "run the folder's new build", 'reload <packageId>').action(
    withSession(reload),
  );
  add(
    'promote <packageVersionId> <tag>',
    'release a version as beta or stable',
    'promote <packageVersionId> beta',
  ).action(withSession(promote));
  add(
    'activate <packageId> [packageVersionId]',
    'run a version on this device; without a version, follow the group again',
    'activate <packageId> <packageVersionId> --group',
  )
    .option('--group', 'for the whole group; without a version, let it take updates again')
    .action(withSession(activate));
  add(
    'install <packageId>',
    'copy a package here from another of your stores, or bring an uninstalled one back',
    'install <packageId> --from personal -c <groupId>',
  )
    .option('--from <store>', '"personal" or a group id; searched when absent')
    .action(withSession(install));
  add(
    'uninstall <packageId>',
    'remove a package, for every member',
    'uninstall <packageId>',
  ).action(withSession(uninstall));
}

async function list(session: Session): Promise<void> {
  const { packages } = await packagesOf(session).listPackages();
  printList(
    session,
    packages,
    {
      ID: ({ packageId }) => packageId,
      NAME: ({ name }) => name,
      // Shows what runs, and falls back to the requested version while nothing does.
      VERSION: ({ state, requested }) => versionLabel(state?.running ?? requested),
      // The error text is joined to any status, not just a failed one: `failed: <message>`, or the
      // status alone when no error is recorded.
      STATE: (each) => [statusOf(each), whyFailed(each)].filter(Boolean).join(': '),
    },
    'There are no packages here. Make one: orvel packages create "My List"',
  );
}

async function create(session: Session, name: string): Promise<void> {
  // Printed before the call, so that the wait for the build is explained while it lasts.
  printRemark('Installing its dependencies and building it…');
  await report(session, 'Imported', packagesOf(session).createPackage({ name }));
}

async function importFolder(session: Session, folder: string): Promise<void> {
  // Our working folder means nothing to the host, and neither does it on another device.
  const path = session.deviceId || folder.startsWith('~') ? folder : resolve(folder);
  await report(session, 'Imported', packagesOf(session).importPackage({ path }));
}

async function get(session: Session, packageId: string): Promise<void> {
  const { package: details } = await packagesOf(session).getPackage({ packageId });
  // JSON gets the details as they came, before they are cut down to the facts below.
  if (session.json) return printRecord(session, details, '');
  const { name, description, state, localPath, remoteRepo, updateUrl } = details;
  const facts = [
    ['Name', name],
    ['Id', packageId],
    ['Description', description],
    ['State', statusOf(details)],
    ['Runs', versionLabel(state?.running)],
    ['Reason', state?.reason],
    ['Last error', whyFailed(details)],
    ['Updates', updatesOf(details)],
    ['Folder', localPath],
    ['Source', remoteRepo],
    ['Feed', updateUrl],
  ];
  // Facts without a value are left out rather than shown as empty rows.
  printTable(facts.filter(([, value]) => value));
  printTable([[], ['VERSION ID', 'VERSION', 'BUILT', 'SELECTED BY'], ...versionRows(details)]);
}

async function reload(session: Session, packageId: string): Promise<void> {
  await report(session, 'Reloaded', packagesOf(session).reloadPackage({ packageId }));
}

async function promote(
  session: Session,
  packageVersionId: string,
  versionTag: string,
): Promise<void> {
  const result = await packagesOf(session).promotePackageVersion({ packageVersionId, versionTag });
  const headline = `Promoted ${result.package.name} v${result.version} to ${versionTag}.`;
  // The note is optional; filtering keeps a missing one from adding an empty line.
  printRecord(session, result, [headline, result.activationNote].filter(Boolean).join('\n'));
  if (result.warning) printWarning(result.warning);
}

async function activate(
  session: Session,
  packageId: string,
  packageVersionId: string | undefined,
  { group }: { group?: boolean },
): Promise<void> {
  const scope = group ? 'group' : 'device';
  // `as const` keeps `scope` typed as one of its two words; a plain object would widen it to
  // `string`. An absent version id is passed on as `undefined`.
  const terms = { packageId, packageVersionId, scope } as const;
  await report(session, 'Activated', packagesOf(session).activatePackageVersion(terms));
}

async function install(
  session: Session,
  packageId: string,
  { from }: { from?: string },
): Promise<void> {
  // The word for the personal store becomes the user's own id, which names that store to the tool.
  // A group id passes unchanged, and so does an absent option.
  const fromDataContextId = from && isPersonalStoreName(from) ? session.userId : from;
  const terms = { packageId, fromDataContextId };
  await report(session, 'Installed', packagesOf(session).installPackage(terms));
}

async function uninstall(session: Session, packageId: string): Promise<void> {
  const result = await packagesOf(session).uninstallPackage({ packageId });
  // The tool answers `removed: false` instead of failing, so the error is raised here and the
  // command does not claim success.
  if (!result.removed) throw new Error(`Package ${packageId} is not installed here.`);
  printRecord(session, result, `Uninstalled ${packageId}.`);
}

/** What to do about the refusals that every author meets with the first new field. */
const HINTS = [
  ['has different schemas at version', "Raise the table's versionNumber, in src/tables"],
  [
    'is frozen and cannot be modified',
    'Declare a new version of it instead, in src/package.ts and src/client.ts',
  ],
] as const;

function packagesOf(session: Session): PackagesTools {
  return session.tools<PackagesTools>(packagesContractId);
}

async function report(
  session: Session,
  verb: string,
  change: Promise<PackageResult>,
): Promise<void> {
  // A refusal is recognised by a part of its message. One without a hint is thrown on untouched;
  // one with a hint becomes a new error that keeps the first as its cause.
  const result = await change.catch((error) => {
    const message = errorMessage(error);
    const [, hint] = HINTS.find(([refusal]) => message.includes(refusal)) ?? [];
    if (!hint) throw error;
    throw new Error(`${message}. ${hint}`, { cause: error });
  });
  const { name, packageId, state, requested, localPath } = result.package;
  const standing = [versionLabel(state?.running ?? requested), statusOf(result.package)];
  const done = result.created ? 'Created' : verb;
  const headline = `${done} ${name} (${packageId}): ${standing.filter(Boolean).join(', ')}`;
  // Tests for presence, not truth: with `created: false` the headline keeps the caller's verb, yet
  // the source folder is still printed.
  const isNew = result.created !== undefined;
  printRecord(session, result, isNew ? `${headline}\nIts source is in ${localPath}` : headline);
  if (result.warning) printWarning(result.warning);
  // Sets the code without throwing, since the change itself went through and its result is already
  // printed.
  if (statusOf(result.package) === 'failed') process.exitCode = 1;
}

function versionRows({ versions, requested, groupActivePackageVersionId }: PackageDetails) {
  return versions.map((version) => {
    const id = version.packageVersionId;
    // One version may have both choosers, giving `group, this device`; one that nobody selected
    // gets an empty text.
    const choosers = [
      id === groupActivePackageVersionId && 'group',
      id === requested?.packageVersionId && 'this device',
    ];
    return [id, versionLabel(version), version.createdAt, choosers.filter(Boolean).join(', ')];
  });
}

/** Unless the package names tags, it follows that of the version which runs. */
function updatesOf({
  versionFollowRange = 'latest',
  requested,
  followVersionTags = requested?.versionTag,
  isPinnedHere,
}: PackageDetails) {
  // Comes first because a pin on this device overrides whatever range the package follows.
  if (isPinnedHere) return 'none, this device is pinned to its version';
  const textsByRange = {
    pinned: 'none, pinned to the selected version',
    patch: 'with the same major and minor number',
    minor: 'with the same major number',
    latest: 'all',
  };
  // A tag is added just where updates can arrive: `patch` with `beta` reads `with the same major
  // and minor number (beta)`. An empty tag adds no brackets.
  const isChannelOpen = versionFollowRange !== 'pinned' && followVersionTags;
  return `${textsByRange[versionFollowRange]}${isChannelOpen ? ` (${followVersionTags})` : ''}`;
}

function versionLabel(fields?: PackageVersionFields): string | undefined {
  // An empty tag means stable: version `1.2.0` without one reads `v1.2.0 stable`. No fields give
  // `undefined`, which callers filter out.
  return fields && `v${fields.version} ${fields.versionTag || 'stable'}`;
}

function whyFailed({ state }: PackageSummary): string | undefined {
  // The package's own error takes precedence over its worker's.
  return state?.lastError?.message ?? state?.worker?.lastWorkerError?.message;
}

function statusOf({ disabled, state }: PackageSummary): string {
  if (disabled) return 'disabled';
  // A worker's error outweighs the reported status, and `disabled` outweighs both. `report` relies
  // on this: a disabled package does not set the failing exit code, even with a worker error.
  return state?.worker?.lastWorkerError ? 'failed' : (state?.status ?? 'not loaded');
}
