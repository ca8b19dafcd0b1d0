import type { ContextTarget, MessageBox, ThemeSource } from '../types';

/** The two halves of the bridge meet over this event, before any script of the page has run. */
export const BRIDGE_EVENT = 'desktop-bridge';

export type ToHost =
  | { type: 'ready' }
  | { type: 'bridge'; text: string }
  | { type: 'focus'; isFocused: boolean }
  | { type: 'link'; url: string }
  | { type: 'context'; target: ContextTarget; at: Point }
  | { type: 'pick'; itemId: string }
  | { type: 'answer'; boxId: number; button: number };

export type ToPage =
  | { type: 'bridge'; text: string }
  | { type: 'look'; menus: DrawnMenu[]; isBarShown: boolean; theme: ThemeSource }
  | { type: 'contextMenu'; items: DrawnItem[]; at: Point }
  | { type: 'box'; boxId: number; box: MessageBox };

/** The `text` of a bridge message to the host, in serial JSON. Without an id it wants no answer. */
export interface BridgeRequest {
  id?: number;
  channel: string;
  args: unknown[];
}

/** The `text` of a bridge message to the page, in serial JSON. */
export type BridgeDelivery =
  | { id: number; value: unknown }
  | { id: number; error: string }
  | { channel: string; args: unknown[] };

export interface Point {
  x: number;
  y: number;
}

export interface DrawnMenu {
  label: string;
  items: DrawnItem[];
}

export type DrawnItem = 'separator' | DrawnCommand;

export interface DrawnCommand {
  id: string;
  label: string;
  shortcut?: string;
  /** The browser acts on the shortcut by itself, so it is only shown. */
  isShortcutNative?: boolean;
  isDisabled?: boolean;
  isChecked?: boolean;
}
