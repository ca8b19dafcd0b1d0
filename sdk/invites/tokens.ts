import { decodeBase64, encodeBase64 } from '../crypto/base64url';
import { newToken } from '../crypto/keys';
import { openSignedObject, signObjectWithSecretKey } from '../crypto/signatures';
import { bytesToText, textToBytes } from '../crypto/utf8';
import { environmentSetting } from '../util/environment';
import { isInviteExpired } from './lifetimes';
import {
  ORVEL_INVITE_VERSION,
  type OrvelInvite,
  type OrvelInviteContents,
  orvelInviteContentsSchema,
  orvelInviteSchema,
} from './shapes';

export interface ParseInviteOptions {
  expectType?: OrvelInvite['type'];
  allowExpired?: boolean;
  now?: Date | number;
}

/** The invite web page. The default is a reserved name, so that no stranger can serve that page. */
export const ORVEL_INVITE_URL_BASE =
  environmentSetting('ORVEL_INVITE_URL_BASE') ?? 'https://orvel.example/i';
export const ORVEL_INVITE_APP_FRAGMENT_PREFIX = '#invite=';

const NOT_AN_INVITE = 'Invite is not a valid Orvel invite';

export function createInviteToken(
  offer: Omit<OrvelInviteContents, 'v'>,
  secretKey: string,
): OrvelInvite {
  const contents = orvelInviteContentsSchema.parse({ ...offer, v: ORVEL_INVITE_VERSION });
  const { publicKey, signature } = signObjectWithSecretKey(contents, secretKey);
  if (publicKey !== contents.inviter.publicKey) {
    throw new Error("Invite must be signed by the inviter's own key");
  }
  return orvelInviteSchema.parse({ ...contents, signature });
}

export function newInviteNonce(): string {
  return newToken(16);
}

export function encodeInviteToken(token: OrvelInvite): string {
  return encodeBase64(textToBytes(JSON.stringify(orvelInviteSchema.parse(token))));
}

/** A link with the token in its fragment, which a browser never sends to the web server. */
export function inviteUrl(token: OrvelInvite, base = ORVEL_INVITE_URL_BASE): string {
  return `${base}#${encodeInviteToken(token)}`;
}

export function inviteDeepLink(token: OrvelInvite): string {
  return inviteUrl(token, 'orvel://i');
}

/** Reads a token from any of its links or from its bare text, and proves the inviter signed it. */
export function parseInviteToken(text: string, options: ParseInviteOptions = {}): OrvelInvite {
  const token = findToken(text);
  assertSignedByInviter(token);
  if (options.expectType && token.type !== options.expectType) {
    throw new Error(`Expected a ${options.expectType} invite`);
  }
  if (!options.allowExpired && isInviteExpired(token, options.now)) {
    throw new Error('Invite has expired');
  }
  return token;
}

export function extractInviteTokenText(pasted: string): string {
  const trimmed = pasted.trim();
  const fragment = trimmed.slice(trimmed.indexOf('#') + 1).replace(/^invite=/, '');
  const [tokenText = ''] = fragment.split(/[?&\s]/, 1);
  if (!/^[A-Za-z0-9_-]{16,}$/.test(tokenText)) throw new Error(NOT_AN_INVITE);
  return tokenText;
}

/** Joins the pieces of a link: mail programs wrap it, quote its lines and put signs around it. */
function findToken(pasted: string): OrvelInvite {
  const start = Math.max(0, pasted.indexOf('eyJ')); // the `{"` of each token, in base64
  const pieces = pasted.slice(start).match(/[\w-]+/g) ?? [];
  let text = '';
  // 99 at most: a whole book, pasted by mistake, would keep the host busy.
  for (const piece of pieces.slice(0, 99)) {
    text += piece;
    try {
      return orvelInviteSchema.parse(JSON.parse(bytesToText(decodeBase64(text))));
    } catch {
      // The token goes on in the next piece.
    }
  }
  throw new Error(NOT_AN_INVITE);
}

function assertSignedByInviter({ signature, ...unchecked }: OrvelInvite): void {
  try {
    const contents = orvelInviteContentsSchema.parse(unchecked);
    openSignedObject({ contents, signature, publicKey: contents.inviter.publicKey });
  } catch {
    throw new Error('Invite signature is not valid');
  }
}
