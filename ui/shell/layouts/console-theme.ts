/*
 * Supplies the console's colours for the dark and the light mode. The hook follows the colour
 * mode, picks one of two palettes with the same keys, and turns each key into a CSS property.
 */
import type { CSSProperties } from 'react';
import { colorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';

export type ConsoleTheme = typeof DARK;

const DARK = {
  bg: '#1e1e1e',
  headerBg: '#252526',
  border: '#3c3c3c',
  text: '#cccccc',
  muted: '#8c8c8c',
  hover: '#2a2d2e',
  accent: '#0d6efd',
};

const LIGHT: ConsoleTheme = {
  bg: 'var(--orvel-surface-bg)',
  headerBg: 'var(--bs-body-bg)',
  border: 'var(--orvel-surface-border)',
  text: 'var(--bs-body-color)',
  muted: 'var(--bs-secondary-color)',
  hover: 'var(--orvel-tab-hover-bg)',
  accent: 'var(--bs-link-color)',
};

export function getConsoleTheme(dark: boolean): ConsoleTheme {
  return dark ? DARK : LIGHT;
}

/** The colours as `--orvel-console-…` properties, which the style sheet reads. */
export function useConsoleColors(): CSSProperties {
  const theme = getConsoleTheme(useObservable(colorMode)[0] === 'dark');
  // The keys become part of the property names, `headerBg` giving `--orvel-console-headerBg`, so
  // renaming one here breaks the style sheet.
  return Object.fromEntries(
    Object.entries(theme).map(([role, color]) => [`--orvel-console-${role}`, color]),
  );
}
