/*
 * Runs the handler that belongs to a page's message and posts its value or error back to the frame
 * that asked; bridgeMessage also wraps what the host sends unasked.
 */
import { errorMessage } from '../../../sdk/util/errors';
import { toJSONString } from '../../../sdk/util/serial-json';
import type { BridgeDelivery, BridgeRequest, ToPage } from '../page/messages';
import type { BridgeHandler, DesktopWindow } from '../types';
import type { PageWorld } from './locked-page';

export async function answerBridgeRequest(
  { id, channel, args }: BridgeRequest,
  from: PageWorld,
  window: DesktopWindow,
  handlersByChannel: ReadonlyMap<string, BridgeHandler>,
): Promise<void> {
  try {
    const handler = handlersByChannel.get(channel);
    if (!handler) throw new Error(`No handler registered for "${channel}"`);
    // Handlers get the window only for the window's own page; a call from another frame passes
    // undefined.
    const value = await handler(from.isOwn ? window : undefined, ...args);
    // Wrapped within the try, so an error thrown while serialising the value also reaches the
    // caller.
    if (id !== undefined) from.post(bridgeMessage({ id, value }));
  } catch (error) {
    if (id === undefined) console.error('A message of the window failed:', error);
    else from.post(bridgeMessage({ id, error: errorMessage(error) }));
  }
}

export function bridgeMessage(delivery: BridgeDelivery): ToPage {
  return { type: 'bridge', text: toJSONString(delivery) };
}
