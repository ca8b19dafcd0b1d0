import assert from 'node:assert/strict';
import { mkdir, writeFile } from 'node:fs/promises';
import type { Session } from '../../server/desktop/browser/devtools-pipe';
import { BrowserWindow } from '../../server/desktop/window/browser-window';
import { getUIWindow } from '../../server/window/registry';
import { eventually } from './eventually';

const MODIFIERS = ['Alt', 'Ctrl', 'Cmd', 'Shift'];
const KEY_CODES: Record<string, number> = { Backspace: 8, Tab: 9, Enter: 13, Alt: 18, Escape: 27 };
const TEXT_ROLES = ['StaticText', 'InlineTextBox', 'LabelText'];

/**
 * A user's hands and eyes at the real window, for a host program to give to `serveCommands`.
 * Things are found by their accessible name, which also reaches the drawn menus and boxes.
 */
export const windowCommands = {
  /** Waits until the page has loaded. */
  whenLoaded: () => eventually(() => assert.equal(browserWindow().isLoading, false)),

  run: (script: string) => browserWindow().run(script),

  /** The accessible names and texts of everything on show. */
  names: async () => (await shownNodes()).map((node) => String(node.name?.value)),

  /** What a screen reader reads as having the focus. */
  focusedName: async () => {
    const hasFocus = (node: Awaited<ReturnType<typeof shownNodes>>[number]) =>
      node.properties?.some(({ name, value }) => name === 'focused' && value.value);
    return String((await shownNodes()).findLast(hasFocus)?.name?.value);
  },

  /** Waits for the last thing of that name to show, and clicks its middle, with some keys held down if need be. */
  async click(name: string, button: 'left' | 'middle' | 'right' = 'left', keys: string[] = []) {
    const at = await eventually(() => middleOf(name));
    await session().send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...at });
    const click = { ...at, button, clickCount: 1, modifiers: modifierBits(keys) };
    await session().send('Input.dispatchMouseEvent', { type: 'mousePressed', ...click });
    // What the click does may end the window before the browser has answered.
    await session()
      .send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...click })
      .catch(() => {});
  },

  async type(text: string) {
    await session().send('Input.insertText', { text });
  },

  /** Such as "Enter" or "Ctrl+q". */
  async press(chord: string) {
    const parts = chord.split('+');
    const key = parts.at(-1) ?? '';
    const event = {
      key,
      modifiers: modifierBits(parts),
      windowsVirtualKeyCode: KEY_CODES[key],
    };
    const text = key === 'Enter' ? '\r' : undefined;
    await session().send('Input.dispatchKeyEvent', { type: 'keyDown', ...event, text });
    await session().send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  },

  /** Sets the size of the page, which may be narrower than any window can be. */
  async resize(width: number, height: number) {
    const metrics = { width, height, deviceScaleFactor: 0, mobile: false };
    await session().send('Emulation.setDeviceMetricsOverride', metrics);
  },

  /** Writes `.screenshots/<name>.png`. */
  async screenshot(name: string) {
    const capture = await eventually(
      async () => (await browserWindow().capture()) ?? assert.fail(),
    );
    await mkdir('.screenshots', { recursive: true });
    await writeFile(`.screenshots/${name}.png`, capture.data);
  },
};

export function browserWindow(): BrowserWindow {
  const window = getUIWindow();
  assert.ok(window instanceof BrowserWindow, 'No window is open');
  return window;
}

function modifierBits(keys: string[]): number {
  return keys.reduce(
    (bits, key) => (MODIFIERS.includes(key) ? bits | (1 << MODIFIERS.indexOf(key)) : bits),
    0,
  );
}

function session(): Session {
  return browserWindow().page.session;
}

async function shownNodes() {
  const { nodes } = await session().send('Accessibility.getFullAXTree');
  return nodes.filter((node) => !node.ignored && node.name?.value);
}

async function middleOf(name: string): Promise<{ x: number; y: number }> {
  const named = (await shownNodes()).filter(
    (node) => node.backendDOMNodeId && String(node.name?.value).trim() === name,
  );
  const node = named.findLast(({ role }) => !TEXT_ROLES.includes(role?.value)) ?? named.at(-1);
  assert.ok(node, `Nothing on show is named "${name}"`);
  const target = { backendNodeId: node.backendDOMNodeId };
  await session().send('DOM.scrollIntoViewIfNeeded', target);
  const { quads } = await session().send('DOM.getContentQuads', target);
  const [left = 0, top = 0, , , right = 0, bottom = 0] = quads[0] ?? assert.fail('It has no size');
  return { x: (left + right) / 2, y: (top + bottom) / 2 };
}
