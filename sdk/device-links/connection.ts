import { peekUserContext } from '../context/current';
import type { DataBox } from '../crypto/boxes';
import {
  type DeviceHandshake,
  type DeviceInfo,
  deviceInfoSchema,
} from '../data/devices/device-records';
import { applyKeyContest, peekLocalKeyContest } from '../key-resolution/contests';
import { detectIdentityRotatedAway } from '../key-resolution/rotated-away';
import { TrustLevel } from '../system/levels';
import { errorMessage, Refusal } from '../util/errors';
import { newid } from '../util/ids';
import { KeyedQueue } from '../util/keyed-queue';
import { Listeners } from '../util/listeners';
import { cutOutsideFailure, cutOutsideText } from '../util/outside-text';
import { PeerDeviceConsts } from '../util/peer-device-consts';
import { countOf } from '../util/text';
import { withTimeout } from '../util/timers';
import { errorToCallFailure } from './call-failure';
import { type ConnectionStats, sampleConnectionStats } from './connection-stats';
import type { Device } from './device';
import {
  assertAnswerMatches,
  ephemeralBoxKeyOf,
  newFrameCrypto,
  openHandshakeBox,
  readSignedDeviceInfo,
} from './handshake-records';
import type { TrustFunction } from './trust';
import { frameKeysForRole, type RoleFrameKeys } from './wire/frame-keys';
import { type CipherDirection, type PeerSocket, PING_CALL, type Reply } from './wire/peer-socket';
import { DEFAULT_MAX_CHUNK_SIZE } from './wire/socket-stats';

/** Answers a call of the remote. The arguments are whatever that sent: parse them. */
export type RemoteCallHandler = (...args: unknown[]) => unknown;
export type HandshakeStage = 'authenticated' | 'failed';

export class ConnectionTrustError extends Error {
  constructor() {
    super('Untrusted connection');
    this.name = 'ConnectionTrustError';
  }
}

export const CLOCKS_APART = "Remote device's system clock is too far out of sync";
const CALLS_BEFORE_HANDSHAKE = ['requestDeviceInfo', 'completeHandshake', 'reset', 'close'];
const NO_DEVICE: DeviceInfo = { userId: '', deviceId: '', publicKey: '', publicBoxKey: '' };
// How long a closing connection waits for its last answer to leave. A silent peer should not hold it up.
const CLOSE_GRACE_MS = 100;
const HANDSHAKE_COMPLETE_DELAY_MS = 10;
/** What counts as a long transfer: more than pings and notices come to while one request waits. */
const LONG_TRANSFER_BYTES = 64 * 1024;
/** How often a busy link may put off the end of a call. One that is never answered has to end at last. */
const MAX_DEADLINE_EXTENSIONS = 9;

/** The call channel between two devices. After the handshake both are known, and every frame is sealed. */
export class Connection {
  readonly socket: PeerSocket;
  readonly localDevice: Device;
  /** Present on a server, absent on a client. */
  readonly localDeviceServerAddresses: readonly string[] | undefined;
  readonly getTrustLevel: TrustFunction;
  trustLevel: TrustLevel = TrustLevel.Unknown;
  timeoutMs = 60_000;
  /** Offered to callers that split their data. */
  maxChunkSize: number = DEFAULT_MAX_CHUNK_SIZE;
  handshakeTimestampToleranceMs: number = PeerDeviceConsts.CLOCK_SKEW_TOLERANCE_MS;
  /** Raised by every reset, so that a handshake that was overtaken gives up. */
  handshakeGeneration = 0;
  closeIntent: string | undefined;
  closed = false;
  onHandshakeObserved?: (stage: HandshakeStage, error?: unknown) => void;
  /** Called at both ends of a handshake that failed for the clocks, with what the device has signed, maybe long ago. */
  onClocksApart?: (claimed: DeviceInfo) => void;
  /** Called on a server once a client has been accepted and answered. */
  onHandshakeComplete?: (remoteDeviceInfo: DeviceInfo) => void;

  readonly #endListeners = new Listeners('Error in a connection end listener:');
  #verified = false;
  #remoteDeviceInfo = NO_DEVICE;
  #connectionAddress: string | undefined;
  #pendingHandshake: { secretKey: Uint8Array; timestamp: number } | undefined;
  #pendingSendArming: RoleFrameKeys | undefined;

