/*
 * Gives each menu role its label, shortcut and action. Where the protocol has a suitable call, the
 * action sends it or goes through the window functions of frame. Editing and zoom are played to
 * the page as key presses instead. The page is an argument of every action, so one table serves
 * all windows.
 */
import type { DrawnCommand } from '../page/messages';
import type { MenuRole } from '../types';
import { setBounds, toggleFullScreen, toggleWindowState } from './frame';
import type { LockedPage } from './locked-page';

/**
 * The picked fields are what the page draws, whereas act stays with the host.
 */
interface StandardItem extends Pick<DrawnCommand, 'label' | 'shortcut' | 'isShortcutNative'> {
  act(page: LockedPage): Promise<unknown>;
}

const IS_MAC = process.platform === 'darwin';
const COMMAND = IS_MAC ? 'Cmd' : 'Ctrl';
/**
 * The protocol takes modifiers as bits, 2 for Ctrl, 4 for Meta and 8 for Shift, so a combination
 * is their sum.
 */
const COMMAND_MODIFIER = IS_MAC ? 4 : 2;
const SHIFT_MODIFIER = 8;

export const STANDARD_ITEMS: Record<MenuRole, StandardItem> = {
  undo: editing('Undo', 'Z', 'undo'),
  redo: editing('Redo', 'Shift+Z', 'redo'),
  cut: editing('Cut', 'X', 'cut'),
  copy: editing('Copy', 'C', 'copy'),
  paste: editing('Paste', 'V', 'paste'),
  selectAll: editing('Select All', 'A', 'selectAll'),
  reload: {
    label: 'Reload',
    shortcut: `${COMMAND}+R`,
    act: ({ session }) => session.send('Page.reload'),
  },
  forceReload: {
    label: 'Force Reload',
    shortcut: `${COMMAND}+Shift+R`,
    act: ({ session }) => session.send('Page.reload', { ignoreCache: true }),
  },
  toggleDevTools: {
    label: 'Toggle Developer Tools',
    shortcut: `${COMMAND}+Shift+I`,
    act: toggleDevTools,
  },
  resetZoom: zooming('Reset Zoom', '0', { code: 'Digit0', keyCode: 48, macKeyCode: 29 }),
  zoomIn: zooming('Zoom In', '=', { code: 'Equal', keyCode: 187, macKeyCode: 24 }),
  zoomOut: zooming('Zoom Out', '-', { code: 'Minus', keyCode: 189, macKeyCode: 27 }),
  toggleFullScreen: {
    label: 'Toggle Full Screen',
    shortcut: IS_MAC ? 'Ctrl+Cmd+F' : 'F11',
    act: toggleFullScreen,
  },
  minimize: {
    label: 'Minimize',
    shortcut: `${COMMAND}+M`,
    act: (page) => setBounds(page, { windowState: 'minimized' }),
  },
  zoom: { label: 'Zoom', act: (page) => toggleWindowState(page, 'maximized') },
  close: {
    label: 'Close',
    act: ({ browser }) =>
      browser.pipe.root.send('Target.closeTarget', { targetId: browser.windowTargetId }),
  },
};

/** An editing command, with its keys: some editors follow only these. */
function editing(label: string, keys: string, command: string): StandardItem {
  // "Shift+Z" leaves the key "Z", and the difference between the two adds Shift: 2 + 8 = 10, or 4
  // + 8 = 12 on a Mac. This works only while the key is a single character at the end.
  const key = keys.slice(-1);
  const modifiers = COMMAND_MODIFIER + (keys === key ? 0 : SHIFT_MODIFIER);
  // A capital letter's character code is also its Windows virtual key code, 90 for "Z", so keys
  // must be given in capitals.
  const press = { key, modifiers, windowsVirtualKeyCode: key.charCodeAt(0) };
  return pressing(label, keys, press, [command]);
}

/** The browser's own zoom: there is no call for it, and a style's is not the same. */
function zooming(
  label: string,
  key: string,
  { code, keyCode, macKeyCode }: { code: string; keyCode: number; macKeyCode: number },
): StandardItem {
  // Only the native code depends on the platform; the Windows code is sent everywhere.
  return pressing(label, key, {
    key,
    code,
    modifiers: COMMAND_MODIFIER,
    windowsVirtualKeyCode: keyCode,
    nativeVirtualKeyCode: IS_MAC ? macKeyCode : keyCode,
  });
}

function pressing(label: string, keys: string, press: object, commands?: string[]): StandardItem {
  return {
    label,
    shortcut: `${COMMAND}+${keys}`,
    isShortcutNative: true,
    async act({ session }) {
      // The editing commands go with the key's press alone, and zooming has none. Waiting for the
      // press to be answered keeps the release behind it.
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press, commands });
      await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press });
    },
  };
}

async function toggleDevTools({ browser }: LockedPage): Promise<void> {
  const { root } = browser.pipe;
  const window = { targetId: browser.windowTargetId };
  // A target id in the answer means that the tools are open, so that target is closed; without one
  // they are opened.
  const { targetId } = await root.send('Target.getDevToolsTarget', window);
  if (targetId) await root.send('Target.closeTarget', { targetId });
  else await root.send('Target.openDevTools', window);
}
