/*
 * Declares the contract for finding tools and running them through a provider. A caller lists or
 * looks up entries, then passes an entry's id to invokeTool with the arguments. Each declared tool
 * goes through a last step that gives its fields an explicit optional flag.
 */
import type { Field } from '../../orm/types';
import { orvelSystemPackageId, toolCatalogContractId } from '../../system/ids';
import type { InvokeToolInput, ToolCatalogEntry } from '../catalog/entry';
import type { ContractTool } from '../types';
import { declareSystemContract, tool } from './declare';

export const TOOL_CATALOG_CONTRACT_VERSION = 1;
export const toolCatalogProviderPackageId = orvelSystemPackageId;

export interface ToolCatalogContract {
  tools: {
    listTools(input?: { query?: string; limit?: number }): Promise<{ tools: ToolCatalogEntry[] }>;
    /**
     * The entry is optional in the answer, so a caller must handle a lookup that found nothing.
     * With runnableOnly set, that includes a tool which matches but cannot be run at present.
     */
    getTool(input: {
      toolIdOrName: string;
      runnableOnly?: boolean;
    }): Promise<{ tool?: ToolCatalogEntry }>;
    /**
     * The result has no static type because it depends on the tool that ran, so the caller has to
     * narrow it.
     */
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
        inputs: { 'query?: string': 'Text query.', 'limit?: number': 'Maximum rows (up to 500).' },
        outputs: { 'tools: object[]': 'The catalog entries.' },
      }),
      tool('getTool', 'Find one tool by its id, its exact name or an unambiguous text.', {
        inputs: {
          'toolIdOrName: string': 'A tool id or name.',
          'runnableOnly?: boolean': 'Leave out matches that cannot be run.',
        },
        outputs: { 'tool?: object': 'The catalog entry, when one was found.' },
      }),
      tool('invokeTool', 'Validate the arguments and run a tool on behalf of the calling user.', {
        inputs: {
          'toolId: string': 'The catalog id of the tool.',
          'args?: object': "The tool's arguments.",
          'providerPackageId?: id': 'The preferred provider package.',
          'fallbackToDefaultProvider?: boolean':
            'Use the active provider when the preferred one is missing.',
        },
        outputs: { 'result: any': "The tool's result." },
      }),
    ].map(withOptionalSpeltOut),
  }),
);

/** Writes `optional: false` out, which other contracts leave away. */
function withOptionalSpeltOut(declared: ContractTool): ContractTool {
  // The default stands before the spread so that a field's own value wins: a field with optional
  // true keeps it, and one without the key gets false. In the reverse order every field would
  // become required.
  const spellOut = (field: Field) => ({ optional: false, ...field });
  const { inputFields, outputFields } = declared;
  // Builds a new tool with new field objects, so the declared one stays unchanged.
  return {
    ...declared,
    inputFields: inputFields.map(spellOut),
    outputFields: outputFields.map(spellOut),
  };
}
