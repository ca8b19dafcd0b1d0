/*
 * Times sending 32 MiB over a sealed connection through the sidecar against the same load over a
 * bare data channel. A second process answers both links. Each opener connects fully and then
 * returns a function that sends one load, so no connection setup falls inside the race. The peer
 * process serves both sides and is therefore stopped last, after the local ends are closed.
 */
import { randomBytes } from 'node:crypto';
import { cleanup, PeerConnection } from 'node-datachannel';
import { installHostCodecs } from '../orvel-device/native/codecs';
import { WebRTCSidecar } from '../orvel-device/sidecar/web-rtc-sidecar';
import { Device } from '../sdk/device-links/device';
import type { WebRtcSignal } from '../sdk/device-links/sidecar/sidecar-wire';
import { wrapWrtc } from '../sdk/device-links/wire/wrap-binary-peer';
import { TrustLevel } from '../sdk/system/levels';
import { newid } from '../sdk/util/ids';
import { startProgram } from '../test/support/program';
import { sidecarBinary } from '../test/support/sidecar';
import { byteSender } from './byte-stream';
import { race, report } from './measure';
import type { SidecarPeer } from './programs/sidecar-peer';

const MIB = 1024 * 1024;
const TOTAL_MIB = 32;
const FRAME = randomBytes(64 * 1024);

installHostCodecs();
const binaryPath = await sidecarBinary();
const peer = await startProgram<SidecarPeer>('bench/programs/sidecar-peer.ts');
const sidecar = new WebRTCSidecar({ binaryPath });
const bare = new PeerConnection('bare', { iceServers: [], bindAddress: '127.0.0.1' });

report({
  name: 'sealed link against the bare data channel',
  ...(await race(await openSealed(), await openBare())),
  per: [TOTAL_MIB, 'MiB'],
  aim: 1 / 0.7,
});
sidecar.dispose();
bare.close();
cleanup();
await peer.stop();

/** Host, sidecar, sidecar, host. */
async function openSealed(): Promise<() => Promise<void>> {
  await sidecar.whenReady();
  const connectionId = newid();
  const offer: WebRtcSignal[] = [];
  const onSignal = (signal: WebRtcSignal) => void offer.push(signal);
  const session = sidecar.createPairingSession({
    connectionId,
    initiator: true,
    iceServers: [],
    onSignal,
  });
  // The offer goes to the other process as one list, so gathering has to end first. A signal
  // pushed after the call would stay in this array.
  await session.peer.whenGathered();
  for (const signal of await peer.call('answerSealed', binaryPath, connectionId, offer))
    session.signal(signal);
  const connection = wrapWrtc(
    connectionId,
    session.peer,
    new Device(),
    true,
    async () => TrustLevel.Known,
  );
  // The handshake is finished before the sender is handed out, so its cost is not timed.
  await connection.doHandshake(`wrtc://${connectionId}`);
  return byteSender(connection, TOTAL_MIB * MIB);
}

/** Two processes with the library in each, and everything handed to it at once. */
async function openBare(): Promise<() => Promise<void>> {
  const gathered = new Promise<void>((resolve) => {
    bare.onGatheringStateChange((state) => state === 'complete' && resolve());
  });
  const channel = bare.createDataChannel('bare');
  const opened = new Promise<void>((resolve) => channel.onOpen(resolve));
  // Once gathering is complete the local description carries the candidates, so one exchange of
  // SDP is enough.
  await gathered;
  bare.setRemoteDescription(
    (await peer.call('answerBare', bare.localDescription()!.sdp))!,
    'answer',
  );
  await opened;

  // The channel keeps one handler for its whole life, and each run swaps in its own resolve.
  let onArrived = () => {};
  channel.onMessage(() => onArrived());
  return () =>
    new Promise((resolve) => {
      // Set before the first frame leaves, so that the reply cannot come too early to be noticed.
      onArrived = resolve;
      // 32 MiB in frames of 64 KiB makes 512 sends.
      for (let count = 0; count < (TOTAL_MIB * MIB) / FRAME.length; count++)
        channel.sendMessageBinary(FRAME);
      channel.sendMessage('end');
    });
}
