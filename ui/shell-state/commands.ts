// The commands of the palette, and whether it is open. Nothing here is stored.
import { observable } from '../../sdk/events/observable';

export interface PaletteCommand {
  id: string;
  label: string;
  description?: string;
  /** The keys to show, such as "Ctrl+Tab". They work if the command is registered when the keys are bound. */
  shortcut?: string;
  iconClassName?: string;
  category?: string;
  action(): void;
  /** A command that is not available is neither listed nor found. */
  isAvailable?(): boolean;
}

export const isCommandPaletteOpen = observable(false);
/** The text typed into the palette, once the typing has paused. */
export const commandSearchQuery = observable('');

const commandsById = new Map<string, PaletteCommand>();

/** A command with a known id takes the place of the earlier one. */
export function registerCommand(command: PaletteCommand): void {
  commandsById.set(command.id, command);
}

export function unregisterCommand(id: string): void {
  commandsById.delete(id);
}

export function getCommand(id: string): PaletteCommand | undefined {
  return commandsById.get(id);
}

export function getAllCommands(): PaletteCommand[] {
  return [...commandsById.values()].filter((command) => command.isAvailable?.() ?? true);
}

export function searchCommands(query: string): PaletteCommand[] {
  if (!query.trim()) return getAllCommands();
  const wanted = query.toLowerCase();
  return getAllCommands().filter(({ label, description, category }) =>
    [label, description, category].some((text) => text?.toLowerCase().includes(wanted)),
  );
}

export function executeCommand(id: string): void {
  commandsById.get(id)?.action();
}

export function openCommandPalette(): void {
  setPaletteOpen(true);
}

export function closeCommandPalette(): void {
  setPaletteOpen(false);
}

export function toggleCommandPalette(): void {
  setPaletteOpen(!isCommandPaletteOpen());
}

/** The action of a command that wants the palette out of the way first. */
export function afterClosingPalette(action: () => void): () => void {
  return () => {
    closeCommandPalette();
    action();
  };
}

function setPaletteOpen(isOpen: boolean): void {
  isCommandPaletteOpen(isOpen);
  commandSearchQuery('');
}
