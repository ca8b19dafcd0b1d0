import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { installHostCodecs } from '../orvel-device/native/codecs';
import type { Device } from '../sdk/device-links/device';
import { openDatabase, type ServiceDatabase } from './database';
import { DeviceLinks } from './device-links';
import { serveAnchorRegistry } from './duties/anchor-registry';
import { serveFeed } from './duties/feed';
import { serveIceServers } from './duties/ice-servers';
import { serveInvitePage } from './duties/invite-page';
import { serveLatestVersion } from './duties/latest-version';
import { serveMailbox } from './duties/mailbox';
import { servePairing } from './duties/pairing';
import { servePing } from './duties/ping';
import { serveRegistration } from './duties/registration';
import { serveRelay } from './duties/relay';
import { serveSignals } from './duties/signals';
import { Letters } from './letters';
import { Registry } from './registry/registry';
import { openServiceDevice } from './service-device';
import { type Environment, readSettings, type Settings } from './settings';
import { Sockets } from './sockets';
import { WebServer } from './web-server';

export interface Service {
  readonly settings: Settings;
  /** The variables from which a duty reads settings of its own: see `parseSettings`. */
  readonly environment: Environment;
  readonly device: Device;
  readonly database: ServiceDatabase;
  readonly registry: Registry;
  readonly letters: Letters;
  readonly web: WebServer;
  /** Socket.IO namespaces, for those who have not proved who they are. */
  readonly sockets: Sockets;
  /** Calls of devices that have proved who they are. */
  readonly links: DeviceLinks;
  /** Runs the work every hour, but not at the start: by a clock that is still wrong, everybody's mail may seem too old. */
  everyHour(work: () => void): void;
}

/** The duties of the service. Each adds its tables, calls and routes before the service listens. */
const DUTIES: readonly ((service: Service) => void)[] = [
  servePing,
  serveLatestVersion,
  serveIceServers,
  serveRegistration,
  serveAnchorRegistry,
  serveSignals,
  serveRelay,
  servePairing,
  serveMailbox,
  serveInvitePage,
  serveFeed,
];

const HOUR_MS = 60 * 60_000;

export interface RunningService extends Service {
  dispose(): Promise<void>;
}

/** Completes once the service listens. */
export async function startService(environment: Environment): Promise<RunningService> {
  const settings = readSettings(environment);
  installHostCodecs();
  mkdirSync(settings.folder, { recursive: true, mode: 0o700 });
  const device = openServiceDevice(settings.folder);
  const web = new WebServer(settings);
  const database = openDatabase(settings.folder);
  const sockets = new Sockets(web, settings);
  const timers: NodeJS.Timeout[] = [];
  let disposal: Promise<void> | undefined;

  const service: RunningService = {
    settings,
    environment,
    device,
    database,
    registry: new Registry(database, settings.maxAccounts),
    letters: new Letters(database, settings.maxMailBytes),
    web,
    sockets,
    links: new DeviceLinks(sockets, device, settings),
    everyHour(work) {
      timers.push(setInterval(() => runLogged(work), HOUR_MS));
    },
    dispose() {
      for (const timer of timers) clearInterval(timer);
      disposal ??= sockets.dispose().finally(() => database.close());
      return disposal;
    },
  };
  try {
    for (const serve of DUTIES) serve(service);
    service.everyHour(web.readCertificate);
    await once(web.server.listen(settings.port, settings.host), 'listening');
  } catch (error) {
    await service.dispose();
    throw error;
  }
  return service;
}

function runLogged(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error('Hourly upkeep failed:', error);
  }
}
