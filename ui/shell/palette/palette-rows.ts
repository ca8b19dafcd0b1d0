/*
 * Turns a search text into the palette's rows by bringing apps and commands into one shape. Apps
 * are filtered here by their names, while commands come already searched from the shell state.
 * Each row carries its own `run`, so the palette need not know what kind it shows.
 */
import { groupBy } from '../../../sdk/util/group-by';
import type { AppCatalogEntry } from '../../navigation/apps/app-catalog';
import { goToTabPath } from '../../navigation/navigate';
import {
  afterClosingPalette,
  executeCommand,
  type PaletteCommand,
  searchCommands,
} from '../../shell-state/commands';

export interface PaletteRow {
  heading: string;
  label: string;
  detail?: string;
  iconClassName?: string;
  shortcut?: string;
  run(): void;
}

/** The rows that a text finds: apps, then commands by their category. */
export function findPaletteRows(text: string, catalog: readonly AppCatalogEntry[]): PaletteRow[] {
  const wanted = text.toLowerCase();
  const apps = catalog.filter(({ name, displayName, packageName }) =>
    [name, displayName, packageName].some((known) => known.toLowerCase().includes(wanted)),
  );
  // Puts commands of one category next to each other, so that the arrow keys walk through them
  // heading by heading.
  const commandsByHeading = groupBy(searchCommands(text).map(commandToRow), (row) => row.heading);
  // Every name contains the empty text, so without this check a blank search would list the whole
  // catalog.
  return [text.trim() ? apps.map(appToRow) : [], ...commandsByHeading.values()].flat();
}

function appToRow({
  displayName,
  kind,
  packageName,
  iconClassName,
  path,
}: AppCatalogEntry): PaletteRow {
  return {
    heading: 'Apps',
    label: displayName,
    detail: kind === 'system' ? 'System App' : packageName,
    iconClassName,
    run: afterClosingPalette(() => goToTabPath(path)),
  };
}

function commandToRow({
  id,
  category,
  label,
  description,
  iconClassName,
  shortcut,
}: PaletteCommand): PaletteRow {
  return {
    heading: category || 'Other',
    label,
    detail: description,
    iconClassName,
    shortcut,
    run: () => executeCommand(id),
  };
}
