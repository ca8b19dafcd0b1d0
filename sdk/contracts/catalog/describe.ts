/*
 * Turns a stored tool row into the catalog entry that callers see, and judges whether a run of it
 * would find code on this device. A row first gets its published identity, then its target is
 * checked, and only a target that holds up leads on to the provider and its implementation. Caller
 * access is a second, asynchronous step that needs a finished entry, because it may have to ask
 * the provider. The identity and implementation checks are exported and serve invocation too, so
 * description and execution go by the same rules.
 */
import type { DataContext } from '../../context/data-context';
import type { IPackageLoader } from '../../context/types';
import { decideToolAccess, recordAccessLevel } from '../../data/tools/tool-access';
import type { Tool } from '../../data/tools/tools';
import { type ToolCatalogTarget, toolCatalogIds } from '../../system/tool-catalog-ids';
import { keyOfContract } from '../contract-key';
import { callerLevelIn } from '../provider/dispatch-authority';
import { getContractResolver } from '../provider/resolvers';
import type {
  ContractCallContext,
  ContractResolver,
  ContractTool,
  ContractVersion,
} from '../types';
import { describedBy } from './desired-rows';
import type {
  ToolAvailability,
  ToolCatalogEntry,
  ToolProvider,
  ToolUnavailableReason,
} from './entry';
import { isQuarantined, toolCatalogTarget, validateToolCatalogWrite } from './rules';

const MIGRATION_GUIDE = 'docs/packages.md#tools';

/** Describes a stored tool. What keeps it from being run becomes its availability, and no failure. */
export function describeToolCatalogRow(dataContext: DataContext, stored: Tool): ToolCatalogEntry {
  // The rest reads this corrected copy, so a changed state or target in the stored row has no
  // effect where the catalog knows the id.
  const row = asPublished(dataContext, stored);
  const { toolId, catalogState, catalogIdentity } = row;
  const standing = standingOf(dataContext, row);
  // Agents go by these, and any writer of a group can reword a row.
  const tool = standing.target && declaredTool(packageLoaderOf(dataContext), standing.target);
  // Without a target, or when the contract no longer declares the tool, the row's own texts are
  // all there is to show. A row without a target also gets through here without a package loader.
  const { usageDescription, inputSchema, outputSchema } = tool ? describedBy(tool) : row;
  // Tools are run by name, and any writer of a group can rename a row. Its target cannot change.
  const name = standing.target?.toolName ?? row.name;
  const copied = { usageDescription, inputSchema, outputSchema, catalogState, catalogIdentity };
  return { toolId, name, ...copied, ...standing };
}

/** Adds `access` to the entry of a runnable tool, when the context names a caller. */
export async function projectToolCatalogAccess(
  dataContext: DataContext,
  entry: ToolCatalogEntry,
  context: ContractCallContext,
): Promise<ToolCatalogEntry> {
  const { availability, target, provider } = entry;
  const { callerUserId, localUserId, authority } = context;
  // A caller user named in the context goes before the local user, so a remote user is not
  // measured by the rights of this device's user.
  const caller = callerUserId || localUserId;
  const packageId = provider?.activePackageId;
  if (availability.dispatch !== 'contract' || !target || !packageId || !caller) return entry;

  // An unknown level leaves `access` out altogether; 0 is a level like the others and goes on to
  // the decision.
  const accessLevel = await toolLevel(dataContext, target, packageId);
  if (accessLevel === undefined) return entry;
  const callerAccessLevel = await callerLevelIn(dataContext, caller, context);
  // The delegate's ceiling can refuse what the user's own level allows. With user 100, tool 20 and
  // delegate 10 the result is false, while `callerAccessLevel` still reports 100.
  const { kind } = decideToolAccess({
    userAccessLevel: callerAccessLevel,
    toolAccessLevel: accessLevel,
    delegateAccessLevel: authority?.delegateAccessLevel,
  });
  // Changes the entry that was passed in and returns that same object.
  entry.access = { accessLevel, callerAccessLevel, allowed: kind === 'allow' };
  return entry;
}

/** The row as the host will put it right, if another writer has just pointed it at another tool. */
export function asPublished({ packageLoader }: DataContext, row: Tool): Tool {
  // Published fields override stored ones. With no loader, or no identity for the id, the spread
  // adds nothing and the result is a plain copy.
  return { ...row, ...packageLoader?.toolCatalog.identityOf(row.toolId) };
}

/** What a row stands for. Fails when it breaks the identity rules. */
export function checkedTargetOf(row: Tool): ToolCatalogTarget | undefined {
  // Validation throws before a target is read. Description turns that into an availability, while
  // invocation lets it end the call. An undefined result is no failure: the row simply names no
  // contract tool.
  validateToolCatalogWrite(undefined, row);
  return toolCatalogTarget(row);
}

/** Whether there is code on this device behind the package's registration. */
export function hasImplementation(
  loader: IPackageLoader,
  contract: ContractVersion,
  packageId: string,
): boolean {
  // For an isolated package its installation is enough; an in-process package needs a registered
  // resolver. Neither check looks at the tool's name, so callers must check the declaration
  // themselves.
  if (loader.isolatedRuntime?.isInstalled(packageId)) return true;
  return resolverOfProvider(loader, contract, packageId) !== undefined;
}

