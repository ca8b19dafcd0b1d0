import type { UserContext } from '../../sdk/context/user-context';
import type { Mesh } from '../mesh/mesh';
import type { ConnectionManager } from '../net/connection-manager';
import type { NetworkManager } from '../net/network-manager';

/** The parts of a running device that the diagnostics look at and steer. */
export interface RunningNetwork {
  readonly userContext: UserContext;
  readonly connectionManager: ConnectionManager;
  readonly networkManager: NetworkManager;
  readonly mesh: Mesh;
}

/** Every store's id, or the wanted one if this device has that store. */
export function storeIdsOf({ mesh }: RunningNetwork, wantedId?: string): string[] {
  return mesh.syncEngine.storeIds().filter((id) => !wantedId || id === wantedId);
}
