/*
 * Lists the facts about a tool, then its descriptions as Markdown. Values from the catalog entry
 * come first; where they are absent, the stored tool or a word such as `Unavailable` fills in, so
 * the list keeps its terms even without an entry.
 */
import type { ToolAvailability } from '../../../sdk/contracts/catalog/entry';
import { getAccessLevelLabel } from '../../../sdk/system/levels';
import { abridged } from '../../base/abridged';
import { TermList } from '../../components/term-list';
import { MarkdownWithMentions } from '../../mentions/markdown-with-mentions';
import type { ToolProps } from './tool-details';

export function ToolInfo({ tool, entry }: ToolProps) {
  // Undefined if any link of the chain is missing. It is compared with undefined below, so that a
  // level of 0 would still be shown.
  const level = entry?.access?.accessLevel;
  return (
    <>
      <TermList
        valuesByTerm={{
          ID: tool.toolId,
          Aliases: entry ? entry.aliases.join(', ') : tool.toolId,
          Contract: contractOf({ tool, entry }),
          Member: entry?.target?.toolName ?? tool.toolName ?? tool.name,
          Provider: entry?.provider?.activePackageId ?? 'Unavailable',
          Dispatch: entry ? dispatchOf(entry.availability) : 'Host catalog unavailable',
          'Live access':
            level === undefined ? 'Unavailable' : `${getAccessLevelLabel(level)} (${level})`,
        }}
      />
      <MarkdownWithMentions content={abridged((entry ?? tool).usageDescription)} />
      {tool.detailedDescription && (
        <MarkdownWithMentions content={abridged(tool.detailedDescription)} />
      )}
    </>
  );
}

/**
 * The entry's target goes before the stored contract. An ID `c` with version `2` reads `c@2`.
 */
function contractOf({ tool, entry }: ToolProps): string {
  if (entry?.target) return `${entry.target.contractId}@${entry.target.version}`;
  return tool.contractId ? `${tool.contractId}@${tool.contractVersion}` : 'Unresolved';
}

function dispatchOf(availability: ToolAvailability): string {
  const { dispatch } = availability;
  // Some kinds of availability carry no message; the `in` test finds those that do and narrows the
  // type.
  return 'message' in availability ? `${dispatch}: ${availability.message}` : dispatch;
}
