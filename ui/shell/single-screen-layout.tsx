/*
 * Draws a window that holds one fixed screen, the console logs, below a slim header with the logo,
 * a title and the color mode dropdown.
 */
import { APP_SHELL_HEIGHT } from '../base/app-shell-height';
import { LOGO_URL } from '../base/start-up-logo';
import { ColorModeDropdown } from '../components/color-mode-dropdown';
import { ConsoleLogsList } from '../screens/console-logs/console-logs-list';

const STRIP_HEIGHT_PX = 36;

/** The frame of the window around its one screen. */
export function SingleScreenLayout() {
  // `minHeight: 0` lets `main` become shorter than its content. With the flex default of `auto`, a
  // long list could push the column past `APP_SHELL_HEIGHT`.
  return (
    <div className="d-flex flex-column" style={{ height: APP_SHELL_HEIGHT }}>
      <header
        className="orvel-tab-strip d-flex flex-shrink-0 align-items-center gap-2 ps-3 pe-2 border-bottom"
        style={{ height: STRIP_HEIGHT_PX, background: 'var(--orvel-tab-strip-bg, #1a1d20)' }}
      >
        <img src={LOGO_URL} alt="Orvel" width={20} height={20} />
        <h1 className="small fw-semibold text-truncate my-0 me-auto">Console Logs</h1>
        <ColorModeDropdown />
      </header>
      <main className="d-flex flex-column flex-grow-1" style={{ minHeight: 0 }}>
        <ConsoleLogsList />
      </main>
    </div>
  );
}
