/*
 * Lists the stored tools, highest ID first, with a search by name and a link to each tool's
 * details. `ListScreen` is given the table, the order, the filter and the row renderer.
 */
import { type Tool, Tools } from '../../../sdk/data/tools/tools';
import { cutBetweenMentions } from '../../../sdk/mentions/cut';
import { getIconClassName } from '../../../sdk/orm/table/table';
import type { DataFilter } from '../../../sdk/orm/types';
import { ListScreen } from '../../components/lists/list-screen';
import { RecordRow } from '../records/record-row';

const BY_ID_DESCENDING = ['-toolId'];
const EXCERPT_MAX_LENGTH = 500;

export function ToolList() {
  const table = Tools();
  return (
    <ListScreen
      table={table}
      sortBy={BY_ID_DESCENDING}
      getFilter={matchingName}
      placeholderName="tools"
      renderItem={(tool) => (
        <RecordRow
          icon={getIconClassName(table)}
          name={tool.name}
          path={`tools/${tool.toolId}`}
          summary={excerptOf(tool)}
        />
      )}
    />
  );
}

function matchingName(text: string): DataFilter {
  // Blank text gives an empty filter, which sets no condition.
  return text.trim() ? { name: { $matchWords: text.trim() } } : {};
}

function excerptOf({ usageDescription, detailedDescription }: Tool): string {
  // Dropping empty parts first means that the rule appears only between two texts.
  const whole = [usageDescription, detailedDescription].filter(Boolean).join('\n\n---\n\n');
  // The separator counts too: 300 and 195 characters with its 7 make 502, so the text is cut.
  // Exactly 500 stays whole.
  return whole.length > EXCERPT_MAX_LENGTH
    ? `${cutBetweenMentions(whole, EXCERPT_MAX_LENGTH)}...`
    : whole;
}
