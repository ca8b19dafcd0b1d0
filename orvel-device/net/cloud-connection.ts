import { Connection } from '../../sdk/device-links/connection';
import type { Device } from '../../sdk/device-links/device';
import type { ServiceCall } from '../../sdk/services/service-call';
import { createServiceSocket } from '../../sdk/services/service-socket';
import { errorMessage } from '../../sdk/util/errors';
import { cutOutsideText } from '../../sdk/util/outside-text';
import { onNextTurn, withTimeout } from '../../sdk/util/timers';
import { framesOf, openSocketIO, toWebSocketAddress } from './web-socket';

const OPEN_TIMEOUT_MS = 10_000;
const CALL_TIMEOUT_MS = 15_000;

/** One verified link to the cloud service. It shares no store, and nothing that it sends is taken on trust. */
export class CloudConnection {
  readonly connection: Connection;
  readonly serverUrl: string;
  /** Both ends write it like this into what they sign. */
  readonly origin: string;

  /** Any device will do, also a temporary one of a host that is signed out. */
  static async open(serverUrl: string, localDevice: Device): Promise<CloudConnection> {
    const address = toWebSocketAddress(serverUrl);
    if (!address) throw new Error('not an http or https address');
    const socket = await openSocketIO(address, { timeoutMs: OPEN_TIMEOUT_MS }, (opened) =>
      createServiceSocket(opened.id ?? '', framesOf(opened)),
    );
    const connection = new Connection(socket, localDevice.withoutNames());
    // The service may call at once, and whoever opens the connection answers it from then on.
    const release = socket.holdUnknownCalls();
    try {
      await withTimeout(connection.doHandshake(address), OPEN_TIMEOUT_MS, 'Handshake timed out');
    } catch (error) {
      connection.closeLocal();
      throw toBriefError(error);
    }
    onNextTurn(release);
    return new CloudConnection(connection, serverUrl);
  }

  private constructor(connection: Connection, serverUrl: string) {
    this.connection = connection;
    this.serverUrl = serverUrl;
    this.origin = new URL(serverUrl).origin;
  }

  /** Fails with the service's refusal, or when no answer of the right shape comes in time. */
  async call<Request, Answer>(
    { name, answer }: ServiceCall<Request, Answer>,
    request: NoInfer<Request>,
    { timeoutMs = CALL_TIMEOUT_MS } = {},
  ): Promise<Answer> {
    const sent = this.connection.emit(name, request).catch((error) => {
      throw toBriefError(error);
    });
    const parsed = answer.safeParse(
      await withTimeout(sent, timeoutMs, 'The cloud service did not answer'),
    );
    if (!parsed.success) throw new Error(`The cloud service gave an invalid answer to ${name}`);
    return parsed.data;
  }

  /** Answers a call that the service makes. One of the wrong shape gets an empty answer. */
  answer<Request, Answer>(
    { name, request }: ServiceCall<Request, Answer>,
    handler: (request: Request) => NoInfer<Answer> | Promise<NoInfer<Answer>>,
  ): void {
    this.connection.on(name, (unparsed) => {
      const parsed = request.safeParse(unparsed);
      return parsed.success ? handler(parsed.data) : undefined;
    });
  }

  dispose(): void {
    this.connection.closeLocal();
  }
}

/** The text is the service's, and goes to the log or the window. */
function toBriefError(failure: unknown): Error {
  return new Error(cutOutsideText(errorMessage(failure)));
}
