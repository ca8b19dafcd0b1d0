/*
 * Defines a fixed set of commands for search, tabs and the home screen, and puts them into the
 * command registry. On the way each action is wrapped so that the palette closes before it runs,
 * however the command is started. Registration has to come before `initializeCommandPalette`, or
 * the shortcuts stay unbound.
 */
import { goToTabPath } from '../navigation/navigate';
import {
  closeCurrentTab,
  switchToNextTab,
  switchToPreviousTab,
} from '../navigation/tabs/tab-actions';
import { PRIMARY_MODIFIER } from './command-keys';
import { afterClosingPalette, type PaletteCommand, registerCommand } from './commands';

const COMMANDS: PaletteCommand[] = [
  {
    id: 'search',
    label: 'Search Everything',
    description: 'Search across all content',
    shortcut: `${PRIMARY_MODIFIER}+K`,
    iconClassName: 'bi-search',
    category: 'Navigation',
    action: () => goToTabPath('search'),
  },
  {
    id: 'close-tab',
    label: 'Close Tab',
    description: 'Close the current tab',
    shortcut: `${PRIMARY_MODIFIER}+W`,
    iconClassName: 'bi-x',
    category: 'Tabs',
    // The timeout moves the work to a later task: the palette has been told to close and the
    // current key or click has been dealt with before the tab changes.
    action: () => setTimeout(closeCurrentTab),
  },
  {
    id: 'next-tab',
    label: 'Next Tab',
    description: 'Switch to next tab',
    shortcut: 'Ctrl+Tab',
    iconClassName: 'bi-arrow-right',
    category: 'Tabs',
    action: () => setTimeout(switchToNextTab),
  },
  {
    id: 'previous-tab',
    label: 'Previous Tab',
    description: 'Switch to previous tab',
    shortcut: 'Ctrl+Shift+Tab',
    iconClassName: 'bi-arrow-left',
    category: 'Tabs',
    action: () => setTimeout(switchToPreviousTab),
  },
  {
    id: 'go-home',
    label: 'Go Home',
    description: 'Show the app launcher',
    shortcut: `${PRIMARY_MODIFIER}+H`,
    iconClassName: 'bi-grid-3x3-gap',
    category: 'Navigation',
    action: () => goToTabPath(''),
  },
];

export function registerBuiltInCommands(): void {
  for (const command of COMMANDS) {
    // Registers a copy, so the entries of `COMMANDS` keep their bare actions. A second call would
    // replace the commands by id and not wrap an action twice.
    registerCommand({ ...command, action: afterClosingPalette(command.action) });
  }
}
