/*
 * Draws the small coloured labels for the level and the process of a log. Both look up their
 * colours by name and hand them to one shared badge, with a fallback for names that the maps lack,
 * so an unknown level or process still gets a label.
 */
import type { ReactNode } from 'react';

interface BadgeColors {
  background: string;
  color: string;
}

const RED = { background: '#dc3545', color: '#fff' };
const AMBER = { background: '#ffc107', color: '#000' };
const CYAN = { background: '#0dcaf0', color: '#000' };
const GREY = { background: '#6c757d', color: '#fff' };
const MAGENTA = { background: '#d946ef', color: '#000' };
const LIGHT_BLUE = { background: '#61dafb', color: '#000' };

/**
 * Also the look of the level "log", which has no entry of its own in the map.
 */
const PLAIN_LEVEL = { colors: GREY, icon: 'bi-chat-left-text' };
const LOOKS_BY_LEVEL = new Map([
  ['error', { colors: RED, icon: 'bi-x-circle-fill' }],
  ['warn', { colors: AMBER, icon: 'bi-exclamation-triangle-fill' }],
  ['info', { colors: CYAN, icon: 'bi-info-circle-fill' }],
  ['debug', { colors: GREY, icon: 'bi-bug-fill' }],
]);

/** "renderer" and "main" are what older versions called the window and the host. */
const COLORS_BY_PROCESS = new Map([
  ['ui', CYAN],
  ['renderer', CYAN],
  ['host', MAGENTA],
  ['main', MAGENTA],
]);

export function LevelBadge({ level }: { level: string }) {
  const { colors, icon } = LOOKS_BY_LEVEL.get(level) ?? PLAIN_LEVEL;
  return (
    <LogBadge colors={colors}>
      <i className={`bi ${icon} me-1`} aria-hidden />
      {level}
    </LogBadge>
  );
}

export function ProcessBadge({ process, isOnCard }: { process: string; isOnCard?: boolean }) {
  // Counts only for a process without an entry in the map: "phone" is light blue on a card and
  // grey elsewhere, while "host" is magenta in both.
  const otherColors = isOnCard && process === 'phone' ? LIGHT_BLUE : GREY;
  return <LogBadge colors={COLORS_BY_PROCESS.get(process) ?? otherColors}>{process}</LogBadge>;
}

function LogBadge({ colors, children }: { colors: BadgeColors; children: ReactNode }) {
  return (
    <span className="badge fw-medium" style={{ ...colors, fontSize: '0.6875rem' }}>
      {children}
    </span>
  );
}
