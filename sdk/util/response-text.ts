/**
 * Reads a response body chunk by chunk and stops once the bytes counted pass the cap; without a
 * readable stream the whole text is loaded first and measured after.
 */
export interface TextResponse {
  readonly body?: ReadableStream<Uint8Array> | null;
  text(): Promise<string>;
}

/** The body's text, or nothing when it is over `maxBytes`: a server could send without end. */
export async function readResponseTextCapped(
  response: TextResponse,
  maxBytes: number,
): Promise<string | undefined> {
  const reader = response.body?.getReader?.();
  if (!reader) {
    const text = await response.text();
    return new TextEncoder().encode(text).length > maxBytes ? undefined : text;
  }

  try {
    const decoder = new TextDecoder();
    let text = '';
    let totalBytes = 0;
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      totalBytes += chunk.value.byteLength;
      if (totalBytes > maxBytes) {
        await reader.cancel().catch(() => {});
        return undefined;
      }
      // `stream: true` holds back a character split between two chunks; the last `decode()`
      // flushes what is left.
      text += decoder.decode(chunk.value, { stream: true });
    }
    return text + decoder.decode();
  } finally {
    reader.releaseLock();
  }
}
