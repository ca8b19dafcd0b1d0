// The sidecar: WebRTC and WebTransport in a process of their own, so that a fault in their native
// code costs a few links and not the application. The frames of a device link pass it sealed.
import { cleanup } from 'node-datachannel';
import {
  createFrameReader,
  encodeControlFrame,
  encodeDataFrame,
  type SidecarCommand,
  type SidecarReport,
} from '../sdk/device-links/sidecar/sidecar-wire';
import { errorMessage } from '../sdk/util/errors';
import type { Channel, ChannelOwner } from './channel';
import { endWhenStuck } from './end-when-stuck';
import { WebRtcChannel } from './web-rtc-channel';
import { listenForWebTransport } from './web-transport/listener';

// A data channel cannot be paused, so a busy host would let a fast peer fill our memory.
const MAX_UNREAD_BYTES = 128 * 1024 * 1024;
// Time for the goodbyes to leave, so that the other devices need not wait for a missed ping.
const FAREWELL_MS = 300;
// The pause after the last connection. The WebRTC library takes 2 % of a core for as long as it runs.
const REST_AFTER_MS = 30_000;

const channelsById = new Map<number, Channel>();
let lastAcceptedId = 0;
let restTimer: NodeJS.Timeout | undefined;

const reader = createFrameReader(obey, (id, message) => {
  withChannel(id, (channel) => channel.send(message));
});
process.stdin.on('data', (chunk: Buffer) => reader.push(chunk));
process.stdin.once('close', end);
process.stdout.on('error', end);
// A terminal and a service manager signal every process at once. The host decides when we end.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});
// Node's own answer to this signal is a port through which any program of this machine can run code in here.
process.on('SIGUSR1', () => {});
endWhenStuck();
report({ type: 'ready' });

function obey(command: SidecarCommand): void {
  if (command.type === 'listen') return void listen(command);
  const { id } = command;
  if (command.type === 'signal') withChannel(id, (channel) => channel.signal?.(command.signal));
  else if (command.type === 'close') close(id);
  else {
    clearTimeout(restTimer);
    try {
      channelsById.set(id, new WebRtcChannel(command, ownerOf(id)));
    } catch (error) {
      close(id, errorMessage(error));
    }
  }
}

async function listen(command: SidecarCommand & { type: 'listen' }): Promise<void> {
  try {
    await listenForWebTransport(command, {
      onCertificates: (certificateHashes) => report({ type: 'listening', certificateHashes }),
      accept(channel, clientId, address) {
        lastAcceptedId += 2;
        channelsById.set(lastAcceptedId, channel);
        report({ type: 'accepted', id: lastAcceptedId, clientId, address });
        return ownerOf(lastAcceptedId);
      },
    });
  } catch (error) {
    report({ type: 'not-listening', reason: errorMessage(error) });
  }
}

function ownerOf(id: number): ChannelOwner {
  return {
    report(news) {
      if (!channelsById.has(id)) return;
      if (news.type === 'closed') close(id, news.reason);
      else report({ ...news, id });
    },
    deliver(message) {
      if (!channelsById.has(id)) return;
      if (process.stdout.writableLength > MAX_UNREAD_BYTES) close(id, 'The host fell behind');
      else process.stdout.write(encodeDataFrame(id, message));
    },
  };
}

/** The library throws at what a peer got wrong. That ends the peer's channel and no other. */
function withChannel(id: number, work: (channel: Channel) => void): void {
  try {
    const channel = channelsById.get(id);
    if (channel) work(channel);
  } catch (error) {
    close(id, errorMessage(error));
  }
}

/** Closes a channel, and tells the host if there is a reason: without one, the host itself has asked for it. */
function close(id: number, reason?: string): void {
  const channel = channelsById.get(id);
  channelsById.delete(id);
  channel?.close();
  if (reason) report({ type: 'closed', id, reason });
  clearTimeout(restTimer);
  restTimer = setTimeout(rest, REST_AFTER_MS);
}

/** Ends the library's threads. It starts them again for the next connection. */
function rest(): void {
  const isInUse = [...channelsById.values()].some((channel) => channel instanceof WebRtcChannel);
  if (!isInUse) cleanup();
}

function report(news: SidecarReport): void {
  process.stdout.write(encodeControlFrame(news));
}

function end(): void {
  for (const id of channelsById.keys()) close(id);
  setTimeout(() => {
    cleanup(); // or the library's threads crash the exit
    process.exit();
  }, FAREWELL_MS);
}
