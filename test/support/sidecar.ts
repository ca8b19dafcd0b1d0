import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { sidecarBinaryName } from '../../orvel-device/sidecar/find-sidecar';
import {
  WebRTCSidecar,
  type WebRTCSidecarOptions,
} from '../../orvel-device/sidecar/web-rtc-sidecar';
import { buildSidecar } from '../../scripts/build-sidecar.mjs';
import { sharedBuild } from './shared-build';

process.env.ORVEL_LOOPBACK_ONLY = 'true';

/** The path of the sidecar program, built once for the whole run. */
export async function sidecarBinary(): Promise<string> {
  return join(await sharedBuild('sidecar', buildSidecar), sidecarBinaryName());
}

/** What makes a whole host find the sidecar. */
export async function sidecarEnvironment(): Promise<Record<string, string>> {
  return { ORVEL_RESOURCES_DIR: dirname(await sidecarBinary()) };
}

/** A sidecar that is ready, until the test ends. */
export async function startSidecar(t: TestContext, options: Partial<WebRTCSidecarOptions> = {}) {
  const sidecar = new WebRTCSidecar({ binaryPath: await sidecarBinary(), ...options });
  t.after(() => sidecar.dispose());
  await sidecar.whenReady();
  return sidecar;
}

/** Both ends of a data channel, whose signals pass directly. It may not be open yet. */
export function channelBetween(left: WebRTCSidecar, right: WebRTCSidecar) {
  const shared = { connectionId: 'test', iceServers: [] };
  const offerer = left.createPairingSession({
    ...shared,
    initiator: true,
    async onSignal(signal) {
      if (signal.type === 'candidate') await offerer.peer.whenDescribed();
      answerer.signal(signal);
    },
  });
  const answerer = right.createPairingSession({
    ...shared,
    initiator: false,
    onSignal: (signal) => offerer.signal(signal),
  });
  return [offerer.peer, answerer.peer] as const;
}
