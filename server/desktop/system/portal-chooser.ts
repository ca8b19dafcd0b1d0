import { fileURLToPath } from 'node:url';
import { unlessAborted } from '../../../sdk/util/abort';
import { type Deferred, deferred } from '../../../sdk/util/deferred';
import { newid } from '../../../sdk/util/ids';
import { type Bus, sessionBus } from './bus';

const PORTAL = 'org.freedesktop.portal.Desktop';
const CHOSEN = 0;

/** A dictionary of variants, as the library reads it. */
type Results = [key: string, variant: [signature: unknown, values: [value: unknown]]][];

/** Either side may come first: a response can overtake the code that waits for it. */
const responsesByRequest = new Map<unknown, Deferred<unknown[]>>();
let listening: Promise<void> | undefined;

/**
 * Linux's desktop portal, which shows the chooser of whichever desktop the user has. Nothing where
 * there is no portal; an answer without a path when the user cancels.
 */
export async function askPortal(
  title: string,
  signal: AbortSignal,
): Promise<{ path?: string } | undefined> {
  const bus = await sessionBus();
  const request = bus && (await openChooser(bus, title).catch(() => undefined));
  if (!request) return undefined;
  try {
    // The portal closes the chooser by itself when we leave the bus.
    const [code, results] = await unlessAborted(responseTo(request).promise, signal).catch(
      () => [],
    );
    if (code !== CHOSEN) return {};
    const uris = (results as Results).find(([key]) => key === 'uris')?.[1][1][0];
    return Array.isArray(uris) && uris[0] ? { path: fileURLToPath(uris[0]) } : {};
  } finally {
    responsesByRequest.delete(request);
  }
}

/** Answers the path of the request, from which the response will come. */
async function openChooser(bus: Bus, title: string): Promise<unknown> {
  listening ??= bus.listenToMessages(
    { sender: PORTAL, interface: 'org.freedesktop.portal.Request', member: 'Response' },
    ({ path, body = [] }) => responseTo(path).resolve(body),
  );
  await listening;
  const [request] = await bus.call(PORTAL, {
    path: '/org/freedesktop/portal/desktop',
    interface: 'org.freedesktop.portal.FileChooser',
    member: 'OpenFile',
    signature: 'ssa{sv}',
    // No parent: the window is the browser's, which does not tell us its handle.
    body: [
      '',
      title,
      [
        ['directory', ['b', true]],
        ['handle_token', ['s', `orvel_${newid()}`]],
      ],
    ],
  });
  return request;
}

function responseTo(request: unknown): Deferred<unknown[]> {
  const response = responsesByRequest.get(request) ?? deferred<unknown[]>();
  responsesByRequest.set(request, response);
  return response;
}
