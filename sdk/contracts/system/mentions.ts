/*
 * Declares the contract that finds records to mention and turns stored references back into live
 * titles. The picker sends what was typed to search and gets ranked records; a document passes its
 * {kind, id} references to resolve. The observables tell a client when to ask again and which
 * characters open the picker.
 */
import { mentionsContractId, orvelSystemPackageId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, readOnly, tool } from './declare';

export const MENTIONS_CONTRACT_VERSION = 1;
export const MENTIONS_SEARCH_MAX = 50;
/**
 * A document with 450 references needs three calls, of 200, 200 and 50.
 */
export const MENTIONS_RESOLVE_MAX_REFS = 200;
export const mentionsProviderPackageId = orvelSystemPackageId;

/**
 * In triggers, value stands after the spread so that a list of strings takes precedence over what
 * readOnly builds from "object".
 */
export const getMentionsContractDefinition = declareSystemContract(
  mentionsContractId,
  MENTIONS_CONTRACT_VERSION,
  () => ({
    name: 'System Mentions',
    description:
      'Find records to mention, and resolve orvel://<kind>/<id> links to their live titles, in every group the user is in.',
    tools: [searchTool(), resolveTool()],
    observables: [
      readOnly('changes', 'number', 'Changes whenever a mentionable record may have changed.'),
      {
        ...readOnly(
          'triggers',
          'object',
          'The characters that open the picker: "@" and "<", then each trigger that a mention source declares.',
        ),
        value: { type: 'string', isArray: true },
      },
    ],
  }),
);

function searchTool(): ContractTool {
  return tool(
    'search',
    'Find people, and the records that packages declare as mention sources, whose titles contain the words. Text that is a record id finds that record, of any kind.',
    {
      inputs: {
        'text: string': 'The words to find, in any order.',
        'trigger?: string':
          'What opened the picker: "<" everything (the default), "@" people, "#" the sources that declare it.',
        'kinds?: string[]': 'Only these kinds, matched exactly.',
        'kindFilter?: string':
          'What was typed before a colon: only the kinds it names, by kind or label, singular or plural. Read as words when it names none.',
        'groupId?: id': "The document's group, whose records come first.",
        'limit?: number': `10 by default, at most ${MENTIONS_SEARCH_MAX}.`,
      },
      outputs: { 'results: object[]': 'The matching records, best first.' },
    },
  );
}

/**
 * Results keep the order of refs, so a caller can pair them by index; a reference found nowhere
 * still has its result, with no places. With nearest, one place no longer means that the record is
 * in one group only.
 */
function resolveTool(): ContractTool {
  return tool(
    'resolve',
    'Look up where mentioned records are, with their live titles and status. A record in several groups gives each place.',
    {
      inputs: {
        'refs: object[]': `The mentions as {kind, id}, at most ${MENTIONS_RESOLVE_MAX_REFS}. The kind "ref" means any kind.`,
        'groupId?: id': 'The group of the document they are in.',
        'nearest?: boolean': "Stop at the first place found, the document's group first.",
      },
      outputs: { 'results: object[]': 'Each reference with the places where it was found.' },
    },
  );
}
