import type { ChannelReport, WebRtcSignal } from '../sdk/device-links/sidecar/sidecar-wire';

/** One ordered, reliable way to another device, as the host drives it. */
export interface Channel {
  send(message: Uint8Array): void;
  signal?(signal: WebRtcSignal): void;
  /** Closes once all that was sent before has left. */
  close(): void;
}

/** The host, as one channel speaks to it. After "closed" it hears nothing more. */
export interface ChannelOwner {
  report(report: ChannelReport): void;
  deliver(message: Uint8Array): void;
}
