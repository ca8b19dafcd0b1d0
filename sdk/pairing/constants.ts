/**
 * Holds the version, limits, Socket.IO names and key labels that two pairing devices have to agree
 * on.
 */
export const DEVICE_PAIRING_PROTOCOL_VERSION = 3;
/**
 * 300,000 ms is five minutes; the clock skew below is two.
 */
export const DEVICE_PAIRING_TTL_MS = 300_000;
export const DEVICE_PAIRING_CLOCK_SKEW_MS = 120_000;

export const DEVICE_PAIRING_MAX_NAMEPLATE = 9999;
/**
 * This comes to 73,728 bytes, 8,192 more than the 65,536 characters an SDP may have.
 */
export const DEVICE_PAIRING_MAX_SIGNAL_BYTES = 72 * 1024;
export const DEVICE_PAIRING_MAX_TRANSPORT_BYTES = 96 * 1024;
export const DEVICE_PAIRING_MAX_ICE_CANDIDATES_PER_ROLE = 64;
export const DEVICE_PAIRING_MAX_WEBSOCKET_URLS = 8;

export const DEVICE_PAIRING_SIGNALING_NAMESPACE = '/device-pairing-v1';
export const DEVICE_PAIRING_SIGNALING_PATH = '/device-pairing-v1/socket.io';
export const DEVICE_PAIRING_WEBSOCKET_NAMESPACE = '/device-pairing-transport-v1';

export const DEVICE_PAIRING_SIGNALING_EVENTS = Object.freeze({
  createRoom: 'pairing:create-room',
  joinRoom: 'pairing:join-room',
  getIceServers: 'pairing:get-ice-servers',
  signal: 'pairing:signal',
  deleteRoom: 'pairing:delete-room',
  peerJoined: 'pairing:peer-joined',
  peerLeft: 'pairing:peer-left',
});

/**
 * HMAC-SHA256 of this text under the session key gives the signaling key, so devices with
 * different labels reject each other's signals.
 */
export const DEVICE_PAIRING_SIGNALING_LABEL = 'orvel-pairing-signaling-v3';
export const DEVICE_PAIRING_CONFIRM_LABEL = 'orvel-pairing-confirm-v3';
export const DEVICE_PAIRING_WEBSOCKET_TOKEN_LABEL = 'orvel-pairing-websocket-token-v3';
