/*
 * Turns the session key of a pairing into purpose-bound keys, and computes and checks MACs over
 * whole records. macOfText does the work for the rest: HMAC-SHA-256 over UTF-8 text, given back as
 * base64. Keys travel between these functions as base64 strings, except for the raw session key
 * that starts the chain.
 */
import { equalBytes } from '@noble/curves/utils.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { decodeBase64, encodeBase64 } from '../crypto/base64url';
import { textToBytes } from '../crypto/utf8';
import { resultOr } from '../util/errors';
import { stableStringify } from '../util/stable-stringify';
import {
  DEVICE_PAIRING_CONFIRM_LABEL,
  DEVICE_PAIRING_SIGNALING_LABEL,
  DEVICE_PAIRING_WEBSOCKET_TOKEN_LABEL,
} from './constants';

/** Equal on both devices only if they hold the same code. */
export interface PairingSessionKeys {
  signalingKey: string;
  confirmKey: string;
}

/**
 * A different label goes into each MAC, so a MAC made with one key does not pass under the other.
 */
export function derivePairingSessionKeys(sessionKey: Uint8Array): PairingSessionKeys {
  return {
    signalingKey: macOfText(DEVICE_PAIRING_SIGNALING_LABEL, sessionKey),
    confirmKey: macOfText(DEVICE_PAIRING_CONFIRM_LABEL, sessionKey),
  };
}

/**
 * Takes the key as base64, unlike derivePairingSessionKeys, which takes raw bytes.
 */
export function derivePairingWebSocketToken(key: string): string {
  return macOfText(DEVICE_PAIRING_WEBSOCKET_TOKEN_LABEL, decodeBase64(key));
}

/**
 * The stable serialisation matters: both devices must get the same text from equal records, or
 * their MACs differ.
 */
export function macOfRecord(record: object, key: string): string {
  return macOfText(stableStringify(record), decodeBase64(key));
}

/** Compares in constant time. */
export function isMacOfRecord(record: object, mac: string, key: string): boolean {
  // False is the fallback, so a received mac that fails to decode counts as no match instead of
  // ending in an exception.
  return resultOr(false, () =>
    equalBytes(decodeBase64(macOfRecord(record, key)), decodeBase64(mac)),
  );
}

function macOfText(text: string, key: Uint8Array): string {
  return encodeBase64(hmac(sha256, key, textToBytes(text)));
}
