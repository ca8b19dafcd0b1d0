import { HTTP_MAX_BODY_BYTES, type HttpResponse } from '../../sdk/contracts/system/http';
import { errorMessage, resultOr } from '../../sdk/util/errors';
import type { EncodedRequest } from './request-form';

export interface Credential {
  header: string;
  value: string;
}

export interface SendOptions {
  allowedHosts: readonly string[];
  credential?: Credential;
  signal: AbortSignal;
  /** Told of each piece of the answer that is kept. It ends the request by throwing. */
  hold(byteCount: number): void;
}

const MAX_REDIRECTS = 10;
const REDIRECT_STATUSES = [301, 302, 303, 307, 308];
const SECRET_HEADERS = ['authorization', 'proxy-authorization', 'cookie'];
const BODY_HEADERS = ['content-type', 'content-encoding', 'content-language'];

/** Follows redirects itself, so that each address is checked before anything is sent to it. */
export async function sendRequest(
  request: EncodedRequest,
  { allowedHosts, credential, signal, hold }: SendOptions,
): Promise<HttpResponse> {
  let { method, body } = request;
  let url = allowedUrl(request.url, undefined, allowedHosts);
  const headers = new Headers(request.headers);
  if (credential) headers.set(credential.header, credential.value);

  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const sending = fetch(url, { method, headers, body, signal, redirect: 'manual' });
    const response = await explained(sending, url, signal);
    const { status } = response;
    const location = REDIRECT_STATUSES.includes(status) ? response.headers.get('location') : null;
    if (location === null) {
      return answerOf(response, await explained(readCapped(response, hold), url, signal), request);
    }
    await response.body?.cancel().catch(() => {});

    const next = allowedUrl(location, url, allowedHosts);
    if (next.origin !== url.origin) {
      for (const name of SECRET_HEADERS) headers.delete(name);
      if (credential) headers.delete(credential.header);
    }
    if (status === 303 ? method !== 'HEAD' : status < 303 && method === 'POST') {
      [method, body] = ['GET', undefined];
      for (const name of BODY_HEADERS) headers.delete(name);
    }
    url = next;
  }
  throw new Error(`The request was redirected more than ${MAX_REDIRECTS} times`);
}

/** Refuses an address that the package may not reach, and names only its host: the rest may hold a secret. */
function allowedUrl(
  text: string,
  redirecting: URL | undefined,
  allowedHosts: readonly string[],
): URL {
  const subject = redirecting ? `the redirect from ${redirecting.hostname}` : 'the URL';
  if (!URL.canParse(text, redirecting?.href))
    throw new Error(`Invalid request: ${subject} is no absolute URL`);
  const url = new URL(text, redirecting);
  if (url.protocol !== 'https:') throw new Error(`Permission denied: ${subject} is not https`);
  if (url.username || url.password)
    throw new Error(`Permission denied: ${subject} holds a user name or a password`);
  if (allowedHosts.includes(url.hostname)) return url;
  throw new Error(
    `Permission denied: ${subject} leads to ${url.hostname}, which the package has not declared`,
  );
}

/** Puts the reason into a failure's text: the library says only "fetch failed", and keeps the reason as the cause. */
function explained<Result>(work: Promise<Result>, url: URL, signal: AbortSignal): Promise<Result> {
  return work.catch((error) => {
    signal.throwIfAborted();
    const cause = error instanceof Error && error.cause;
    if (!cause) throw error;
    const reason = cause instanceof AggregateError ? cause.errors[0] : cause;
    throw new Error(`${url.hostname} is not reachable: ${errorMessage(reason)}`);
  });
}

/** Counts what comes out of the decompression: a server could send without end. */
async function readCapped({ body }: Response, hold: SendOptions['hold']): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let byteCount = 0;
  for await (const piece of body ?? []) {
    byteCount += piece.length;
    if (byteCount > HTTP_MAX_BODY_BYTES) {
      throw new Error(`The response's body is over the limit of ${HTTP_MAX_BODY_BYTES} bytes`);
    }
    hold(piece.length);
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

function answerOf(
  { status, ok, headers }: Response,
  bytes: Buffer,
  { responseType }: EncodedRequest,
): HttpResponse {
  const contentType = headers.get('content-type') ?? '';
  if (responseType === 'base64') return { status, ok, contentType, body: bytes.toString('base64') };
  const charset = /charset="?([^\s;"]+)/i.exec(contentType)?.[1];
  const text = resultOr(new TextDecoder(), () => new TextDecoder(charset)).decode(bytes);
  return { status, ok, contentType, body: responseType === 'json' ? jsonOrText(text) : text };
}

/** An error page in place of JSON is still an answer, and its caller needs the status. */
function jsonOrText(text: string): unknown {
  return resultOr(text, () => (text === '' ? null : JSON.parse(text)));
}
