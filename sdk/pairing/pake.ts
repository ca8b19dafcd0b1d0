/*
 * Turns a parsed pairing code into a CPace session and its result into the pairing's keys. The
 * words become the password, while the origin and nameplate form the channel, so a difference in
 * either gives different keys. Shares cross this boundary as base64url text.
 */
import { decodeBase64, encodeBase64 } from '../crypto/base64url';
import { textToBytes } from '../crypto/utf8';
import { assertNameplate, type PairingCode } from './code';
import { cpaceLvCat, cpaceStart } from './cpace';
import type { PairingRole } from './elements';
import { derivePairingSessionKeys, type PairingSessionKeys } from './session-keys';

export interface PairingPake {
  readonly share: string;
  finish(peerShare: string): PairingSessionKeys;
}

/** Binds CPace to a code, a signaller and the two roles. Both devices must name the same origin. */
export function startPairingPake(
  role: PairingRole,
  code: PairingCode,
  serviceOrigin: string,
): PairingPake {
  // The two devices need opposite CPace roles, because the transcript puts the initiator's share
  // first on both sides.
  const session = cpaceStart(role === 'source' ? 'initiator' : 'responder', {
    password: pairingPasswordFromCode(code),
    channelId: pairingChannelId(serviceOrigin, code.nameplate),
    initiatorAd: textToBytes('source'),
    responderAd: textToBytes('destination'),
  });
  return {
    share: encodeBase64(session.share),
    finish(peerShare) {
      const sessionKey = session.finish(decodeBase64(peerShare));
      const keys = derivePairingSessionKeys(sessionKey);
      // The raw key is wiped once the separate keys have been derived from it.
      sessionKey.fill(0);
      return keys;
    },
  };
}

export function pairingPasswordFromCode({ words }: PairingCode): Uint8Array {
  return textToBytes(words.join('-'));
}

export function pairingChannelId(serviceOrigin: string, nameplate: number): Uint8Array {
  assertNameplate(nameplate);
  // Each piece gets a length prefix, so text cannot move between the origin and the nameplate and
  // still give the same bytes.
  return cpaceLvCat(...['orvel-device-pairing', serviceOrigin, `${nameplate}`].map(textToBytes));
}
