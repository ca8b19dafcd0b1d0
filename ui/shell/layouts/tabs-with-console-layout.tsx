/*
 * Places the operator console beside or below the tabs, with a divider between them while the
 * console is open and not maximized. The stored console state decides dock, size and visibility. A
 * drag only changes a local size, and the stored one is written when the divider reports the end.
 */
import { useState } from 'react';
import { APP_SHELL_HEIGHT } from '../../base/app-shell-height';
import { classNames } from '../../base/class-names';
import { useObservable } from '../../base/hooks/use-observable';
import { isDesktop } from '../../base/window-size';
import { Icon } from '../../components/icon';
import {
  type ConsoleDock,
  openConsole,
  setConsoleSize,
  useConsolePanelState,
} from '../../shell-state/operator-console';
import { TabsLayoutInternal } from '../tabs/tabs-layout';
import { ConsoleDivider, MIN_PANE_PX } from './console-divider';
import { useConsoleColors } from './console-theme';
import { OperatorConsolePanel } from './operator-console-panel';

/** The parts keep their order and the style sheet turns them, so that docking rebuilds no screen. */
export function TabsWithConsoleLayout() {
  const state = useConsolePanelState();
  const { expanded, dock, maximized } = state;
  const [isWide] = useObservable(isDesktop);
  // Undefined means that no drag is under way, and then the stored size counts.
  const [draggedSize, setDraggedSize] = useState<number>();
  // The left and right docks share one width, while the bottom dock has its own height.
  const sizeName = dock === 'bottom' ? 'bottomHeight' : 'sideWidth';
  const size = draggedSize ?? state[sizeName];
  // A size that was chosen in a larger window must not push the tabs out of a smaller one.
  const limit = isWide || dock === 'bottom' ? `100% - ${MIN_PANE_PX}px` : '40%';
  // CSS takes the smaller value: 300 px stored, in a layout 400 px high with the console at the
  // bottom, shows as 280 px.
  const flex = maximized ? 1 : `0 0 min(${size}px, ${limit})`;

  function storeSize(newSize: number): void {
    setConsoleSize({ [sizeName]: newSize });
    // Without this the finished drag would go on hiding the stored size, even after a change of
    // dock.
    setDraggedSize(undefined);
  }

  // A maximized console hides the tabs but leaves them mounted, so their screens keep their state.
  return (
    <div
      className={classNames(
        'orvel-console-layout',
        draggedSize !== undefined && 'user-select-none',
      )}
      data-dock={dock}
      style={{ height: APP_SHELL_HEIGHT, ...useConsoleColors() }}
    >
      <div className="orvel-fill" hidden={expanded && maximized}>
        <TabsLayoutInternal fillContainer />
      </div>
      {expanded && !maximized && (
        <ConsoleDivider dock={dock} size={size} onDrag={setDraggedSize} onResize={storeSize} />
      )}
      {expanded ? (
        <div className="overflow-hidden" style={{ flex }}>
          <OperatorConsolePanel />
        </div>
      ) : (
        <CollapsedConsole dock={dock} />
      )}
    </div>
  );
}

function CollapsedConsole({ dock }: { dock: ConsoleDock }) {
  const label = 'Open Console (Ctrl+`)';
  return (
    <button
      type="button"
      className="orvel-console-strip"
      title={label}
      aria-label={label}
      onClick={openConsole}
    >
      <Icon name="bi-terminal" />
      {dock === 'bottom' && 'Console'}
      <Icon name={dock === 'bottom' ? 'bi-chevron-up' : 'bi-chevron-left'} />
    </button>
  );
}
