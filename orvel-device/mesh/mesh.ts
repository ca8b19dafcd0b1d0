/*
 * Opening a link wraps it in a `ServedLink`; closing it disposes of that and notes when the device
 * was last seen. The sync engine and the elections depend on each other: a change of status hands
 * the served links to the elections, the engine asks them through `isPartner`, and a change of
 * authority makes them choose anew. Their combined result also goes to the manager. Disposal
 * unhooks the listeners first and ends with the engine, once the pending notes are written.
 */
import type { FileService } from '../files/file-service';
import type { ConnectionManager } from '../net/connection-manager';
import type { DeviceLink } from '../net/device-link';
import { SyncEngine } from '../sync/sync-engine';
import type { SyncRules } from '../sync/types';
import { noteLastSeen } from './last-seen';
import { type LinkServices, ServedLink } from './served-link';
import { StoreElections } from './store-elections';
import { StoreReads } from './store-reads';
import { readSystemLoad } from './system-load';

/** Puts the connection manager's links to work, each from its opening to its close. */
export class Mesh {
  readonly syncEngine: SyncEngine;
  readonly elections: StoreElections;
  readonly reads: StoreReads;
  readonly #services: LinkServices;
  readonly #servedByLink = new Map<DeviceLink, ServedLink>();
  readonly #stops: (() => void)[];
  readonly #partings = new Set<Promise<void>>();

  /** Make it before the manager is given its first connection. */
  constructor(manager: ConnectionManager, files: FileService, rules: SyncRules) {
    const { userContext, localDevice } = manager;
    const elections = new StoreElections({
      deviceId: localDevice.deviceId,
      getFreeSlots: () => manager.getNetworkInfo().connectionSlotsAvailable,
      // Only a neighbour that shares the store named by the user's own id is told the load; the
      // report to another leaves the field out.
      getLoadFor: ({ sharedStoreIds }) =>
        sharedStoreIds.includes(userContext.userId) ? readSystemLoad() : undefined,
      onElected: (result) => {
        manager.election = result;
      },
      onReopened: () => this.#catchUp(),
    });
    const syncEngine = new SyncEngine(userContext, {
      ...rules,
      isPartner: (storeId, deviceId) => elections.isPartner(storeId, deviceId),
      onAuthorityChanged: () => elections.reconsider(),
    });
    this.elections = elections;
    this.syncEngine = syncEngine;
    this.reads = new StoreReads({ connections: manager, syncEngine });
    // Bound, because `ServedLink` calls it as a member of the services object, which would
    // otherwise become its `this`.
    const onPeerStores = manager.setPeerStores.bind(manager);
    this.#services = { userContext, syncEngine, files, elections, onPeerStores };
    this.#stops = [
      manager.onLinkOpened((link) => this.#serve(link)),
      manager.onLinkClosed((link) => {
        this.#release(link);
        this.#notePartingFrom(link);
      }),
      manager.onResume(() => this.#catchUp()),
      syncEngine.onStatusChanged(() => this.#followSharing()),
    ];
  }

  /** Completes when nothing from another device is written any more. */
  async dispose(): Promise<void> {
    // The listeners go first, so no link is served anew while the rest are released. The links
    // released here get no last-seen note, as the close listener is already gone.
    for (const stop of this.#stops.splice(0)) stop();
    for (const link of this.#servedByLink.keys()) this.#release(link);
    this.elections.dispose();
    this.reads.dispose();
    await Promise.all(this.#partings);
    await this.syncEngine.dispose();
  }

  #serve(link: DeviceLink): void {
    this.#servedByLink.set(link, new ServedLink(link, this.#services));
  }

  #release(link: DeviceLink): void {
    const served = this.#servedByLink.get(link);
    this.#servedByLink.delete(link);
    served?.dispose();
  }

  #notePartingFrom({ deviceId }: DeviceLink): void {
    // The callback of `finally` runs later, when `parting` has been assigned and added to the set.
    // Errors are caught before it, so one failed note does not make `dispose` reject.
    const parting = noteLastSeen(this.#services.userContext, deviceId)
      .catch((error) => console.error(`Could not note when ${deviceId} was last seen:`, error))
      .finally(() => this.#partings.delete(parting));
    this.#partings.add(parting);
  }

  #followSharing(): void {
    for (const [link, { sharedStoreIds }] of this.#servedByLink) {
      // Once true it stays true, even if the devices share nothing later.
      link.hasSynchronised ||= sharedStoreIds.length > 0;
    }
    this.elections.follow([...this.#servedByLink.values()]);
  }

  /** Asks all devices for news, since notices may have been missed: this device slept, or the partner that sent them went. */
  #catchUp(): void {
    this.syncEngine.syncNow().catch((error) => {
      console.error('Could not catch up with the other devices:', error);
    });
  }
}
