/*
 * Binds the bridge to the isolated sandbox runtime, and can evaluate a package's source in it,
 * leaving `start` to the caller.
 */
import { type Bridge, type BridgeOptions, createBridge } from './bridge';
import { createIsolatedSandboxRuntime } from './sandbox/runtime';

export function createHostBridge(options: BridgeOptions, furtherGlobals: object = {}): Bridge {
  // The endowments are spread last, so a further global can't displace one of the same name.
  return createBridge(options, (endowments) =>
    createIsolatedSandboxRuntime({ ...furtherGlobals, ...endowments }),
  );
}

export function runGuestSession(source: string, options: BridgeOptions): Bridge {
  const bridge = createHostBridge(options);
  try {
    bridge.evalGuest(source);
    return bridge;
  } catch (error) {
    bridge.dispose();
    throw error;
  }
}
