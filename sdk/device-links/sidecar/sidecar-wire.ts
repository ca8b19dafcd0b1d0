// The frames between the host and the sidecar program, over its standard input and output: a length, a channel id and a
// body. Id 0 has commands and reports in JSON, any other id one message of that channel. The host opens channels with
// odd ids, and the sidecar with even ones.
import { LengthPrefixedReader, withLengthPrefix } from './length-prefixed';

/** Pairing needs this much; the frames of a device link stay within 64 KiB. */
export const MAX_CHANNEL_MESSAGE_BYTES = 96 * 1024;

type DescriptionType = 'offer' | 'answer';

export type WebRtcSignal =
  | { type: DescriptionType; sdp: { type: DescriptionType; sdp: string } }
  | { type: 'candidate'; candidate: { candidate: string; sdpMid?: string | null } };

/** A STUN server, or with credentials a TURN server. */
export interface IceEndpoint {
  hostname: string;
  port: number;
  username?: string;
  password?: string;
}

export type SidecarCommand =
  | {
      type: 'open';
      id: number;
      isInitiator: boolean;
      ice: IceEndpoint[];
      bindAddress?: string;
    }
  | { type: 'signal'; id: number; signal: WebRtcSignal }
  | { type: 'close'; id: number }
  | { type: 'listen'; port: number; keyFile: string; bindAddress?: string };

export type ChannelReport =
  | { type: 'signal'; signal: WebRtcSignal }
  /** No more candidates will come. */
  | { type: 'gathered' }
  /** The other side's description is set. */
  | { type: 'described' }
  | { type: 'opened' }
  /** `byteCount` more of the bytes that the host sent have left the sidecar's buffer. */
  | { type: 'written'; byteCount: number }
  | { type: 'closed'; reason: string };

export type SidecarReport =
  | (ChannelReport & { id: number })
  | { type: 'ready' }
  /** Sent again whenever the certificate has been renewed. */
  | { type: 'listening'; certificateHashes: string[] }
  | { type: 'not-listening'; reason: string }
  | { type: 'accepted'; id: number; clientId: string; address: string };

const CONTROL_ID = 0;
const ID_BYTES = 4;
const MAX_FRAME_BYTES = 1024 * 1024;

export function encodeControlFrame(message: SidecarCommand | SidecarReport): Uint8Array {
  return encodeDataFrame(CONTROL_ID, new TextEncoder().encode(JSON.stringify(message)));
}

export function encodeDataFrame(id: number, message: Uint8Array): Uint8Array {
  const head = new Uint8Array(ID_BYTES);
  new DataView(head.buffer).setUint32(0, id);
  return withLengthPrefix(head, message);
}

/** Reads frames without checking the control frames, since both ends are one build of ours. */
export function createFrameReader<Control extends SidecarCommand | SidecarReport>(
  onControl: (message: Control) => void,
  onData: (id: number, message: Uint8Array) => void,
): LengthPrefixedReader {
  const decoder = new TextDecoder();
  return new LengthPrefixedReader(MAX_FRAME_BYTES, (frame) => {
    const id = new DataView(frame.buffer).getUint32(0);
    const body = frame.subarray(ID_BYTES);
    if (id === CONTROL_ID) onControl(JSON.parse(decoder.decode(body)));
    else onData(id, body);
  });
}
