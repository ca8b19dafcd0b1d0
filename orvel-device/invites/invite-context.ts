/*
 * Builds the sealed answers that the user gives to an invite. `acceptanceOf` and `declineOf` check
 * the row's parties, gather the user's own identity and seal a message to the counterpart. Nothing
 * is sent or stored here: the result is a pair of fields for the caller to write into the row.
 */
import type { UserContext } from '../../sdk/context/user-context';
import type { DataBox } from '../../sdk/crypto/boxes';
import type { Invite } from '../../sdk/data/invites';
import { anchorFields } from '../../sdk/data/users/signing';
import type { Device } from '../../sdk/device-links/device';
import { sealInviteEnvelope } from '../../sdk/group-approval/invite-envelope';
import type { InviteMessage } from '../../sdk/group-approval/invite-message';
import { INVITE_NAME_MAX_LENGTH, type InviteIdentity } from '../../sdk/invites/shapes';
import { cutText } from '../../sdk/util/text';
import { keyThatOpens } from '../identity/retired-key';
import type { Network } from '../net/managers';
import type { InviteRows } from './invite-rows';

export interface InviteContext {
  readonly userContext: UserContext;
  readonly localDevice: Device;
  readonly network: Network;
  /**
   * To be shared as one instance: its queue puts work in turn only among those who use the same
   * `InviteRows`.
   */
  readonly rows: InviteRows;
}

/** The fields by which a row carries a message to its counterpart. */
export type OutgoingMessage = Required<Pick<Invite, 'payload' | 'deliveryState'>>;

export async function ownIdentity({
  userContext,
  localDevice,
}: InviteContext): Promise<InviteIdentity> {
  // Id and keys come from the device, so they are there even without a profile. An empty name is
  // left out.
  const { userId, publicKey, publicBoxKey } = localDevice;
  const me = await userContext.getMe();
  return {
    userId,
    publicKey,
    publicBoxKey,
    ...(me?.name && { displayName: cutText(me.name, INVITE_NAME_MAX_LENGTH) }),
    ...(me && anchorFields(me)),
  };
}

/** See `keyThatOpens`. */
export function ownKeyFor(
  { userContext, localDevice }: InviteContext,
  box: DataBox,
): Promise<string> {
  return keyThatOpens(box, { userContext, keys: localDevice.keys });
}

export function outgoing(
  { localDevice }: InviteContext,
  message: InviteMessage,
  recipient: InviteIdentity,
): OutgoingMessage {
  // Sealed for the keys in `recipient` as given. A row from `InviteRows.get` carries the
  // counterpart's present key, while one read straight from `table` carries the key it was saved
  // with.
  const { box } = sealInviteEnvelope(message, localDevice.keys, recipient);
  return { payload: box, deliveryState: 'queued' };
}

export async function acceptanceOf(context: InviteContext, row: Invite): Promise<OutgoingMessage> {
  const { counterpart, nonce } = partiesOf(row);
  const by = await ownIdentity(context);
  const byDeviceId = context.localDevice.deviceId;
  const about = { inviteNonce: nonce, ...(row.groupId && { groupId: row.groupId }) };
  return outgoing(context, { kind: 'invite-accepted', ...about, by, byDeviceId }, counterpart);
}

/**
 * Needs only three fields, so no whole row has to exist. Unlike an acceptance, the message names
 * no device, and an empty reason is left out.
 */
export async function declineOf(
  context: InviteContext,
  row: Pick<Invite, 'counterpart' | 'nonce' | 'groupId'>,
  reason?: string,
): Promise<OutgoingMessage> {
  const { counterpart, nonce } = partiesOf(row);
  const by = await ownIdentity(context);
  const about = { inviteNonce: nonce, ...(row.groupId && { groupId: row.groupId }) };
  const message = { kind: 'invite-decline', ...about, by, ...(reason && { reason }) } as const;
  return outgoing(context, message, counterpart);
}

export function partiesOf({ counterpart, nonce }: Pick<Invite, 'counterpart' | 'nonce'>) {
  // Both fields may be absent from a row, but without them there is nobody to seal for and no
  // invite to refer to. An empty nonce counts as absent.
  if (!counterpart || !nonce) throw new Error('Invite names nobody to answer');
  return { counterpart, nonce };
}
