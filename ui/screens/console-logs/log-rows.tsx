import { type ReactNode, type RefObject, useRef } from 'react';
import type { ConsoleLog } from '../../../sdk/logging/console-logs-table';
import type { ColorMode } from '../../base/color-mode';
import { LogBlock } from './log-block';
import { type LogColumn, totalWidth } from './log-columns';
import { LogDisplay } from './log-display';
import { MobileLogCard } from './mobile-log-card';

export interface LogRowsProps {
  rows: readonly ConsoleLog[];
  /** The columns of the table. When absent, the rows are cards. */
  columns?: readonly LogColumn[];
  colorMode: ColorMode;
  scrollArea: RefObject<Element | null>;
}

const BLOCK_SIZE = 50;
const USUAL_ROW_HEIGHT_PX = 38;
const USUAL_CARD_HEIGHT_PX = 64;

const TABLE_STYLE = {
  tableLayout: 'fixed',
  '--bs-table-bg': 'transparent',
  '--bs-table-color': 'var(--bs-body-color)',
  '--bs-table-border-color': 'rgba(var(--bs-body-color-rgb), 0.1)',
} as const;

/** In blocks: one long table would be laid out whole for each new row. */
export function LogRows({ rows, columns, colorMode, scrollArea }: LogRowsProps) {
  const blocksByNumber = useBlocks(rows);
  const rowHeight = columns ? USUAL_ROW_HEIGHT_PX : USUAL_CARD_HEIGHT_PX;

  function draw(block: readonly ConsoleLog[]): ReactNode {
    if (!columns) {
      return block.map((log) => <MobileLogCard key={log.logId} log={log} colorMode={colorMode} />);
    }
    return (
      <table
        className="table table-hover mb-0"
        style={{ ...TABLE_STYLE, width: totalWidth(columns) }}
      >
        <tbody>
          {block.map((log) => (
            <LogDisplay key={log.logId} log={log} columns={columns} />
          ))}
        </tbody>
      </table>
    );
  }

  return (
    <div>
      {[...blocksByNumber].map(([number, block]) => (
        <LogBlock
          key={number}
          scrollArea={scrollArea}
          estimatedHeightPx={block.length * rowHeight}
          draw={() => draw(block)}
        />
      ))}
    </div>
  );
}

/** Counted from one fixed row, so that rows added at either end move no other into a new block. */
function useBlocks(rows: readonly ConsoleLog[]): Map<number, ConsoleLog[]> {
  const origin = useRef<ConsoleLog>(undefined);
  if (!origin.current || !rows.includes(origin.current)) origin.current = rows[0];
  const originIndex = origin.current ? rows.indexOf(origin.current) : 0;
  const blocksByNumber = new Map<number, ConsoleLog[]>();
  for (
    let start = (originIndex % BLOCK_SIZE) - BLOCK_SIZE;
    start < rows.length;
    start += BLOCK_SIZE
  ) {
    const block = rows.slice(Math.max(0, start), start + BLOCK_SIZE);
    if (block.length > 0) blocksByNumber.set((start - originIndex) / BLOCK_SIZE, block);
  }
  return blocksByNumber;
}
