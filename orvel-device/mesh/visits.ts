import { type GroupMember, groupMembersTableName } from '../../sdk/data/groups/members';
import { GroupMemberRole } from '../../sdk/system/levels';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { groupBy } from '../../sdk/util/group-by';
import { unrefTimer } from '../../sdk/util/timers';
import type { ConnectionManager } from '../net/connection-manager';
import { personOf } from '../net/connection-plan';
import type { DeviceLink } from '../net/device-link';
import type { NetworkManager } from '../net/network-manager';
import type { KnownDevice } from '../net/store-directory';
import type { SyncEngine } from '../sync/sync-engine';

const MINUTE_MS = 60_000;
const MINUTES_BETWEEN_VISITS = 60;
/** Each time. Most may be off, and of a removal so many tell the rest of a large group. */
const MAX_DIALS = 10;
const REMEMBERED_PEOPLE = 1000;

export interface VisitsHost {
  readonly connections: Pick<
    ConnectionManager,
    'userContext' | 'localDevice' | 'directory' | 'getLinks' | 'getLinkTo' | 'removeConnection'
  >;
  readonly syncEngine: Pick<SyncEngine, 'links'>;
  readonly connectToDevice: NetworkManager['connectToDevice'];
}

/**
 * Reads, once an hour, from a device to which there is no link, of somebody else each time. The few planned links bring
 * everything only if the devices at their other ends pass it on. One with a full disk does not, nor does one with an altered
 * app, and nobody can tell. Whoever has removed a member visits several at once, as they must not miss that.
 */
export class Visits {
  readonly #host: VisitsHost;
  readonly #turnsByPerson = new BoundedMap<string, number>(REMEMBERED_PEOPLE);
  readonly #groupIdsToTell = new Set<string>();
  readonly #stops: (() => void)[];
  #turn = 0;
  #minute = 0;

  constructor(host: VisitsHost) {
    this.#host = host;
    const timer = unrefTimer(setInterval(() => this.#keepUp(), MINUTE_MS));
    const members = host.connections.userContext.subscribeToDataChangedAcrossAllGroups<GroupMember>(
      groupMembersTableName,
      ({ dataContextId, data: { dataObject, source } }) => {
        const isRemoval = dataObject.role === GroupMemberRole.None;
        if (isRemoval && source === 'local') this.#groupIdsToTell.add(dataContextId);
      },
    );
    this.#stops = [() => clearInterval(timer), () => members.unsubscribe()];
  }

  dispose(): void {
    for (const stop of this.#stops.splice(0)) stop();
  }

  #keepUp(): void {
    const isHourOver = this.#minute++ % MINUTES_BETWEEN_VISITS === 0;
    this.#leave(isHourOver);
    const storeIds = [...this.#groupIdsToTell];
    this.#groupIdsToTell.clear();
    const visits = storeIds.map((storeId) => this.#visit(MAX_DIALS, storeId));
    if (isHourOver) visits.push(this.#visit(1));
    Promise.all(visits).catch((error) => console.error('Could not visit other devices:', error));
  }

  /** Ends what is read, or has taken an hour: anybody can make up a log without an end. */
  #leave(isHourOver: boolean): void {
    const { connections } = this.#host;
    for (const link of connections.getLinks().filter(({ visit }) => visit !== undefined)) {
      // The last page may still be on its way to the other device, which has a minute for it.
      if (link.visit === 'read' || isHourOver) void connections.removeConnection(link.connection);
      else if (this.#isInStepWith(link)) link.visit = 'read';
    }
  }

  async #visit(count: number, storeId?: string): Promise<void> {
    const { connections, connectToDevice } = this.#host;
    const stores = await connections.directory.listStores();
    const sharing = stores.filter((store) => !storeId || store.storeId === storeId);
    const devices = new Set(sharing.flatMap((store) => store.devices));
    const apart = [...devices].filter((device) => !connections.getLinkTo(device));
    let visitCount = 0;
    for (const device of this.#inTurn(apart).slice(0, MAX_DIALS)) {
      if (connections.getLinkTo(device)) continue; // somebody has asked for it while we dialled the others
      this.#turnsByPerson.set(this.#personOf(device), ++this.#turn);
      await connectToDevice(device.deviceId, device.userId);
      const link = connections.getLinkTo(device);
      if (!link) continue;
      link.visit = 'reading';
      if (++visitCount === count) return;
    }
  }

  /** One device of each person. Chance decides who is first, and then it goes round: nobody gets ahead by an id. */
  #inTurn(devices: readonly KnownDevice[]): KnownDevice[] {
    const people = groupBy(devices, (device) => this.#personOf(device));
    const lots = [...people].map(([person, theirs]) => ({
      device: theirs[Math.floor(Math.random() * theirs.length)]!,
      turn: this.#turnsByPerson.get(person) ?? -Math.random(),
    }));
    return lots.sort((a, b) => a.turn - b.turn).map(({ device }) => device);
  }

  #personOf(device: KnownDevice): string {
    return personOf(device, this.#host.connections.localDevice);
  }

  #isInStepWith(link: DeviceLink): boolean {
    const sync = this.#host.syncEngine.links.find(({ peer }) => link.isTo(peer));
    const isInStep = (storeId: string) => {
      const { isSyncing, lastSyncedAt } = sync!.statusOf(storeId);
      return !isSyncing && lastSyncedAt !== undefined && !sync!.isReading(storeId);
    };
    return sync?.sharedStoreIds.every(isInStep) ?? true;
  }
}
