/*
 * Draws a centered logo and one button that opens the command palette, with the palette's shortcut
 * shown beside the words.
 */
import { LOGO_URL } from '../../base/start-up-logo';
import { Icon } from '../../components/icon';
import { KeyCap } from '../../components/key-cap';
import { PALETTE_SHORTCUT_TEXT } from '../../shell-state/command-keys';
import { openCommandPalette } from '../../shell-state/commands';

/** The content of the first tab: the way to every app. */
export function Launcher() {
  // The empty `alt` marks the logo as decoration, so screen readers pass over it. The key cap only
  // displays the shortcut; no key is listened for here.
  return (
    <div className="h-100 d-flex flex-column align-items-center justify-content-center gap-4 pb-5">
      <img src={LOGO_URL} alt="" width={72} height={72} />
      <button
        type="button"
        className="btn orvel-apps-ghost rounded-pill d-flex align-items-center gap-3 px-4 py-2"
        onClick={openCommandPalette}
      >
        <Icon name="bi-search" />
        Find an app
        <span className="orvel-keyboard-hint small">
          <KeyCap name={PALETTE_SHORTCUT_TEXT} />
        </span>
      </button>
    </div>
  );
}
