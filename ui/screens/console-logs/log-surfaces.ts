import type { ColorMode } from '../../base/color-mode';

/** The backgrounds of the list, and of the header and footer around it. */
export const SURFACES_BY_MODE: Record<ColorMode, { panel: string; bar: string }> = {
  dark: { panel: '#1a1a1a', bar: '#2a2a2a' },
  light: { panel: 'var(--orvel-surface-bg)', bar: 'var(--orvel-surface-bg)' },
};
