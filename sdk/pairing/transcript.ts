/*
 * Describes what both devices must agree on about a pairing and reduces it to one hash. For
 * WebRTC, the binding to the link comes from the certificate fingerprints in the offer and the
 * answer.
 */
import { z } from 'zod';
import { hashObject } from '../crypto/hashes';
import { deviceInfoSchema } from '../data/devices/device-records';
import {
  pairingEndpointNonceSchema,
  pairingNameplateSchema,
  pairingServiceOriginSchema,
  pairingTransportSchema,
  pairingVersionSchema,
} from './elements';

/** Names both devices and the very link between them, so that nobody can sit in the middle. */
export const devicePairingTranscriptSchema = z.strictObject({
  version: pairingVersionSchema,
  serviceOrigin: pairingServiceOriginSchema,
  nameplate: pairingNameplateSchema,
  sourceIdentity: deviceInfoSchema,
  destinationIdentity: deviceInfoSchema,
  sourceEndpointNonce: pairingEndpointNonceSchema,
  destinationEndpointNonce: pairingEndpointNonceSchema,
  transport: pairingTransportSchema,
  transportBinding: z.string().min(1).max(4096),
});
export type DevicePairingTranscript = z.infer<typeof devicePairingTranscriptSchema>;

/**
 * Matches 32 hex bytes: 31 with a colon and a last one without. The trailing \s* takes the
 * carriage return that ends SDP lines, and matchAll throws without the g flag.
 */
const FINGERPRINT_LINE = /^a=fingerprint:sha-256[^\S\n]+((?:[\da-f]{2}:){31}[\da-f]{2})\s*$/gim;

export function computeDevicePairingTranscriptHash(transcript: DevicePairingTranscript): string {
  return hashObject(devicePairingTranscriptSchema.parse(transcript));
}

/**
 * The order counts: both devices must put the offer first, or their transcripts hash differently.
 */
export function webRtcPairingTransportBinding(offerSdp: string, answerSdp: string): string {
  return `${extractSha256SdpFingerprint(offerSdp)}|${extractSha256SdpFingerprint(answerSdp)}`;
}

export function extractSha256SdpFingerprint(sdp: string): string {
  const found = Array.from(sdp.matchAll(FINGERPRINT_LINE), (line) => line[1]!.toUpperCase());
  if (found.length === 0) {
    throw new Error('WebRTC description did not contain a SHA-256 fingerprint');
  }
  // Case, repeats and line order must not change the result: fingerprints b, A, B in the SDP give
  // "A,B".
  return [...new Set(found)].sort().join(',');
}
