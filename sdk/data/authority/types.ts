import type { GroupMemberRole } from '../../system/levels';
import type { Group } from '../groups/groups';
import type { GroupMember } from '../groups/members';
import type { User } from '../users/users';
import type { UserRows } from './current-key';

/** A group's members with their roles and keys, as its signed rows prove them at one moment. It never changes. */
export interface GroupAuthority {
  readonly groupId: string;
  /** Absent when the personal store has no copy of the group's row. */
  readonly founderUserId?: string;
  /** The key on which all roles rest. After a recovery, the founder has another: see `isFounder`. */
  readonly founderKey?: string;
  /** The role of everyone who is not in `roles`. */
  readonly publicRole: GroupMemberRole;
  /** The roles by user id, in admission order, the founder first. A blocked user has `None`. */
  readonly roles: ReadonlyMap<string, GroupMemberRole>;
  /** The key each counted user signs with, by user id, in admission order. */
  readonly keys: ReadonlyMap<string, string>;
  /** The key that each member's row names, by user id, also of removed ones. Empty for one who was only blocked. */
  readonly grantedKeys: ReadonlyMap<string, string>;
  /** The user behind each key that signs. Of several with one key, the one with the highest role. */
  readonly signersByKey: ReadonlyMap<string, GroupSigner>;
  /** The group store's row, when it is accepted. */
  readonly group?: Group;
  /** The self-signed profiles, by user id. */
  readonly users: ReadonlyMap<string, User>;
  /** Whatever is stored of each user, signed or not: see `currentKey`. */
  readonly userRows: ReadonlyMap<string, UserRows>;
}

export interface GroupAuthorityInput {
  groupId: string;
  /** The personal copy of the group's row: the one row that is trusted without question. */
  pinnedGroup?: Group;
  /** The group store's row. */
  group?: Group;
  members: readonly GroupMember[];
  /** The personal store's rows first, then the group store's. */
  users: readonly User[];
}

export interface GroupSigner {
  signer: string;
  signerRole: GroupMemberRole;
}
