/*
 * Looks up one text in several places and brings the hits into one shape that a screen can show
 * and open. Apps are matched in memory against the given catalog, while each of the
 * `SEARCH_SOURCES` is queried through its mention config. Every result carries its own `open`, so
 * the screen need not know where it came from.
 */
import {
  type MentionConfig,
  toolMentionConfig,
  userMentionConfig,
  valueTypeMentionConfig,
} from '../../mentions/mention-configs';
import type { AppCatalogEntry } from '../../navigation/apps/app-catalog';
import { goToTabPath } from '../../navigation/navigate';
import { IDENTITY_PEOPLE_PATH } from '../../navigation/routes/identity-routes';

export interface SearchSection {
  category: string;
  results: SearchResult[];
}

export interface SearchResult {
  key: string;
  icon: string;
  name: string;
  caption: string;
  open(): void;
}

interface SearchSource {
  category: string;
  /** The category in the singular. */
  caption: string;
  /**
   * Start of the route to a record: `tools` and the ID `x` give `tools/x`. It is used only when
   * the config has no `onClick`.
   */
  path: string;
  config: MentionConfig;
}

/**
 * The order here is the order of the sections on the screen, after the apps.
 */
export const SEARCH_SOURCES: readonly SearchSource[] = [
  { category: 'Tools', caption: 'Tool', path: 'tools', config: toolMentionConfig },
  { category: 'Types', caption: 'Type', path: 'peer-types', config: valueTypeMentionConfig },
  { category: 'People', caption: 'Person', path: IDENTITY_PEOPLE_PATH, config: userMentionConfig },
];

/** The sections in which the text finds something, apps first. It never fails. */
export async function searchSections(
  text: string,
  apps: readonly AppCatalogEntry[],
): Promise<SearchSection[]> {
  // The queries run side by side, and `Promise.all` keeps the order of the sources, whichever
  // answers first.
  const found = await Promise.all(SEARCH_SOURCES.map((source) => searchSource(source, text)));
  return [searchApps(apps, text), ...found].filter(({ results }) => results.length > 0);
}

async function searchSource(source: SearchSource, text: string): Promise<SearchSection> {
  const { category, caption, path, config } = source;
  // A failed query counts as no hits. Otherwise one rejection would make `Promise.all` reject and
  // lose what the other sources found.
  const records = await config.query(text).catch((error) => {
    console.error(`Search failed for ${category}:`, error);
    return [];
  });
  const results = records.map((record) => ({
    key: record.id,
    icon: config.iconClass,
    name: record.name,
    caption,
    open: () => (config.onClick ? config.onClick(record) : goToTabPath(`${path}/${record.id}`)),
  }));
  return { category, results };
}

function searchApps(apps: readonly AppCatalogEntry[], text: string): SearchSection {
  // Matches any part of a name in either case: `MAP` finds `Roadmap`.
  const isMatch = (name: string) => name.toLowerCase().includes(text.toLowerCase());
  const results = apps
    .filter(({ name, displayName, packageName }) => [name, displayName, packageName].some(isMatch))
    .map(({ path, iconClassName, displayName, kind, packageName }) => ({
      key: path,
      icon: iconClassName,
      name: displayName,
      caption: kind === 'system' ? 'System App' : packageName,
      open: () => goToTabPath(path),
    }));
  return { category: 'Apps', results };
}
