import { signUserObject } from '../../sdk/data/users/signing';
import type { AnchorRef } from '../../sdk/identity/anchors';
import type { AnchorOutcome } from '../../sdk/key-resolution/anchor-hooks';
import type { Identity } from './people';

export function anchorAt(name: string): AnchorRef {
  return { type: 'https', url: `https://${name}.example/identity` };
}

/** The same identity, with a signed list of anchors on its profile. */
export function anchored(identity: Identity, ...anchors: AnchorRef[]): Identity {
  return {
    ...identity,
    user: signUserObject({ ...identity.user, anchors }, identity.keys.secretKey),
  };
}

/** An anchor's answer that lists the identity's key, with the hand-over to it if there is one. */
export function listing({ userId, user }: Identity, maxAgeSeconds?: number): AnchorOutcome {
  const { publicKey, anchors = [], keySuccession } = user;
  const link = keySuccession?.at(-1);
  const issuedAt = link?.issuedAt ?? new Date().toISOString();
  const authorizedBy = link && { publicKey: link.publicKey, signature: link.signature };
  const keys = [{ publicKey, issuedAt, authorizedBy }];
  const document = { version: 1 as const, userId, keys, anchors, updatedAt: issuedAt };
  return { outcome: 'document', document, maxAgeSeconds };
}
