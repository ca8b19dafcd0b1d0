import type { TestContext } from 'node:test';
import { CloudConnection } from '../../orvel-device/net/cloud-connection';
import { CloudServer } from '../../orvel-device/net/cloud-server';
import { type RunningService, startService } from '../../orvel-services/service';
import type { Environment } from '../../orvel-services/settings';
import { Device } from '../../sdk/device-links/device';
import { eventually } from './eventually';
import { freePort } from './free-port';
import { scratchFolder } from './scratch';

export interface TestService extends RunningService {
  /** What a host needs as `ORVEL_SERVICES_URL`. */
  readonly url: string;
}

/** The settings of a service on loopback, with a port and a folder of its own. */
export async function serviceEnvironment() {
  const port = await freePort();
  return {
    ORVEL_LOOPBACK_ONLY: 'true',
    ORVEL_SERVICES_URL: `http://127.0.0.1:${port}`,
    ORVEL_SERVICES_PORT: String(port),
    ORVEL_SERVICES_DIR: scratchFolder(),
  };
}

/**
 * The real cloud service in this process, until the test ends. Given the `environment` of one that
 * has been disposed, that service again. `links.answer` before a device connects makes it lie.
 */
export async function startTestService(
  t: Pick<TestContext, 'after'>,
  environment: Environment = {},
): Promise<TestService> {
  const service = await startService({ ...(await serviceEnvironment()), ...environment });
  t.after(() => service.dispose());
  return { ...service, url: service.settings.origin };
}

/** A bare link to the service, as any device can open one. */
export async function connectToService(
  t: Pick<TestContext, 'after'>,
  service: TestService,
  device = new Device(),
): Promise<CloudConnection> {
  const cloud = await CloudConnection.open(service.url, device);
  t.after(() => cloud.dispose());
  await untilConnected(service, device);
  return cloud;
}

/** A device's own link, which is dialled again when it is lost. */
export async function keepToService(t: TestContext, service: TestService, device = new Device()) {
  const cloudServer = new CloudServer(device);
  t.after(() => cloudServer.dispose());
  cloudServer.start(service.url);
  await eventually(() => cloudServer.reach());
  await untilConnected(service, device);
  return cloudServer;
}

export function untilConnected({ links }: TestService, device: Device): Promise<void> {
  return eventually(() => {
    if (!links.find(device)) throw new Error('The service does not know the device yet');
  });
}
