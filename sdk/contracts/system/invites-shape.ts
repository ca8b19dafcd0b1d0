/*
 * Types the invites contract for callers: issuing contact and group invites, answering them, and
 * looking after the user's own. Issuing calls return an IssuedInvite to share, previewInvite
 * describes a token without acting on it, and most answering calls return an InviteResult that
 * refers to a row by inviteId.
 */
import type { Invite, InviteDeliveryState, InviteStatus } from '../../data/invites';
import type {
  GroupInviteMode,
  InviteGroup,
  InviteIdentity,
  InviteUses,
  OrvelInvite,
} from '../../invites/shapes';
import type { GroupMemberRole, TrustLevel } from '../../system/levels';

export interface InvitesContract {
  tools: {
    createContactInvite(input?: {
      profile?: boolean;
      expiresInMs?: number;
    }): Promise<{ invite: IssuedInvite }>;
    createGroupInvite(input: {
      groupId: string;
      role?: GroupMemberRole;
      mode?: GroupInviteMode;
      expiresInMs?: number;
      uses?: InviteUses;
    }): Promise<{ invite: IssuedInvite }>;
    inviteContactToGroup(input: {
      groupId: string;
      userId: string;
      role?: GroupMemberRole;
    }): Promise<{ result: InviteResult }>;

    previewInvite(input: { token: string }): Promise<{ preview: InvitePreview }>;
    /**
     * Both token and inviteId are optional to the compiler, which therefore accepts a call with
     * neither. Pass token for a pasted or scanned invite, inviteId for a row from the list.
     */
    acceptInvite(input: {
      token?: string;
      inviteId?: string;
      trustLevel?: TrustLevel;
    }): Promise<{ result: InviteResult }>;
    declineInvite(input: { inviteId: string }): Promise<{ result: InviteResult }>;
    approveJoinRequest(input: {
      inviteId: string;
      /**
       * Replaces the role in the invite; leave it out to keep that one.
       */
      role?: GroupMemberRole;
    }): Promise<{ result: InviteResult }>;
    denyJoinRequest(input: { inviteId: string }): Promise<{ result: InviteResult }>;

    revokeInvite(input: { inviteId: string }): Promise<{ result: InviteResult }>;
    regenerateProfileInvite(): Promise<{ invite: IssuedInvite }>;
    syncMailbox(): Promise<{ received: number; sent: number }>;
    listInvites(input?: {
      status?: InviteStatus;
      direction?: Invite['direction'];
    }): Promise<{ invites: Invite[] }>;
  };
}

export interface IssuedInvite {
  token: OrvelInvite;
  /** The invite link, which is also what the QR code shows. */
  url: string;
  encoded: string;
}

/**
 * Picks only the inviter's id and name, and adds facts about the reader, such as knownContact.
 * Since expired is a field, an outdated token can still be described.
 */
export interface InvitePreview {
  type: OrvelInvite['type'];
  inviter: Pick<InviteIdentity, 'userId' | 'displayName'>;
  /**
   * Optional, so check it before reading the group's name or role.
   */
  group?: Pick<InviteGroup, 'name' | 'role' | 'mode'> & {
    alreadyMember: boolean;
  };
  expiresAt: string;
  expired: boolean;
  knownContact: boolean;
}

/** How an invite stands as the call ends. Its row in `Invites` tells what happens afterwards. */
export interface InviteResult {
  inviteId: string;
  status: InviteStatus;
  /** "queued" until the other person can be reached. */
  deliveryState?: InviteDeliveryState;
  groupId?: string;
}
