/*
 * Reads tools from the host's catalog and falls back on the Tools table when that call fails. A
 * single tool starts from its row, which the catalog entry only supplements; a mention search
 * takes its whole list from one source.
 */
import type { ToolCatalogEntry } from '../../sdk/contracts/catalog/entry';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type { ToolCatalogContract } from '../../sdk/contracts/system/tool-catalog';
import { type Tool, Tools } from '../../sdk/data/tools/tools';
import { toolCatalogContractId } from '../../sdk/system/ids';
import { ACTIVE_STORE } from './target-store';

const FALLBACK_PAGE_SIZE = 500;

const { tools: catalogTools } = hostContract<ToolCatalogContract>(toolCatalogContractId, 1, {
  ...ACTIVE_STORE,
  timeoutMs: 0, // while the link is down, the table stands in
});

/** A tool's row, with what only the host knows of it if the host can be asked. */
export async function getToolDetails(
  toolId: string,
): Promise<{ tool: Tool; entry?: ToolCatalogEntry } | undefined> {
  const tool = await Tools().get(toolId);
  if (!tool) return undefined;
  try {
    return { tool, entry: (await catalogTools.getTool({ toolIdOrName: toolId })).tool };
  } catch {
    return { tool };
  }
}

export async function listMentionTools(
  query: string,
  limit: number,
): Promise<(Tool | ToolCatalogEntry)[]> {
  try {
    return (await catalogTools.listTools({ query, limit })).tools;
  } catch {
    // Quarantined rows are dropped after the page is read, so the page is not cut to the limit:
    // with a limit of 10, ten quarantined matches in front would leave nothing.
    const rows = await Tools().list(
      { name: { $matchWords: query } },
      { pageSize: FALLBACK_PAGE_SIZE },
    );
    return rows.filter(({ catalogState }) => catalogState !== 'quarantined').slice(0, limit);
  }
}
