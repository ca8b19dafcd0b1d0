// The state of the operator console. It exists in every layout, though only one shows the panel.
import { deviceVar } from '../../sdk/data/settings/persistent-var';
import { useObservable } from '../base/hooks/use-observable';
import { afterClosingPalette, registerCommand } from './commands';

export type ConsoleDock = 'bottom' | 'left' | 'right';

export interface ConsolePanelState {
  expanded: boolean;
  dock: ConsoleDock;
  /** The panel's height at the bottom, in pixels, as is `sideWidth`. */
  bottomHeight: number;
  sideWidth: number;
  maximized: boolean;
}

export const DEFAULT_CONSOLE_PANEL_STATE: ConsolePanelState = {
  expanded: false,
  dock: 'bottom',
  bottomHeight: 300,
  sideWidth: 420,
  maximized: false,
};

export const operatorConsolePanel = deviceVar('operatorConsole:panel', {
  defaultValue: DEFAULT_CONSOLE_PANEL_STATE,
});

let isInitialized = false;

export function useConsolePanelState(): ConsolePanelState {
  return { ...DEFAULT_CONSOLE_PANEL_STATE, ...useObservable(operatorConsolePanel)[0] };
}

export function toggleConsole(): void {
  overlay({ expanded: !operatorConsolePanel()?.expanded });
}

export function openConsole(): void {
  overlay({ expanded: true });
}

export function closeConsole(): void {
  overlay({ expanded: false });
}

export function setConsoleDock(dock: ConsoleDock): void {
  overlay({ dock });
}

export function setConsoleMaximized(maximized: boolean): void {
  overlay({ maximized });
}

export function setConsoleSize(
  sizes: Partial<Pick<ConsolePanelState, 'bottomHeight' | 'sideWidth'>>,
): void {
  overlay(sizes);
}

/** Installs the console's key and its command, once. */
export function initializeOperatorConsole(): void {
  if (isInitialized) return;
  isInitialized = true;
  // Looks at the key's place, not its character: many keyboards have no backquote without a modifier.
  document.addEventListener('keydown', (event) => {
    if (event.code !== 'Backquote' || !event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    toggleConsole();
  });
  registerCommand({
    id: 'toggle-operator-console',
    label: 'Toggle Console',
    description: 'Show or hide the Operator Console panel',
    shortcut: 'Ctrl+`',
    iconClassName: 'bi-terminal',
    category: 'View',
    action: afterClosingPalette(toggleConsole),
  });
}

function overlay(fields: Partial<ConsolePanelState>): void {
  operatorConsolePanel({ ...DEFAULT_CONSOLE_PANEL_STATE, ...operatorConsolePanel(), ...fields });
}
