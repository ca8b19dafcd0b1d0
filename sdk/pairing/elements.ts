// Schemas that the messages of a pairing share.
import { z } from 'zod';
import { displayNameSchema } from '../data/users/users';
import { boundedArray } from '../util/bounded-array';
import {
  DEVICE_PAIRING_MAX_NAMEPLATE,
  DEVICE_PAIRING_MAX_WEBSOCKET_URLS,
  DEVICE_PAIRING_PROTOCOL_VERSION,
} from './constants';

/**
 * A literal, so a message from a device on another protocol version fails at parsing, before its
 * other contents are used.
 */
export const pairingVersionSchema = z.literal(DEVICE_PAIRING_PROTOCOL_VERSION);
/** Milliseconds since the epoch. */
export const pairingTimeSchema = z.number().int().positive();
/**
 * Unpadded base64url: "=" is refused, and so is the empty string.
 */
export const pairingBase64urlSchema = z.string().regex(/^[\w-]+$/);

/**
 * 32 bytes are 256 bits, and at six bits a character they take 43 characters without padding.
 */
export const pairingHashSchema = pairingBase64urlSchema.length(43);
export const pairingEndpointNonceSchema = pairingBase64urlSchema.length(43);
export const pairingPakeShareSchema = pairingBase64urlSchema.length(43);
export const pairingNameplateSchema = z.number().int().min(1).max(DEVICE_PAIRING_MAX_NAMEPLATE);
export const pairingTransportSchema = z.enum(['wrtc', 'ws']);

/** The source is signed in and hands over its credentials; the destination shows the code. */
export const pairingRoleSchema = z.enum(['source', 'destination']);
export type PairingRole = z.infer<typeof pairingRoleSchema>;

export function otherPairingRole(role: PairingRole): PairingRole {
  return role === 'source' ? 'destination' : 'source';
}

const urlTextSchema = z.string().min(1).max(2048);

export const pairingServiceOriginSchema = urlTextSchema.refine(
  (text) => urlWithScheme(text, /^https?:$/)?.origin === text,
  'Expected an HTTP(S) origin without a path',
);

/**
 * Unlike the origin above, this may have a path and need not be in canonical form, but it must
 * name a host.
 */
export const pairingWebSocketUrlSchema = urlTextSchema.refine(
  (text) => Boolean(urlWithScheme(text, /^(http|ws)s?:$/)?.hostname),
  'Expected an http(s) or ws(s) URL',
);

export const pairingRendezvousSchema = z.strictObject({
  version: pairingVersionSchema,
  serviceOrigin: pairingServiceOriginSchema,
  nameplate: pairingNameplateSchema,
  expiresAt: pairingTimeSchema,
});
export type PairingRendezvous = z.infer<typeof pairingRendezvousSchema>;

export const pairingSessionDescriptionSchema = z.strictObject({
  type: z.enum(['offer', 'answer']),
  sdp: z.string().min(1).max(65_536),
});
export type PairingSessionDescription = z.infer<typeof pairingSessionDescriptionSchema>;

export const pairingTransportOptionsSchema = z.strictObject({
  endpointNonce: pairingEndpointNonceSchema,
  webrtc: z.boolean(),
  websocket: z
    .strictObject({
      urls: boundedArray(pairingWebSocketUrlSchema, DEVICE_PAIRING_MAX_WEBSOCKET_URLS, 1),
    })
    .optional(),
});
export type PairingTransportOptions = z.infer<typeof pairingTransportOptionsSchema>;

/**
 * The value of "selected" picks the shape: "ws" requires a url, while "wrtc" refuses one, since
 * both objects are strict.
 */
export const pairingTransportChoiceSchema = z.discriminatedUnion('selected', [
  z.strictObject({ endpointNonce: pairingEndpointNonceSchema, selected: z.literal('wrtc') }),
  z.strictObject({
    endpointNonce: pairingEndpointNonceSchema,
    selected: z.literal('ws'),
    url: pairingWebSocketUrlSchema,
  }),
]);

/**
 * The nullish members may be null as well as absent, as in the browser's own candidate objects.
 */
export const pairingIceCandidateSchema = z.strictObject({
  candidate: z.string().min(1).max(4096),
  sdpMid: z.string().max(256).nullish(),
  sdpMLineIndex: z.number().int().min(0).max(65_535).nullish(),
  usernameFragment: z.string().max(256).nullish(),
});
export type PairingIceCandidate = z.infer<typeof pairingIceCandidateSchema>;

/**
 * Only the scheme is checked here: "stun:", "turn:" and "turns:" pass, while "stuns:" does not.
 */
const iceServerUrlSchema = urlTextSchema.regex(/^(stun|turns?):/, 'Expected a STUN or TURN URL');

/**
 * The comparison is true when both members are absent or both are present, so a username alone
 * fails.
 */
export const pairingIceServerSchema = z
  .strictObject({
    urls: z.union([iceServerUrlSchema, boundedArray(iceServerUrlSchema, 16, 1)]),
    username: z.string().min(1).max(256).optional(),
    credential: z.string().min(1).max(512).optional(),
  })
  .refine(
    ({ username, credential }) => (username === undefined) === (credential === undefined),
    'TURN username and credential must be supplied together',
  );
export type PairingIceServer = z.infer<typeof pairingIceServerSchema>;

export const pairingDevicePresentationSchema = z.strictObject({
  deviceName: displayNameSchema.optional(),
  userName: displayNameSchema.optional(),
  deviceType: z.string().max(64).optional(),
});
export type PairingDevicePresentation = z.infer<typeof pairingDevicePresentationSchema>;

/**
 * Answers undefined both for text that is no URL and for a scheme that doesn't match, so the
 * refinements above fail with their own message instead of throwing. URL.protocol includes the
 * colon, which is why the patterns end in one.
 */
function urlWithScheme(text: string, scheme: RegExp): URL | undefined {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  return url && scheme.test(url.protocol) ? url : undefined;
}
