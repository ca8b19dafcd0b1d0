/*
 * Draws the table's heading row and lets the user drag column edges. Pressing a handle records the
 * column and the pointer's position; window listeners then turn each move into a width, which goes
 * to the parent through onColumnsChange and comes back in the columns prop. Releasing or
 * cancelling the pointer ends the drag and removes the listeners. The message column has no
 * handle.
 */
import { useEffect, useState } from 'react';
import type { ColorMode } from '../../base/color-mode';
import { useLatest } from '../../base/hooks/use-latest';
import { type LogColumn, totalWidth, withWidth } from './log-columns';
import { SURFACES_BY_MODE } from './log-surfaces';

export interface ResizableTableHeaderProps {
  columns: readonly LogColumn[];
  onColumnsChange(columns: LogColumn[]): void;
  colorMode: ColorMode;
}

/** The column as it was, and the pointer, when the handle was pressed. */
type Drag = LogColumn & { startX: number };

const MIN_WIDTH_PX = 50;

export function ResizableTableHeader(props: ResizableTableHeaderProps) {
  const { columns, colorMode } = props;
  // Lets the listeners read the current props, so the effect need not attach them anew after each
  // change of width.
  const latest = useLatest(props);
  const [drag, setDrag] = useState<Drag>();
  const [hoveredKey, setHoveredKey] = useState<LogColumn['key']>();

  useEffect(() => {
    if (!drag) return;
    const resize = ({ clientX }: PointerEvent) => {
      // Counts from the press, not from the last move, so the edge meets the pointer again after a
      // stop at the minimum. A 120px column pressed at x=300 is 90px wide at x=270, and 50px at
      // x=200.
      const width = Math.max(MIN_WIDTH_PX, drag.width + clientX - drag.startX);
      latest.current.onColumnsChange(withWidth(latest.current.columns, drag.key, width));
    };
    const end = () => setDrag(undefined);
    // On the window, because the pointer easily leaves the 5px handle during a drag.
    window.addEventListener('pointermove', resize);
    window.addEventListener('pointerup', end);
    window.addEventListener('pointercancel', end);
    return () => {
      window.removeEventListener('pointermove', resize);
      window.removeEventListener('pointerup', end);
      window.removeEventListener('pointercancel', end);
    };
  }, [drag, latest]);

  function handleColor(key: LogColumn['key']): string | undefined {
    // During a drag only the dragged handle is colored, even when the pointer crosses others.
    if (drag) return drag.key === key ? '#0d6efd' : undefined;
    return hoveredKey === key ? '#dee2e6' : undefined;
  }

  return (
    <div className="border-bottom" style={{ background: SURFACES_BY_MODE[colorMode].bar }}>
      <table
        className="table table-borderless orvel-table-surface mb-0"
        style={{ tableLayout: 'fixed', width: totalWidth(columns) }}
      >
        <thead>
          <tr>
            {columns.map((column, index) => (
              <th
                key={column.key}
                scope="col"
                className={`position-relative bg-transparent small fw-semibold text-body-secondary text-truncate ${index === 0 ? 'ps-3' : ''}`}
                style={{ width: column.width }}
              >
                {column.heading}
                {column.key !== 'message' && (
                  <div
                    className="position-absolute top-0 bottom-0 end-0 border-end"
                    style={{
                      width: 5,
                      cursor: 'col-resize',
                      touchAction: 'none',
                      background: handleColor(column.key),
                    }}
                    onPointerEnter={() => setHoveredKey(column.key)}
                    onPointerLeave={() => setHoveredKey(undefined)}
                    onPointerDown={(event) => {
                      event.preventDefault(); // or the drag would select text
                      setDrag({ ...column, startX: event.clientX });
                    }}
                  />
                )}
              </th>
            ))}
          </tr>
        </thead>
      </table>
    </div>
  );
}
