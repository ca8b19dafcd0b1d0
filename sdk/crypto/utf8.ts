const LONE_SURROGATE = /\p{Surrogate}/u;
const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** Refuses a lone surrogate: it has no UTF-8 form, so one signature would cover several texts. */
export function textToBytes(text: string): Uint8Array {
  if (typeof text !== 'string') throw new TypeError('expected string');
  if (hasLoneSurrogate(text)) throw new TypeError('text holds an unpaired surrogate');
  return encoder.encode(text);
}

export function hasLoneSurrogate(text: string): boolean {
  return LONE_SURROGATE.test(text);
}

export function bytesToText(bytes: Uint8Array): string {
  return decoder.decode(bytes);
}