/** The resolver of a provider that runs in this process. */
export function resolverOfProvider(
  { contractRegistry }: Pick<IPackageLoader, 'contractRegistry'>,
  { contractId, version }: ContractVersion,
  packageId: string,
): ContractResolver | undefined {
  // A package can serve one version through its code for another, and its resolver is registered
  // under the latter. When version 1 is asked of a package that implements it through version 2,
  // the lookup must use version 2.
  const implemented = contractRegistry.getProviderImplementation(contractId, version, packageId);
  return getContractResolver(
    implemented?.contractId ?? contractId,
    implemented?.version ?? version,
    packageId,
  );
}

export function packageLoaderOf({ packageLoader }: DataContext): IPackageLoader {
  if (!packageLoader) throw new Error('This data context has no package loader');
  return packageLoader;
}

/** Waits until the tool can be served. The id of a system tool tells that it needs to wait for no package. */
export async function whenServingTool(loader: IPackageLoader, toolIdOrName: string): Promise<void> {
  // The identity is looked up only after the catalog is ready, since its contract id decides what
  // the second wait is for.
  await loader.toolCatalog.ready();
  await loader.whenServing(loader.toolCatalog.identityOf(toolIdOrName)?.contractId ?? '');
}

/**
 * The part of an entry that is worked out here, as opposed to copied from the row.
 */
type Standing = Pick<ToolCatalogEntry, 'aliases' | 'target' | 'provider' | 'availability'>;

/**
 * The first obstacle found decides: invalid identity, then quarantine, then a missing target, then
 * the provider. A quarantined row without a target is therefore reported as quarantined, not as
 * legacy.
 */
function standingOf(dataContext: DataContext, row: Tool): Standing {
  let target: ToolCatalogTarget | undefined;
  let aliases: string[];
  try {
    target = checkedTargetOf(row);
    aliases = target ? toolCatalogIds(target) : [row.toolId];
  } catch {
    const message =
      'Tool identity is invalid; inspect the catalog conflict and reinstall its provider.';
    // Leaves the target out, so the entry falls back to the row's own name and texts.
    return { aliases: [], availability: unavailable('invalid-identity', message) };
  }
  if (isQuarantined(row)) {
    const message =
      'Tool identity is quarantined; resolve the catalog identity conflict before running it.';
    return { aliases, target, availability: unavailable('quarantined', message) };
  }
  if (!target) return { aliases, availability: legacyAvailability(row) };

  const loader = packageLoaderOf(dataContext);
  const provider = providerOf(loader, target);
  const availability = availabilityOf(loader, target, provider.activePackageId);
  return { aliases, target, provider, availability };
}

function legacyAvailability({ packageId }: Tool): ToolAvailability {
  return packageId
    ? unavailable(
        'legacy-package-upgrade-required',
        `Package ${packageId} must be upgraded to provide this tool through a contract (${MIGRATION_GUIDE}).`,
      )
    : unavailable(
        'legacy-execution-removed',
        `Legacy tool execution has been removed; provide this tool through a contract (${MIGRATION_GUIDE}).`,
      );
}

function providerOf(
  { contractRegistry: registry }: IPackageLoader,
  { contractId, version }: ContractVersion,
): ToolProvider {
  const registeredPackageIds = registry.getRegisteredProviderIds(contractId, version);
  const activePackageId = registry.getProviderPackageId(contractId, version);
  if (!activePackageId) return { registeredPackageIds };
  const implementation = registry.getProviderImplementation(contractId, version, activePackageId);
  return { activePackageId, registeredPackageIds, implementation };
}

/**
 * Checks run from the provider to its declaration to its code, so the reason names the first thing
 * to put right.
 */
function availabilityOf(
  loader: IPackageLoader,
  target: ToolCatalogTarget,
  packageId: string | undefined,
): ToolAvailability {
  const { toolName } = target;
  if (!packageId) {
    return unavailable(
      'no-provider',
      `No provider is installed for ${keyOfContract(target)}; install a package that implements ${toolName}.`,
    );
  }
  // Must come before the implementation check: a package that dropped this tool may still have a
  // resolver for the contract, and would otherwise count as able to run it.
  if (!declaredTool(loader, target)) {
    return unavailable(
      'member-removed',
      `Provider ${packageId} no longer declares ${toolName}; install a version that declares and implements it.`,
    );
  }
  if (hasImplementation(loader, target, packageId)) return { dispatch: 'contract' };
  return unavailable(
    'no-implementation',
    `Provider ${packageId} declares ${toolName} but registers no implementation; install a version that implements it.`,
  );
}

/** Finds the tool as the provider declares it that serves the contract here. */
function declaredTool(
  { contractRegistry }: IPackageLoader,
  { contractId, version, toolName }: ToolCatalogTarget,
): ContractTool | undefined {
  const definition = contractRegistry.resolve(contractId, version);
  return definition?.tools.find(({ name }) => name === toolName);
}

function unavailable(reason: ToolUnavailableReason, message: string): ToolAvailability {
  return { dispatch: 'unavailable', reason, message };
}

async function toolLevel(
  dataContext: DataContext,
  target: ToolCatalogTarget,
  packageId: string,
): Promise<number | undefined> {
  const loader = packageLoaderOf(dataContext);
  const runtime = loader.isolatedRuntime;
  // A runtime without this optional method gives undefined, which leaves the entry without
  // `access`.
  if (runtime?.isInstalled(packageId)) return runtime.getEffectiveToolLevel?.(target, packageId);
  // This runs the provider's resolver, with nothing but the data context, to read the level from
  // the tool's record.
  const resolution = await resolverOfProvider(loader, target, packageId)?.({ dataContext });
  return recordAccessLevel(resolution?.tools?.[target.toolName]?.tool);
}
