import type { UserContext } from '../../sdk/context/user-context';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { createUserContextContractProviderRouter } from '../../sdk/contracts/router/remote';
import { connectionContractTransport } from '../../sdk/contracts/transports';
import { CONNECTION_CLOSED_MESSAGE } from '../../sdk/util/peer-device-consts';
import { CHUNK_CALL } from '../files/chunk-source';
import type { FileService } from '../files/file-service';
import type { DeviceLink } from '../net/device-link';
import { answerSchemas } from '../sync/exchange/protocol';
import type { SyncLink } from '../sync/exchange/sync-link';
import type { StoreSync } from '../sync/store-sync';
import type { SyncEngine } from '../sync/sync-engine';
import { SYNC_CALLS, type SyncCall } from '../sync/types';
import { answerInTurn } from './answer-in-turn';
import { NETWORK_INFO_CALL } from './network-report';
import type { StoreElections } from './store-elections';

export interface LinkServices {
  readonly userContext: UserContext;
  readonly syncEngine: SyncEngine;
  readonly files: FileService;
  readonly elections: StoreElections;
  /** Told the stores that the device lets us read, whenever it says them. */
  onPeerStores(link: DeviceLink, storeIds: readonly string[]): void;
}

/**
 * Joins a `DeviceLink` to the services that use it: synchronisation (its `SyncLink`), chunks,
 * reports and contract calls. Every service is given the identity that the handshake proved, and
 * decides by that alone, call by call, what it answers.
 */
export class ServedLink {
  readonly #link: DeviceLink;
  readonly #services: LinkServices;
  readonly #sync: SyncLink;
  readonly #attachments: { dispose(): void }[];

  constructor(link: DeviceLink, services: LinkServices) {
    this.#link = link;
    this.#services = services;
    const { userContext, syncEngine, files, elections } = services;
    const { connection, deviceId } = link;
    const { userId, publicKey, publicBoxKey } = link.device;
    const { socket } = connection;
    const [turn, pause] = [() => link.turn(), () => socket.pause()];
    const peer = { deviceId, userId, publicKey, call: this.call.bind(this), turn, pause };

    this.#sync = syncEngine.connect(peer);
    for (const name of SYNC_CALLS) {
      answerInTurn(connection, name, (request) => this.#answer(name, request));
    }
    const bytesReceived = () => socket.stats?.bytesReceived ?? 0;
    const chunks = files.connect({ ...peer, bytesReceived });
    answerInTurn(connection, CHUNK_CALL, (request) => chunks.answer(request));
    connection.on(NETWORK_INFO_CALL, (report) =>
      this.sharedStoreIds.length > 0 ? elections.answer(this, report) : undefined,
    );
    const router = createUserContextContractProviderRouter(
      connectionContractTransport(connection),
      { userContext, remoteIdentity: { deviceId, userId, publicKey, publicBoxKey } },
    );
    this.#attachments = [this.#sync, chunks, router];
  }

  get deviceId(): string {
    return this.#link.deviceId;
  }

  get latencyMs(): number {
    return this.#link.latencyMs;
  }

  get errorRate(): number {
    return this.#link.errorRate;
  }

  get sharedStoreIds(): readonly string[] {
    return this.#sync.sharedStoreIds;
  }

  /** Asked for every report: `sharedStoreIds` follows a change of roles a moment later. */
  async mayRead(storeId: string): Promise<boolean> {
    return (await this.#findStore(storeId))?.mayRead(this.#link.device) ?? false;
  }

  /** Whether others take from this device what it has heard from a third. From a Reader's they do not. */
  async passesOnNews(storeId: string): Promise<boolean> {
    return (await this.#findStore(storeId))?.takesAllFrom(this.#link.device) ?? false;
  }

  async call(name: string, request: unknown): Promise<unknown> {
    const answer = await this.#link.connection.emit(name, request);
    if (name === 'sync.stores') this.#notePeerStores(answer);
    return answer;
  }

  dispose(): void {
    // The socket outlives the link by a moment, as when two devices have dialled each other at once.
    // A contract call that found no router in that time would be answered with nothing, as if it
    // had succeeded.
    const { connection } = this.#link;
    for (const name of [...SYNC_CALLS, CHUNK_CALL, NETWORK_INFO_CALL, CONTRACT_REQUEST_CHANNEL]) {
      connection.removeAllListeners(name);
      connection.socket.on(name, (_args, reply) => reply(CONNECTION_CLOSED_MESSAGE));
    }
    for (const attachment of this.#attachments) attachment.dispose();
  }

  /** Nothing once the group has been removed. */
  async #findStore(storeId: string): Promise<StoreSync | undefined> {
    const { syncEngine } = this.#services;
    return syncEngine.storeIds().includes(storeId) ? syncEngine.store(storeId) : undefined;
  }

  #answer(name: SyncCall, request: unknown): Promise<unknown> {
    if (name === 'sync.stores') this.#notePeerStores(request);
    return this.#sync.answer(name, request);
  }

  #notePeerStores(said: unknown): void {
    const stores = answerSchemas.stores.safeParse(said).data?.stores;
    if (stores) this.#services.onPeerStores(this.#link, stores);
  }
}