  constructor(
    socket: PeerSocket,
    localDevice: Device,
    serverAddresses?: readonly string[],
    getTrustLevel: TrustFunction = async () => TrustLevel.Unknown,
  ) {
    socket.id ||= newid();
    this.socket = socket;
    this.localDevice = localDevice;
    this.localDeviceServerAddresses = serverAddresses?.map(normalizeAddress);
    this.getTrustLevel = getTrustLevel;

    socket.setPlaintextStreamsAllowed(false);
    socket.limitPayloadsBy(() => (this.#verified ? 'self' : 'stranger'));
    socket.onClose(() => this.#endListeners.notifyAndClear());
    this.on(PING_CALL, () => Date.now());
    this.on('close', () => {
      this.closeIntent ??= 'remote';
      setTimeout(() => this.closeLocal(), CLOSE_GRACE_MS);
    });
    if (serverAddresses) this.#answerAsServer();
  }

  get verified(): boolean {
    return this.#verified;
  }

  get remoteDeviceInfo(): DeviceInfo {
    return { ...this.#remoteDeviceInfo };
  }

  get connectionId(): string {
    return this.socket.id ?? '';
  }

  get connectionAddress(): string | undefined {
    return this.#connectionAddress;
  }

  get frameCipherArmed(): boolean {
    return this.socket.frameCipherArmed ?? false;
  }

  emit(eventName: string, ...args: unknown[]): Promise<unknown> {
    return this.request(eventName, args);
  }

  /** Rejects with the error as it came; `errorMessage` reads all its forms. */
  request(eventName: string, args: unknown[]): Promise<unknown>;
  /** Calls the other end. `transform` gets the answer before the next frame is read. */
  request<Result>(
    eventName: string,
    args: unknown[],
    transform: (answer: unknown) => Result,
  ): Promise<Result>;
  request(eventName: string, args: unknown[], transform = (answer: unknown) => answer) {
    return new Promise((resolve, reject) => {
      const { timeoutMs } = this;
      let forget: (() => void) | undefined;
      const stopDeadline = this.#startDeadline(timeoutMs, () => {
        forget?.();
        reject(`${eventName} timed out after ${timeoutMs}ms`);
      });
      const onAnswer = (error: unknown, result: unknown) => {
        stopDeadline();
        if (error !== undefined && error !== null) return reject(error);
        try {
          resolve(transform(result));
        } catch (failure) {
          console.error(
            `Error connection.emit callback for ${describeCall(eventName, args)}`,
            cutOutsideFailure(failure),
          );
          reject(failure);
        }
      };
      try {
        forget = this.socket.emit(eventName, args, onAnswer);
      } catch (failure) {
        stopDeadline();
        console.error(`Error connection.emit for ${describeCall(eventName, args)}`, failure);
        if (errorMessage(failure).includes('bad public key size')) void this.close();
        reject(failure);
      }
    });
  }

  on(eventName: string, handler: RemoteCallHandler): void {
    this.socket.on(eventName, (args, reply) => void this.#answer(eventName, handler, args, reply));
  }

  /** Answers the calls of that name one after another: the next only when the answer before it has left. */
  onInTurn(eventName: string, handler: RemoteCallHandler): void {
    const line = new KeyedQueue();
    this.socket.on(eventName, (args, reply) => {
      void line.run(eventName, () => this.#answer(eventName, handler, args, reply));
    });
  }

  exposeRPC(name: string, handler: RemoteCallHandler): void;
  exposeRPC(handler: RemoteCallHandler, name?: string): void;
  exposeRPC(first: string | RemoteCallHandler, second?: string | RemoteCallHandler): void {
    if (typeof first === 'function')
      this.on(typeof second === 'string' ? second : first.name, first);
    else if (typeof second === 'function') this.on(first, second);
  }

  removeAllListeners(eventName?: string): void {
    this.socket.removeAllListeners(eventName);
  }

  /** Calls back once, when the socket closes or the proven identity is reset or replaced. */
  onEnded(listener: () => void): () => void {
    return this.#endListeners.add(listener);
  }

  /** Runs the client's half. `vetServer` throws for a wrong device, before that learns who is calling. */
  async doHandshake(
    serverAddress: string,
    vetServer?: (server: DeviceInfo) => void,
  ): Promise<DeviceHandshake> {
    const address = normalizeAddress(serverAddress);
    this.reset();
    const generation = this.handshakeGeneration;
    // A step that fails keeps its own reason: the other end closes the socket right after it says why.
    const step = async <Result>(work: Promise<Result>) => {
      const result = await work;
      this.assertHandshakeCurrent(generation);
      return result;
    };
    try {
      await step(this.emit('reset'));
      const server = readSignedDeviceInfo(await step(this.emit('requestDeviceInfo')));
      const { localDevice } = this;
      if (server.userId === localDevice.userId && server.publicKey !== localDevice.publicKey) {
        await step(detectIdentityRotatedAway(localDevice, server));
      }
      vetServer?.(server);

      const box = this.initiateHandshake(address, server);
      const record = await step(
        this.request('completeHandshake', [box], (answer) =>
          this.acceptHandshakeReply(answer, address, server, generation),
        ),
      );
      await step(applyContestOf(record));
      this.trustLevel = await step(this.getTrustLevel(this.remoteDeviceInfo, true));
      this.#assertTrusted(this.trustLevel);
      return record;
    } catch (error) {
      if (errorMessage(error) === CLOCKS_APART) this.onClocksApart?.(this.remoteDeviceInfo);
      this.#observe('failed', error);
      if (this.handshakeGeneration === generation) this.reset();
      throw error;
    }
  }

  initiateHandshake(serverAddress: string, server: DeviceInfo): DataBox {
    this.#remoteDeviceInfo = server;
    this.#dropPendingHandshake();
    this.requireFrameCipher();
    const { frameCrypto, secretKey } = newFrameCrypto();
    try {
      const { localDevice, connectionId } = this;
      const signed = localDevice.getHandshake(
        connectionId,
        serverAddress,
        frameCrypto,
        peekLocalKeyContest(),
      );
      const box = localDevice.boxDataForDevice(signed, server);
      this.#pendingHandshake = { secretKey, timestamp: signed.contents.timestamp };
      return box;
    } catch (error) {
      secretKey.fill(0);
      throw error;
    }
  }

  acceptHandshakeReply(
    box: unknown,
    serverAddress: string,
    server: DeviceInfo,
    generation: number,
  ): DeviceHandshake {
    this.assertHandshakeCurrent(generation);
    const answer = openHandshakeBox(this.localDevice, box);
    assertAnswerMatches(answer, server, this.connectionId);
    const { record } = answer;
    try {
      const remoteEphemeralBoxKey = ephemeralBoxKeyOf(record);
      if (!this.#pendingHandshake) throw new Error('No handshake is pending on this connection');
      const keys = this.localDevice.deriveFrameKeys({
        ephemeralSecretKey: this.#pendingHandshake.secretKey,
        remoteEphemeralBoxKey,
        remotePublicBoxKey: record.publicBoxKey,
        connectionId: this.connectionId,
        clientDeviceId: this.localDevice.deviceId,
        serverDeviceId: record.deviceId,
        timestamp: this.#pendingHandshake.timestamp,
      });
      this.requireFrameCipher()(frameKeysForRole(keys, 'client'), 'both');
    } finally {
      this.#dropPendingHandshake();
    }
    const userName = record.userName ?? server.userName;
    const deviceName = record.deviceName ?? server.deviceName;
    this.#markVerified(
      { ...server, ...(userName && { userName }), ...(deviceName && { deviceName }) },
      normalizeAddress(serverAddress),
    );
    return record;
  }

  /** The server's half of the handshake. Answers this side's record, unsigned. */
  async completeHandshake(box: unknown): Promise<DeviceHandshake> {
    const { handshakeGeneration: generation, localDevice, connectionId } = this;
    this.assertHandshakeCurrent(generation);
    const { signed, record: client } = openHandshakeBox(localDevice, box);
    if (Math.abs(client.timestamp - Date.now()) > this.handshakeTimestampToleranceMs) {
      if (signed.publicKey === client.publicKey) this.onClocksApart?.(client);
      throw new Error(CLOCKS_APART);
    }
    const address = this.#ownAddressFor(client.serverAddress);
    const remoteEphemeralBoxKey = ephemeralBoxKeyOf(client);
    const armFrameCipher = this.requireFrameCipher();

    const { frameCrypto, secretKey } = newFrameCrypto();
    const frameKeys = localDevice.deriveFrameKeys({
      ephemeralSecretKey: secretKey,
      remoteEphemeralBoxKey,
      remotePublicBoxKey: client.publicBoxKey,
      connectionId,
      clientDeviceId: client.deviceId,
      serverDeviceId: localDevice.deviceId,
      timestamp: client.timestamp,
    });
    const answer = localDevice.handshakeResponse(
      signed,
      connectionId,
      address,
      frameCrypto,
      peekLocalKeyContest(),
    );

    await applyContestOf(client);
    this.assertHandshakeCurrent(generation);
    const trustLevel = await this.getTrustLevel(client, true);
    this.assertHandshakeCurrent(generation);
    this.#assertTrusted(trustLevel);

    // The client has no keys until it reads the answer, so the send side is armed only after that.
    this.#pendingSendArming = frameKeysForRole(frameKeys, 'server');
    armFrameCipher(this.#pendingSendArming, 'receive');
    this.trustLevel = trustLevel;
    this.#markVerified(deviceInfoSchema.parse(client), address);
    return answer;
  }

  async handleCompleteHandshakeRPC(args: unknown, reply: Reply): Promise<void> {
    const generation = this.handshakeGeneration;
    try {
      const record = await this.completeHandshake(toArgumentList(args)[0]);
      this.assertHandshakeCurrent(generation);
      const answer = this.localDevice.signAndBoxDataForDevice(record, this.#remoteDeviceInfo);
      const armFrameCipherAfter = this.#pendingSendArming;
      this.#pendingSendArming = undefined;
      void reply(undefined, answer, { armFrameCipherAfter });
    } catch (error) {
      this.#observe('failed', error);
      if (errorMessage(error) === CLOCKS_APART) console.warn(`Refused a device: ${CLOCKS_APART}`);
      else console.error('Error handling completeHandshake', cutOutsideFailure(error));
      void reply(errorToCallFailure(error));
      return;
    }
    if (!this.onHandshakeComplete) return;
    setTimeout(() => {
      if (this.#isHandshakeCurrent(generation)) this.onHandshakeComplete?.(this.remoteDeviceInfo);
    }, HANDSHAKE_COMPLETE_DELAY_MS);
  }

  requireFrameCipher(): (keys: RoleFrameKeys, direction: CipherDirection) => void {
    if (!this.socket.armFrameCipher) {
      throw new Error("This transport can't encrypt frames, so it can't carry a connection");
    }
    return this.socket.armFrameCipher.bind(this.socket);
  }

  assertHandshakeCurrent(generation: number): void {
    if (!this.#isHandshakeCurrent(generation)) {
      throw new Error('Connection was closed or reset during the handshake');
    }
  }

  /** Forgets the remote side. The frame cipher stays as it is. */
  reset(): void {
    const wasVerified = this.#verified;
    this.#verified = false;
    this.#remoteDeviceInfo = NO_DEVICE;
    this.#connectionAddress = undefined;
    this.trustLevel = TrustLevel.Unknown;
    this.#dropPendingHandshake();
    this.#pendingSendArming = undefined;
    this.handshakeGeneration++;
    if (wasVerified) this.#endListeners.notifyAndClear();
  }

  resetRemote(): void {
    this.reset();
    this.emit('reset').catch((failure) => {
      console.warn(`Remote reset was not acknowledged: ${cutOutsideText(errorMessage(failure))}`);
    });
  }

  closeLocal(): void {
    this.reset();
    this.removeAllListeners();
    this.socket.disconnect();
  }

  async close(): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    if (this.socket.connected) {
      await withTimeout(this.emit('close'), CLOSE_GRACE_MS, 'No answer').catch(() => {});
    }
    this.closeLocal();
  }

  /** The round trip in milliseconds. */
  async ping(): Promise<number> {
    if (!this.#verified) throw new Error('Cannot ping unverified connection');
    const startedAt = performance.now();
    await this.emit(PING_CALL);
    return performance.now() - startedAt;
  }

  getStats(): ConnectionStats | undefined {
    return this.socket.stats && sampleConnectionStats(this.socket.stats);
  }

  /** Runs `giveUp` unless it is stopped in time. The time begins anew while something long is under way. */
  #startDeadline(timeoutMs: number, giveUp: () => void): () => void {
    const bytesMoved = () => {
      const { bytesReceived = 0, bytesSent = 0 } = this.socket.stats ?? {};
      return bytesReceived + bytesSent;
    };
    let movedBefore = bytesMoved();
    let extensionCount = 0;
    const check = () => {
      const isBusy = bytesMoved() - movedBefore > LONG_TRANSFER_BYTES;
      if (!isBusy || extensionCount++ >= MAX_DEADLINE_EXTENSIONS) return giveUp();
      movedBefore = bytesMoved();
      timer = setTimeout(check, timeoutMs);
    };
    let timer = setTimeout(check, timeoutMs);
    return () => clearTimeout(timer);
  }

  #answerAsServer(): void {
    this.on('reset', () => this.reset());
    this.on('requestDeviceInfo', () => this.localDevice.getDeviceInfo());
    // Handled on the socket itself, since the answer carries a send option.
    this.socket.on('completeHandshake', (args, reply) => {
      void this.handleCompleteHandshakeRPC(args, reply);
    });
    // Whatever device the call names, it is answered for the one that proved itself.
    this.on('getTrustLevel', async () => {
      const level = await this.getTrustLevel(this.remoteDeviceInfo, false);
      console.log(`Sending client trust level ${level}`);
      return level;
    });
  }

  async #answer(eventName: string, handler: RemoteCallHandler, received: unknown, reply: Reply) {
    if (!this.#verified && !CALLS_BEFORE_HANDSHAKE.includes(eventName)) {
      console.warn(`Ignoring event from unverified connection: ${eventName}`);
      void reply(
        `Connection not verified.  Handshake must be completed successfully before calling ${eventName}`,
      );
      return;
    }
    const args = toArgumentList(received);
    try {
      await reply(undefined, await handler(...args));
    } catch (error) {
      if (!(error instanceof Refusal)) {
        console.error(`Error handling ${describeCall(eventName, args)}`, cutOutsideFailure(error));
      }
      void reply(errorToCallFailure(error));
    }
  }

  #ownAddressFor(dialledAddress: string): string {
    const addresses = this.localDeviceServerAddresses ?? [];
    const dialled = normalizeAddress(dialledAddress);
    return addresses.includes(dialled) ? dialled : (addresses[0] ?? 'unknown');
  }

  #assertTrusted(trustLevel: TrustLevel): void {
    if (trustLevel >= TrustLevel.Unknown) return;
    this.resetRemote();
    throw new ConnectionTrustError();
  }

  #markVerified(remoteDeviceInfo: DeviceInfo, address: string): void {
    const wasVerified = this.#verified;
    this.#remoteDeviceInfo = remoteDeviceInfo;
    this.#connectionAddress = address;
    this.#verified = true;
    this.#observe('authenticated');
    if (wasVerified) this.#endListeners.notifyAndClear(); // another device may be at the other end now
  }

  #isHandshakeCurrent(generation: number): boolean {
    return generation === this.handshakeGeneration && this.socket.connected;
  }

  #dropPendingHandshake(): void {
    this.#pendingHandshake?.secretKey.fill(0);
    this.#pendingHandshake = undefined;
  }

  #observe(stage: HandshakeStage, error?: unknown): void {
    try {
      this.onHandshakeObserved?.(stage, error);
    } catch {
      // An observer has no say in the handshake.
    }
  }
}

export function normalizeAddress(address: string): string {
  return address.toLowerCase().replace(/\/$/, '');
}

async function applyContestOf({ keyContest }: DeviceHandshake): Promise<void> {
  const userContext = peekUserContext();
  if (!keyContest || !userContext) return;
  try {
    await applyKeyContest(userContext.userDataContext, keyContest);
  } catch (error) {
    console.warn('Could not apply a key contest from the handshake', cutOutsideFailure(error));
  }
}

function toArgumentList(args: unknown): unknown[] {
  if (Array.isArray(args)) return args;
  return args === undefined ? [] : [args];
}

// Names a call without its values: they may be keys or file contents, and other devices can read our logs.
function describeCall(eventName: string, args: unknown[]): string {
  return `${eventName}(${countOf(args.length, 'argument')})`;
}
