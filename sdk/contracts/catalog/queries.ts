/*
 * Answers lookups in the tool catalog: one function lists entries, and the other finds a single
 * tool from a piece of text. Both wait on the package loader first and turn `Tools` rows into
 * entries with `describeToolCatalogRow`. The finder goes from id to exact name to text search, and
 * the rows of each step pass through the same choice, which yields one entry, nothing or an error.
 */
import type { DataContext } from '../../context/data-context';
import { type Tool, Tools } from '../../data/tools/tools';
import { escapeFilterText } from '../../orm/query/filter-operands';
import { toolCatalogTargetKey } from '../../system/tool-catalog-ids';
import { groupBy } from '../../util/group-by';
import { keyOfContract } from '../contract-key';
import type { ContractCallContext } from '../types';
import {
  describeToolCatalogRow,
  packageLoaderOf,
  projectToolCatalogAccess,
  whenServingTool,
} from './describe';
import type { ToolCatalogEntry } from './entry';

const DEFAULT_LISTED_TOOLS = 100;
const MOST_LISTED_TOOLS = 500;

export interface ToolQuery {
  toolIdOrName: string;
  runnableOnly?: boolean;
}

export async function listToolCatalogEntries(
  dataContext: DataContext,
  { query, limit = DEFAULT_LISTED_TOOLS }: { query?: string; limit?: number } = {},
): Promise<ToolCatalogEntry[]> {
  await packageLoaderOf(dataContext).catalogReady;
  // SQLite takes a limit below zero for none at all.
  if (!(limit >= 1)) return [];
  // A limit of 2.9 asks for 2 rows, and one of 1000 for 500.
  const pageSize = Math.min(Math.floor(limit), MOST_LISTED_TOOLS);
  const rows = await Tools(dataContext).list({}, { page: 1, pageSize, textSearch: query });
  return rows.map((row) => describeToolCatalogRow(dataContext, row));
}

/** Finds a tool by its id, else by its exact name, else by a text search. Fails when several match. */
export async function findToolCatalogEntry(
  dataContext: DataContext,
  query: ToolQuery,
  callContext?: ContractCallContext,
): Promise<ToolCatalogEntry | undefined> {
  await whenServingTool(packageLoaderOf(dataContext), query.toolIdOrName);
  const entry = await findEntry(dataContext, query);
  return entry && callContext ? projectToolCatalogAccess(dataContext, entry, callContext) : entry;
}

async function findEntry(
  dataContext: DataContext,
  { toolIdOrName: text, runnableOnly }: ToolQuery,
): Promise<ToolCatalogEntry | undefined> {
  const tools = Tools(dataContext);
  const pickFrom = (rows: Tool[]) => {
    const entries = rows.map((row) => describeToolCatalogRow(dataContext, row));
    // The filter comes before the count, so a tool that cannot run never makes a text ambiguous.
    return onlyTool(runnableOnly ? entries.filter(isRunnable) : entries, text);
  };
  const row = await tools.get(text);
  // A matching id ends the search, even when `runnableOnly` then leaves nothing to return.
  if (row) return pickFrom([row]);
  // Only an empty result leads on to the text search, since several tools of one name throw.
  return (
    pickFrom(await tools.list({ name: escapeFilterText(text) })) ??
    pickFrom(await tools.list({}, { textSearch: text }))
  );
}

/** Rows that are aliases of one tool, or versions that one implementation serves, count as one. */
function onlyTool(entries: ToolCatalogEntry[], text: string): ToolCatalogEntry | undefined {
  // Three entries of which two share a key make two groups, and the error then lists all three
  // ids.
  const groups = groupBy(entries, toolKeyOf);
  if (groups.size > 1) {
    const ids = entries.map(({ toolId }) => toolId).join(', ');
    throw new Error(
      `Ambiguous tool "${text}": matched ${groups.size} tools (${ids}); use a tool ID`,
    );
  }
  // With no entries this is undefined, which lets `findEntry` go on from the name to the text
  // search.
  return entries.find(isServedDirectly) ?? entries[0];
}

function toolKeyOf({ toolId, target, provider }: ToolCatalogEntry): string {
  if (!target) return toolId;
  if (!provider?.implementation) return toolCatalogTargetKey(target);
  // The implementation's fields replace the target's, so versions that share one get equal keys,
  // provided that the same package is active.
  const implemented = toolCatalogTargetKey({ ...target, ...provider.implementation });
  return JSON.stringify([provider.activePackageId, implemented]);
}

/**
 * An entry without a target or an implementation counts as direct. Otherwise the two contract keys
 * must agree.
 */
function isServedDirectly({ target, provider }: ToolCatalogEntry): boolean {
  if (!target || !provider?.implementation) return true;
  return keyOfContract(target) === keyOfContract(provider.implementation);
}

function isRunnable({ availability }: ToolCatalogEntry): boolean {
  return availability.dispatch === 'contract';
}
