import { z } from 'zod';
import { mayReachHost } from '../../orvel-device/net/loopback-only';
import { errorMessage, resultOr } from '../../sdk/util/errors';
import { memoizePromise } from '../../sdk/util/memoize-promise';
import { readResponseTextCapped } from '../../sdk/util/response-text';

export const ADDRESS_LIFETIME_MS = 120_000;
// Callers share one request, so one that never ended would keep all later ones waiting.
const REQUEST_TIMEOUT_MS = 10_000;
const MAX_ANSWER_BYTES = 4096;

const answerSchema = z.object({ ip: z.string() });

/** Our address as the IP echo service at `ORVEL_IP_ECHO_URL` sees it. Without one, nobody is asked. */
export const getPublicIPAddress = memoizePromise(askEchoService, { cacheTtl: ADDRESS_LIFETIME_MS });

async function askEchoService(): Promise<string | undefined> {
  const body = await fetchEchoBody().catch((error) =>
    console.error(`Error: ${errorMessage(error)}`),
  );
  return resultOr(undefined, () => answerSchema.parse(JSON.parse(body ?? '')).ip);
}

async function fetchEchoBody(): Promise<string | undefined> {
  if (!process.env.ORVEL_IP_ECHO_URL) return undefined;
  const url = new URL(process.env.ORVEL_IP_ECHO_URL);
  if (!mayReachHost(url.hostname)) return undefined;
  url.searchParams.set('format', 'json');
  const response = await fetch(url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
  return readResponseTextCapped(response, MAX_ANSWER_BYTES);
}
