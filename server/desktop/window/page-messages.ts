/*
 * Checks what the page sends before the host acts on it. A page message is plain JSON, while the
 * text inside a 'bridge' message is a second layer with its own reader and schema. Both parsers
 * throw on input that does not fit.
 */
import { z } from 'zod';
import { fromJSONString } from '../../../sdk/util/serial-json';
import type { BridgeRequest, ToHost } from '../page/messages';

/**
 * The type selects the one shape to check against; an unknown type is refused.
 */
const toHostSchema: z.ZodType<ToHost> = z.discriminatedUnion('type', [
  z.object({ type: z.literal('ready') }),
  z.object({ type: z.literal('bridge'), text: z.string() }),
  z.object({ type: z.literal('focus'), isFocused: z.boolean() }),
  z.object({ type: z.literal('link'), url: z.string() }),
  z.object({ type: z.literal('pick'), itemId: z.string() }),
  z.object({ type: z.literal('answer'), boxId: z.number(), button: z.number() }),
  z.object({
    type: z.literal('context'),
    at: z.object({ x: z.number(), y: z.number() }),
    target: z.object({
      isEditable: z.boolean(),
      hasSelection: z.boolean(),
      linkUrl: z.string().optional(),
      imageUrl: z.string().optional(),
    }),
  }),
]);

/**
 * A request without an id expects no answer.
 */
const bridgeRequestSchema: z.ZodType<BridgeRequest> = z.object({
  id: z.number().optional(),
  channel: z.string(),
  args: z.array(z.unknown()),
});

export function parsePageMessage(text: string): ToHost {
  return toHostSchema.parse(JSON.parse(text));
}

export function parseBridgeRequest(text: string): BridgeRequest {
  return bridgeRequestSchema.parse(fromJSONString(text));
}
