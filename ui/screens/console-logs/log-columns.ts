/**
 * Defines the columns of the log table and computes their widths. The functions return new arrays
 * and leave their input alone, since the default columns are one shared constant.
 */
export interface LogColumn {
  key: 'timestamp' | 'level' | 'process' | 'source' | 'message';
  heading: string;
  width: number;
}

export const DEFAULT_COLUMNS: readonly LogColumn[] = [
  { key: 'timestamp', heading: 'Timestamp', width: 150 },
  { key: 'level', heading: 'Level', width: 80 },
  { key: 'process', heading: 'Process', width: 100 },
  { key: 'source', heading: 'Source', width: 120 },
  { key: 'message', heading: 'Message', width: 600 },
];

export const SCROLL_BAR_ROOM_PX = 20;
const MESSAGE_MIN_WIDTH_PX = 200;

/** Gives the message what the other columns leave of the panel. */
export function fitColumns(columns: readonly LogColumn[], panelWidth: number): LogColumn[] {
  const taken = totalWidth(columns.filter(({ key }) => key !== 'message'));
  // With the default columns, 450 px are taken: a panel of 1200 px leaves 1200 - 450 - 20 = 730
  // for the message. A panel of 600 px would leave 130, so the minimum of 200 applies and the
  // table becomes wider than the panel.
  const width = Math.max(MESSAGE_MIN_WIDTH_PX, panelWidth - taken - SCROLL_BAR_ROOM_PX);
  return withWidth(columns, 'message', width);
}

export function withWidth(
  columns: readonly LogColumn[],
  key: LogColumn['key'],
  width: number,
): LogColumn[] {
  return columns.map((column) => (column.key === key ? { ...column, width } : column));
}

export function totalWidth(columns: readonly LogColumn[]): number {
  return columns.reduce((sum, { width }) => sum + width, 0);
}
