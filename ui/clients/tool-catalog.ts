import { getDefaultDataContext } from '../../sdk/context/current';
import type { ToolCatalogEntry } from '../../sdk/contracts/catalog/entry';
import type { ContractConsumer } from '../../sdk/contracts/consumer/consumer';
import { getHostContractTransport } from '../../sdk/contracts/host-client/host-transport';
import {
  getToolCatalogContractDefinition,
  type ToolCatalogContract,
} from '../../sdk/contracts/system/tool-catalog';
import { type Tool, Tools } from '../../sdk/data/tools/tools';
import { consumerPerStore } from './per-store';

const FALLBACK_PAGE_SIZE = 500;

const toolCatalogFor = consumerPerStore<ToolCatalogContract>(getToolCatalogContractDefinition);

/** Does not wait for a link that is down: its callers have the table to fall back on. */
export async function getToolCatalogConsumer(
  dataContextId?: string,
): Promise<ContractConsumer<ToolCatalogContract>> {
  if (!getHostContractTransport()) throw new Error('Tool catalog host transport unavailable');
  return toolCatalogFor(dataContextId ?? (await getDefaultDataContext()).dataContextId).get();
}

/** A tool's row, with what only the host knows of it if the host can be asked. */
export async function getToolDetails(
  toolId: string,
): Promise<{ tool: Tool; entry?: ToolCatalogEntry } | undefined> {
  const tool = await Tools().get(toolId);
  if (!tool) return undefined;
  try {
    const { tools } = await getToolCatalogConsumer();
    return { tool, entry: (await tools.getTool({ toolIdOrName: toolId })).tool };
  } catch {
    return { tool };
  }
}

export async function listMentionTools(
  query: string,
  limit: number,
): Promise<(Tool | ToolCatalogEntry)[]> {
  try {
    const { tools } = await getToolCatalogConsumer();
    return (await tools.listTools({ query, limit })).tools;
  } catch {
    const rows = await Tools().list(
      { name: { $matchWords: query } },
      { pageSize: FALLBACK_PAGE_SIZE },
    );
    return rows.filter(({ catalogState }) => catalogState !== 'quarantined').slice(0, limit);
  }
}
