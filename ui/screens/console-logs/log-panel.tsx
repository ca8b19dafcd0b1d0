/*
 * Lays out the log list: a resizable header over table rows in a wide window, cards alone in a
 * narrow one. The dragged column widths are kept here, fitted to the measured panel width and
 * passed to both header and rows, which keeps the two aligned. The scroll area is a reversed flex
 * column, so its first child sits at the bottom, and scrolling up leads to older rows and asks the
 * feed for more.
 */
import { type RefObject, type UIEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { ColorMode } from '../../base/color-mode';
import { useObservable } from '../../base/hooks/use-observable';
import { isDesktop } from '../../base/window-size';
import { LoadingIndicator } from '../../components/loading-indicator';
import { DEFAULT_COLUMNS, fitColumns, SCROLL_BAR_ROOM_PX, totalWidth } from './log-columns';
import { LogRows } from './log-rows';
import { SURFACES_BY_MODE } from './log-surfaces';
import { ResizableTableHeader } from './resizable-table-header';
import type { useLogFeed } from './use-log-feed';

export interface LogPanelProps
  extends Pick<ReturnType<typeof useLogFeed>, 'rows' | 'status' | 'loadOlder'> {
  colorMode: ColorMode;
  /**
   * The caller owns this ref; the panel only attaches it to the scrolling element.
   */
  scrollArea: RefObject<HTMLDivElement | null>;
}

const LOAD_OLDER_WITHIN_PX = 300;

/** The rows, newest at the bottom: a table in a wide window, cards in a narrow one. */
export function LogPanel(props: LogPanelProps) {
  const { rows, status, colorMode, scrollArea, loadOlder } = props;
  const [isWide] = useObservable(isDesktop);
  const panel = useRef<HTMLDivElement>(null);
  const panelWidth = useWidth(panel);
  // A change of panel width refits from this state and does not write to it, so narrowing the
  // window loses no dragged width.
  const [draggedColumns, setDraggedColumns] = useState(DEFAULT_COLUMNS);
  const columns = useMemo(
    () => fitColumns(draggedColumns, panelWidth),
    [draggedColumns, panelWidth],
  );

  function handleScroll({ currentTarget: area }: UIEvent): void {
    // In a reversed column scrollTop is 0 at the bottom and negative above it, hence Math.abs.
    // With a scrollHeight of 2000, a clientHeight of 600 and a scrollTop of -1200, 200px remain,
    // which is under 300, so older rows load.
    const distanceToOldest = area.scrollHeight - area.clientHeight - Math.abs(area.scrollTop);
    // Every scroll event near the oldest end gets here, so loadOlder has to bear repeated calls.
    if (distanceToOldest < LOAD_OLDER_WITHIN_PX) loadOlder();
  }

  return (
    <div
      ref={panel}
      className="flex-grow-1 overflow-x-auto overflow-y-hidden"
      style={{
        flexBasis: 0,
        background: SURFACES_BY_MODE[colorMode].panel,
        fontSize: '0.875rem',
      }}
    >
      <div
        className="d-flex flex-column h-100"
        style={{ minWidth: isWide ? totalWidth(columns) + SCROLL_BAR_ROOM_PX : undefined }}
      >
        {isWide && (
          <ResizableTableHeader
            columns={columns}
            onColumnsChange={setDraggedColumns}
            colorMode={colorMode}
          />
        )}
        <div
          ref={scrollArea}
          className="d-flex flex-column-reverse flex-grow-1 overflow-x-hidden overflow-y-auto"
          role="log"
          aria-live="off"
          onScroll={handleScroll}
        >
          {rows.length === 0 && status === 'ended' && <NoLogs />}
          <LogRows rows={rows} columns={isWide ? columns : undefined} colorMode={colorMode} />
          <div
            className="flex-shrink-0 text-center small text-body-secondary"
            style={OLDEST_END_STYLE}
          >
            {status === 'loading' && <LoadingIndicator />}
            {status === 'ended' && <i className="d-block p-2">beginning of logs</i>}
          </div>
        </div>
      </div>
    </div>
  );
}

/** Keeps the browser from holding the view on this element, or each new page would ask for the next. */
const OLDEST_END_STYLE = { height: 36, overflowAnchor: 'none' } as const;

function NoLogs() {
  return (
    <div className="my-auto text-center text-body-secondary">
      <i className="bi bi-inbox d-block display-5" aria-hidden />
      No logs found
    </div>
  );
}

/**
 * The width is 0 in the first render. The layout effect measures before the browser paints, so
 * columns fitted to 0 are not seen.
 */
function useWidth(element: RefObject<Element | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    // A hidden tab has no width, and keeps the one that it had.
    const measure = () => setWidth((last) => element.current?.clientWidth || last);
    measure();
    const resizes = new ResizeObserver(measure);
    if (element.current) resizes.observe(element.current);
    return () => resizes.disconnect();
  }, [element]);
  return width;
}
