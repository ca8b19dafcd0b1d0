/*
 * Turns key presses into palette actions and commands. Shortcut texts and keyboard events are both
 * reduced to a chord, a lower-case string such as `ctrl+tab`, and a command runs when the two are
 * equal. The map from chords to command ids is filled when the palette is initialized and emptied
 * when it is destroyed.
 */
import {
  closeCommandPalette,
  executeCommand,
  getAllCommands,
  isCommandPaletteOpen,
  toggleCommandPalette,
} from './commands';

const isApplePlatform = /Mac|iPod|iPhone|iPad/.test(window.navigator.userAgent);

export const PRIMARY_MODIFIER = isApplePlatform ? 'Cmd' : 'Ctrl';
/** The palette's own keys, as a hint shows them. */
export const PALETTE_SHORTCUT_TEXT = isApplePlatform ? '⌘K' : 'Ctrl+K';

const PALETTE_CHORD = shortcutToChord(`${PRIMARY_MODIFIER}+K`);

const commandIdsByChord = new Map<string, string>();

/** Binds the shortcuts of the commands that are registered by now. */
export function initializeCommandPalette(): void {
  // Calling this again is allowed: the map is rebuilt, and the browser ignores a listener that is
  // already added.
  commandIdsByChord.clear();
  for (const { id, shortcut } of getAllCommands()) {
    // If two commands share a chord, the later one gets it.
    if (shortcut) commandIdsByChord.set(shortcutToChord(shortcut), id);
  }
  document.addEventListener('keydown', handleKey);
}

export function destroyCommandPalette(): void {
  document.removeEventListener('keydown', handleKey);
  commandIdsByChord.clear();
}

function handleKey(event: KeyboardEvent): void {
  const action = actionOf(eventToChord(event));
  if (!action) return;
  event.preventDefault();
  action();
}

/**
 * The palette's own chord is tested first, so it works whether the palette is open or not, and
 * takes precedence over a command with the same keys. While the palette is open, Escape is the one
 * other key handled; the rest give undefined and keep their default effect, such as typing.
 */
function actionOf(chord: string): (() => void) | undefined {
  if (chord === PALETTE_CHORD) return toggleCommandPalette;
  if (isCommandPaletteOpen()) return chord === 'escape' ? closeCommandPalette : undefined;
  const id = commandIdsByChord.get(chord);
  return id === undefined ? undefined : () => executeCommand(id);
}

function eventToChord(event: KeyboardEvent): string {
  // The modifiers come out in this fixed order, and a shortcut has to name them likewise:
  // `Ctrl+Shift+Tab` matches, but `Shift+Ctrl+Tab` would not.
  const held = (['meta', 'ctrl', 'alt', 'shift'] as const).filter((name) => event[`${name}Key`]);
  return [...held, event.key].join('+').toLowerCase();
}

function shortcutToChord(shortcut: string): string {
  return shortcut
    .toLowerCase()
    .replace('cmd', 'meta')
    .replace('command', 'meta')
    .replace(/\s/g, '');
}
