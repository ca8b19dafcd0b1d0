import type { EventEmitter } from 'node:events';
import type { Socket } from 'node:net';
import { join } from 'node:path';

/** A method or a signal. `signature` gives the types of `body` in D-Bus's notation. */
export interface BusMessage {
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: unknown[];
}

export type SignalAddress = Pick<BusMessage, 'interface' | 'member'> & { sender: string };

/** The part of the library's client that we use. The library declares next to none of it. */
interface Client {
  connection: EventEmitter & { stream: Socket };
  invoke(message: object, answer: (error: unknown, ...values: unknown[]) => void): void;
  sendSignal(
    path: string,
    iface: string,
    member: string,
    signature?: string,
    body?: unknown[],
  ): void;
}

const SIGNAL_TYPE = 4;
const THE_BUS = 'org.freedesktop.DBus';

/** A connection to one of Linux's two message buses. It never keeps the process alive. */
export class Bus {
  readonly #client: Client;
  /** Fails when the connection ends: the library leaves open calls unanswered. */
  readonly #lost: Promise<never>;

  private constructor(client: Client) {
    this.#client = client;
    const { connection } = client;
    connection.stream.unref();
    this.#lost = new Promise((_, reject) => {
      connection.on('error', reject);
      connection.stream.on('close', () => reject(new Error('The message bus has gone')));
    });
    this.#lost.catch(() => {});
  }

  /** Connects to a bus. Nothing where there is none. */
  static async connect(kind: 'session' | 'system'): Promise<Bus | undefined> {
    const socket = process.platform === 'linux' && socketOf(kind);
    if (!socket) return undefined;
    try {
      const { default: library } = await import('@homebridge/dbus-native');
      const bus = new Bus(Reflect.get(library, 'createClient')({ socket }));
      await bus.#askTheBus('GetId');
      return bus;
    } catch {
      return undefined;
    }
  }

  call(destination: string, message: BusMessage): Promise<unknown[]> {
    const reply = new Promise<unknown[]>((resolve, reject) => {
      this.#client.invoke({ ...message, destination }, (error, ...values) => {
        if (error) reject(new Error(`${message.member}: ${Object(error).message ?? error}`));
        else resolve(values);
      });
    });
    return Promise.race([this.#lost, reply]);
  }

  broadcast({ path, interface: iface, member, signature, body }: BusMessage): void {
    this.#client.sendSignal(path, iface, member, signature, body);
  }

  /** Completes when the bus passes the signal on. */
  async listen(signal: SignalAddress, hear: (...body: unknown[]) => void): Promise<void> {
    this.#client.connection.on('message', (message: BusMessage & { type: number }) => {
      const isMeant = message.interface === signal.interface && message.member === signal.member;
      if (isMeant && message.type === SIGNAL_TYPE) hear(...(message.body ?? []));
    });
    const rule = Object.entries({ type: 'signal', ...signal }).map(([key, is]) => `${key}='${is}'`);
    await this.#askTheBus('AddMatch', { signature: 's', body: [rule.join()] });
  }

  #askTheBus(member: string, input?: Pick<BusMessage, 'signature' | 'body'>): Promise<unknown> {
    const path = '/org/freedesktop/DBus';
    return this.call(THE_BUS, { path, interface: THE_BUS, member, ...input });
  }
}

let session: Promise<Bus | undefined> | undefined;

/** The one connection to the desktop's bus, made on first use. */
export function sessionBus(): Promise<Bus | undefined> {
  session ??= Bus.connect('session');
  return session;
}

/** The path of a bus's socket. For abstract ones, which Node knows, the library would need a native module. */
function socketOf(kind: 'session' | 'system'): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS, DBUS_SYSTEM_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env;
  const address = kind === 'session' ? DBUS_SESSION_BUS_ADDRESS : DBUS_SYSTEM_BUS_ADDRESS;
  if (!address && kind === 'system') return '/var/run/dbus/system_bus_socket';
  if (!address) return XDG_RUNTIME_DIR && join(XDG_RUNTIME_DIR, 'bus');
  const [, form, name] = /unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  return name && (form === 'abstract' ? '\0' : '') + decodeURIComponent(name);
}
