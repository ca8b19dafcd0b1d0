/*
 * Loads one tool by its ID and shows it under two tabs. `RecordLoader` gets the details and covers
 * the case of an unknown ID; `ToolScreen` then hands the same stored tool and optional catalog
 * entry to both tabs.
 */
import type { ToolCatalogEntry } from '../../../sdk/contracts/catalog/entry';
import type { Tool } from '../../../sdk/data/tools/tools';
import { getToolDetails } from '../../clients/tool-catalog';
import { Icon } from '../../components/icon';
import { ScreenTabBody, Tabs } from '../../components/tabs';
import { RecordLoader } from '../records/record-loader';
import { ToolInfo } from './tool-info';
import { ToolSchema } from './tool-schema';

export interface ToolProps {
  tool: Tool;
  /** Absent when the host's catalog could not be asked. */
  entry?: ToolCatalogEntry;
}

/**
 * The key makes React mount a new loader for another ID, so nothing of the previous tool lingers.
 */
export function ToolDetails({ toolId }: { toolId: string }) {
  return (
    <RecordLoader
      key={toolId}
      load={() => getToolDetails(toolId)}
      titleOf={(details) => nameOf(details) || 'Tool'}
      notFoundText="Tool not found"
      list={{ route: 'tools', label: 'Tools' }}
    >
      {(details) => <ToolScreen {...details} />}
    </RecordLoader>
  );
}

function ToolScreen(details: ToolProps) {
  // The keys become the tab names, in this order. A component added here has to accept
  // `ToolProps`.
  const tabs = Object.entries({ Info: ToolInfo, Schema: ToolSchema }).map(([name, Content]) => ({
    name,
    content: (
      <ScreenTabBody>
        <Content {...details} />
      </ScreenTabBody>
    ),
  }));
  return (
    <>
      <h2 className="h4 d-flex gap-2 mb-3 text-break">
        <Icon name="bi-tools" />
        {nameOf(details)}
      </h2>
      <Tabs tabs={tabs} contentClassName="mt-3" />
    </>
  );
}

function nameOf({ tool, entry }: ToolProps): string {
  // With `||` an empty name in the catalog falls back to the stored one as well, which `??` would
  // not do.
  return entry?.name || tool.name;
}
