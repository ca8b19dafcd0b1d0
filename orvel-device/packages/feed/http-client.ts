import { withoutLogin } from '../../../sdk/contracts/system/package-rules';

export interface PackageHttpClient {
  fetchJson(url: string): Promise<unknown>;
  fetchBinary(url: string): Promise<Uint8Array>;
}

// A feed is read before any signature is checked, so it must not be able to fill our memory.
const MAX_POINTER_BYTES = 64 * 1024;
const MAX_TARBALL_BYTES = 64 * 1024 * 1024;
const DOWNLOAD_TIMEOUT_MS = 5 * 60_000;

export const feedHttpClient: PackageHttpClient = {
  fetchJson: async (url) => JSON.parse((await download(url, MAX_POINTER_BYTES)).toString()),
  fetchBinary: (url) => download(url, MAX_TARBALL_BYTES),
};

async function download(url: string, maxBytes: number): Promise<Buffer> {
  // Refused here, since the words in which `fetch` refuses a login quote the password.
  if (withoutLogin(url) !== url) throw new Error("A feed's address cannot hold a login");
  const { ok, status, body } = await fetch(url, {
    signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
  });
  if (!ok || !body) {
    await body?.cancel();
    throw new Error(`The feed answered with status ${status}`);
  }
  const pieces: Uint8Array[] = [];
  let totalBytes = 0;
  for await (const piece of body) {
    totalBytes += piece.length;
    if (totalBytes > maxBytes)
      throw new Error(`The feed's answer is longer than ${maxBytes} bytes`);
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}
