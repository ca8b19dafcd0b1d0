/*
 * Draws the operator console: a header with buttons for docking, maximizing and collapsing, and a
 * body below it. The panel keeps no state of its own. Each button calls a setter of the shared
 * console state, and the panel is drawn again from what `useConsolePanelState` returns.
 */
import type { ComponentProps } from 'react';
import { Icon } from '../../components/icon';
import {
  setConsoleDock,
  setConsoleMaximized,
  toggleConsole,
  useConsolePanelState,
} from '../../shell-state/operator-console';
import { useConsoleColors } from './console-theme';

/**
 * `as const` keeps each `dock` a literal, as `setConsoleDock` takes a dock and not just a string.
 * An `icon` may carry a further class after its name.
 */
const DOCKS = [
  { dock: 'left', icon: 'bi-layout-sidebar-inset' },
  { dock: 'bottom', icon: 'bi-layout-sidebar-inset-reverse orvel-turned' },
  { dock: 'right', icon: 'bi-layout-sidebar-inset-reverse' },
] as const;

/**
 * The dock buttons are disabled while the console is maximized.
 */
export function OperatorConsolePanel() {
  const { dock: current, maximized } = useConsolePanelState();
  return (
    <section className="orvel-console" style={useConsoleColors()} aria-label="Operator Console">
      <header>
        <span className="d-flex gap-2 me-auto overflow-hidden">
          <Icon name="bi-terminal" />
          Console
        </span>
        {DOCKS.map(({ dock, icon }) => (
          <HeaderButton
            key={dock}
            label={`Dock ${dock}`}
            icon={icon}
            aria-pressed={dock === current}
            disabled={maximized}
            onClick={() => setConsoleDock(dock)}
          />
        ))}
        <span className="vr m-2" />
        <HeaderButton
          label={maximized ? 'Restore' : 'Maximize'}
          icon={maximized ? 'bi-fullscreen-exit' : 'bi-arrows-fullscreen'}
          onClick={() => setConsoleMaximized(!maximized)}
        />
        <HeaderButton label="Collapse (Ctrl+`)" icon="bi-x-lg" onClick={toggleConsole} />
      </header>
      <div className="orvel-console-body">
        <Icon name="bi-terminal" className="fs-3" />
        Operator Console
      </div>
    </section>
  );
}

function HeaderButton({
  label,
  icon,
  ...props
}: { label: string; icon: string } & ComponentProps<'button'>) {
  // The caller's properties are spread last, so they would override the title, the label or even
  // the type set here.
  return (
    <button type="button" title={label} aria-label={label} {...props}>
      <Icon name={icon} />
    </button>
  );
}
