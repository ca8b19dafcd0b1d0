import { newKeys } from '../../sdk/crypto/keys';
import { createInviteToken, encodeInviteToken, newInviteNonce } from '../../sdk/invites/tokens';
import { newid } from '../../sdk/util/ids';

/** The text of a genuine contact invite from somebody who has no device. */
export function contactInviteFrom(displayName: string, lifetimeMs = 3_600_000): string {
  const { secretKey, ...keys } = newKeys();
  const inviter = { userId: newid(), ...keys, displayName };
  const expiresAt = new Date(Date.now() + lifetimeMs).toISOString();
  const terms = { type: 'contact', nonce: newInviteNonce(), epoch: 0, uses: 1 } as const;
  return encodeInviteToken(createInviteToken({ ...terms, inviter, expiresAt }, secretKey));
}
