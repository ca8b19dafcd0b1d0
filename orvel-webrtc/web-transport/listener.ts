import { type KeyObject, randomBytes } from 'node:crypto';
import { createSocket, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { sleep } from '../../sdk/util/timers';
import { certificateOfWeek, keyToPem, loadOrCreateKey, weekOf } from './certificates';
import { loadQuic, type Quic, type QuicConfig, type UdpAddress } from './quic';
import { type AcceptChannel, WebTransportSession } from './session';

export interface ListenerEvents {
  /** Called at the start and whenever the week turns, with this week's hash and next week's. */
  onCertificates(hashes: string[]): void;
  accept: AcceptChannel;
}

// The host bounds the sessions that it has been told of; this bounds those that never get so far.
const MAX_UNACCEPTED = 64;
const BIND_TRIES = 5;
const BIND_RETRY_MS = 250;
const RENEWAL_CHECK_MS = 60_000;
// The silence after which a connection ends: three pings of a device link.
const IDLE_TIMEOUT_MS = 90_000;
const WINDOW_BYTES = 1024 * 1024;

/** Serves WebTransport on a UDP port until the process ends. Fails when it cannot begin. */
export async function listenForWebTransport(
  { port, keyFile, bindAddress }: { port: number; keyFile: string; bindAddress?: string },
  { onCertificates, accept }: ListenerEvents,
): Promise<void> {
  const quic = loadQuic();
  const key = loadOrCreateKey(keyFile);
  const socket = await bindSocket(port, bindAddress);
  const local = { host: socket.address().address, port };
  const sessionsByConnectionId = new Map<string, WebTransportSession>();
  /** Oldest first. */
  const unaccepted = new Set<WebTransportSession>();
  let week: number | undefined;
  let config: QuicConfig;

  function renew(): void {
    if (week === weekOf(Date.now())) return;
    week = weekOf(Date.now());
    const current = certificateOfWeek(key, week);
    config = createConfig(quic, key, current.pem);
    onCertificates([current.hash, certificateOfWeek(key, week + 1).hash]);
  }

  function begin(firstId: string, from: UdpAddress): WebTransportSession {
    const [oldest] = unaccepted;
    if (unaccepted.size >= MAX_UNACCEPTED) oldest?.abort('Too many connections');
    const ownId = randomBytes(quic.MAX_CONN_ID_LEN);
    const ids = [firstId, ownId.toString('hex')];
    const session = new WebTransportSession(
      quic.Connection.accept(ownId, null, local, from, config),
      {
        // A packet that cannot leave is a lost packet, which QUIC sends again.
        sendPacket: (packet, to) => socket.send(packet, to.port, to.host, () => {}),
        accept(clientId) {
          unaccepted.delete(session);
          return accept(session, clientId, from.host);
        },
        onEnded() {
          unaccepted.delete(session);
          for (const id of ids) sessionsByConnectionId.delete(id);
        },
      },
    );
    unaccepted.add(session);
    for (const id of ids) sessionsByConnectionId.set(id, session);
    return session;
  }

  function route(packet: Buffer, from: UdpAddress): void {
    const { ty, version, dcid } = quic.Header.fromSlice(packet, quic.MAX_CONN_ID_LEN);
    const id = Buffer.from(dcid).toString('hex');
    // A short first packet would make us answer a forged address with more than it was sent.
    const isFirst = ty === quic.Type.Initial && packet.length >= quic.MIN_CLIENT_INITIAL_LEN;
    const session =
      sessionsByConnectionId.get(id) ??
      (isFirst && quic.versionIsSupported(version) ? begin(id, from) : undefined);
    session?.receive(packet, { from, to: local });
  }

  renew();
  setInterval(renew, RENEWAL_CHECK_MS);
  socket.on('error', (error) => console.error(`WebTransport socket: ${error.message}`));
  socket.on('message', (packet, sender) => {
    try {
      if (sender.port !== 0) route(packet, { host: sender.address, port: sender.port });
    } catch {
      // Anybody can send anything to a UDP port.
    }
  });
}

/** Binds the UDP port, with some patience: after a restart, the sidecar before us may still be saying its goodbyes. */
async function bindSocket(port: number, address: string | undefined): Promise<Socket> {
  for (let tries = 1; ; tries++) {
    const socket = createSocket({ type: 'udp4', recvBufferSize: WINDOW_BYTES });
    try {
      await once(socket.bind(port, address), 'listening');
      return socket;
    } catch (error) {
      socket.close();
      if (tries === BIND_TRIES) throw error;
      await sleep(BIND_RETRY_MS);
    }
  }
}

function createConfig(quic: Quic, key: KeyObject, certificatePem: string): QuicConfig {
  const certificate = Buffer.from(certificatePem);
  const config = quic.Config.withBoringSslCtx(
    false,
    false,
    null,
    [keyToPem(key)],
    [certificate],
    null,
  );
  config.setApplicationProtos(['h3']);
  config.setMaxIdleTimeout(IDLE_TIMEOUT_MS);
  config.setMaxSendUdpPayloadSize(1350);
  config.setInitialMaxData(WINDOW_BYTES);
  config.setInitialMaxStreamDataBidiRemote(WINDOW_BYTES);
  config.setInitialMaxStreamDataUni(WINDOW_BYTES);
  config.setInitialMaxStreamsBidi(4);
  config.setInitialMaxStreamsUni(8);
  config.enableDgram(true, 1, 1); // browsers insist on datagrams; we read none
  return config;
}
