import { signUserObject } from '../../sdk/data/users/signing';
import { buildAnchorDocument } from '../../sdk/identity/anchor-document';
import type { AnchorOutcome } from '../../sdk/identity/anchor-hooks';
import type { AnchorRef } from '../../sdk/identity/anchors';
import { handOversOf } from '../../sdk/key-resolution/succession';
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

/** An anchor's answer that lists the identity's key, with the hand-overs that led to it. */
export function listing({ userId, user }: Identity, maxAgeSeconds?: number): AnchorOutcome {
  const { publicKey, anchors = [] } = user;
  const handOvers = handOversOf(user);
  const currentKey = handOvers.pop() ?? { publicKey, issuedAt: new Date().toISOString() };
  const document = buildAnchorDocument({ userId, currentKey, anchors, handOvers });
  return { outcome: 'document', document, maxAgeSeconds };
}
