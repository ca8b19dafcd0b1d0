import type { Field } from '../../orm/types';
import { orvelSystemPackageId, toolCatalogContractId } from '../../system/ids';
import type { InvokeToolInput, ToolCatalogEntry } from '../catalog/entry';
import { declareSystemContract, field, list, optional, tool } from './declare';

export const TOOL_CATALOG_CONTRACT_VERSION = 1;
export const toolCatalogProviderPackageId = orvelSystemPackageId;

export interface ToolCatalogContract {
  tools: {
    listTools(input?: { query?: string; limit?: number }): Promise<{ tools: ToolCatalogEntry[] }>;
    getTool(input: {
      toolIdOrName: string;
      runnableOnly?: boolean;
    }): Promise<{ tool?: ToolCatalogEntry }>;
    invokeTool(input: InvokeToolInput): Promise<{ result: unknown }>;
  };
}

export const getToolCatalogContractDefinition = declareSystemContract(
  toolCatalogContractId,
  TOOL_CATALOG_CONTRACT_VERSION,
  () => ({
    name: 'System Tool Catalog',
    description: 'Discover tools and invoke their selected contract providers.',
    tools: [
      tool('listTools', 'List tools, each with whether it can be run at present.', {
        inputs: [
          optional('query', 'string', 'Text query.'),
          optional('limit', 'number', 'Maximum rows (up to 500).'),
        ],
        outputs: [required(list('tools', 'object', 'The catalog entries.'))],
      }),
      tool('getTool', 'Find one tool by its id, its exact name or an unambiguous text.', {
        inputs: [
          required(field('toolIdOrName', 'string', 'A tool id or name.')),
          optional('runnableOnly', 'boolean', 'Leave out matches that cannot be run.'),
        ],
        outputs: [optional('tool', 'object', 'The catalog entry, when one was found.')],
      }),
      tool('invokeTool', 'Validate the arguments and run a tool on behalf of the calling user.', {
        inputs: [
          required(field('toolId', 'string', 'The catalog id of the tool.')),
          optional('args', 'object', "The tool's arguments."),
          optional('providerPackageId', 'id', 'The preferred provider package.'),
          optional(
            'fallbackToDefaultProvider',
            'boolean',
            'Use the active provider when the preferred one is missing.',
          ),
        ],
        outputs: [required(field('result', 'any', "The tool's result."))],
      }),
    ],
  }),
);

/** This contract spells `optional` out on every field. */
function required(declared: Field): Field {
  return { ...declared, optional: false };
}
