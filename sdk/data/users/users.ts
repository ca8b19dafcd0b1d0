import { z } from 'zod';
import { dataContextOfTable, getUserContext } from '../../context/current';
import type { DataContext } from '../../context/data-context';
import { anchorRefSchema, sameAnchorList } from '../../identity/anchors';
import { recordIdOf } from '../../orm/record-id';
import { zodPeerId } from '../../orm/schema/field-schemas';
import { ProxyClientTableMethodCalls } from '../../orm/table/remote-table-methods';
import { Table } from '../../orm/table/table';
import type { DeleteOptions, SaveOptions } from '../../orm/types';
import { ASKED, UNASKED } from '../../orm/unasked';
import { cutText } from '../../util/text';
import { rowSignerSlot } from '../signing/row-signer-slot';
import { type RowSigner, signAsStored } from '../signing/signed-save';
import { defineSystemTable } from '../system-table';
import { getTableWriteCheck } from '../write-check';
import { verifyUserSignature, verifyUserSignedBySelf } from './signing';

export const DISPLAY_NAME_MAX_LENGTH = 128;
export const MAX_KEY_SUCCESSION = 8;

export const displayNameSchema = z.string().max(DISPLAY_NAME_MAX_LENGTH);

/** An earlier key, with its signature that hands over to the next link's key or the row's. */
export const keySuccessionLinkSchema = z.object({
  publicKey: z.string(),
  issuedAt: z.string(),
  signature: z.string(),
});
export type KeySuccessionLink = z.infer<typeof keySuccessionLinkSchema>;

export const userSchema = z.object({
  userId: zodPeerId,
  name: displayNameSchema,
  publicKey: z.string(),
  publicBoxKey: z.string(),
  anchors: z.array(anchorRefSchema).optional(),
  anchorsSignature: z.string().optional(),
  keySuccession: z.array(keySuccessionLinkSchema).max(MAX_KEY_SUCCESSION).optional(),
  signature: z.string().optional(),
});
export type User = z.infer<typeof userSchema>;

export type UserRowChangeDecision =
  { action: 'apply'; row: User } | { action: 'refuse' | 'defer'; reason: string };

/** Decides about a row that would replace a stored one. */
export type UserRowChangeGuard = (
  personalContext: DataContext,
  incoming: User,
  stored: User,
) => Promise<UserRowChangeDecision>;

// A symbol, so that no caller can send this option over a link.
const identityResolution = Symbol('identityResolution');
type UserSaveOptions = SaveOptions & { [identityResolution]?: true };

const signerSlot = rowSignerSlot<RowSigner<User>>(
  '@orvel-app/orvel-sdk/user-signing',
  'User signing must be enabled to sign and save users. Call UsersTable.enableUserSigning(fn) to enable it.',
);
let rowChangeGuard: UserRowChangeGuard = refuseIdentityChanges;

/** The profiles a store knows. Only its user can change a signed one. */
export class UsersTable extends Table<User> {
  /** Set in the window, where the host applies the rules. */
  static isPassthrough = false;

  override async save(user: User, given: UserSaveOptions = {}): Promise<User> {
    const { [identityResolution]: isResolved, ...options } = { saveAsSnapshot: true, ...given };
    // A placeholder never replaces what is known of a user.
    if (options.weakInsert && !user.signature) options.insertOnly = true;
    if (UsersTable.isPassthrough || isResolved) return super.save(user, options);

    const { userContext } = await dataContextOfTable(this);
    const stored = await this.get(user.userId);
    if (!this.groupId && user.userId === userContext.userId) {
      // A profile travels whole: dated by the clock, a rename on a device that has not heard of a
      // rotation or of new anchors would undo them everywhere, and with them the user's roles.
      const isRename = stored !== undefined && hasSameKeysAndAnchors(user, stored);
      return super.save(user, isRename ? { ...UNASKED, ...options } : options);
    }
    if (!stored) {
      verifyUserSignature(user);
      return super.save(user, options);
    }
    if (options.insertOnly) return stored;

    const decision = await rowChangeGuard(userContext.userDataContext, user, stored);
    if (decision.action !== 'apply') throw new Error(decision.reason);
    if (user.publicKey === stored.publicKey) verifyUserSignature(user, stored);
    else verifyUserSignedBySelf(user);
    return super.save(decision.row, options);
  }

  override async delete(idOrUser: string | User, options?: DeleteOptions): Promise<void> {
    if (UsersTable.isPassthrough) return super.delete(idOrUser, options);
    const dataContext = await dataContextOfTable(this);
    const recordId = recordIdOf(idOrUser, this.primaryKeyName);
    // The next start would make the user a new, nameless profile, without anchors or earlier keys.
    if (recordId === dataContext.userContext.userId) {
      throw new Error('Your own profile cannot be deleted');
    }
    // A member's profile stays while the others keep it: it tells which key the member has now.
    const check = this.groupId ? getTableWriteCheck<User>(this.tableName) : undefined;
    await check?.(await this.get(recordId), undefined, { dataContext, recordId });
    return super.delete(idOrUser, options);
  }

  @ProxyClientTableMethodCalls()
  async signAndSave(user: User, options?: SaveOptions): Promise<User> {
    const signer = signerSlot.get();
    const signed = await signAsStored(this, signer, { ...user, name: cutDisplayName(user.name) });
    return this.save(signed, options);
  }

  static enableUserSigning(signer: RowSigner<User>): void {
    signerSlot.set(signer);
  }

  override async insert(_user: User): Promise<User> {
    throw new Error('UsersTable forbids insert; use save()');
  }

  override async update(_user: User): Promise<User> {
    throw new Error('UsersTable forbids update; use save()');
  }
}

export const Users = defineSystemTable({
  name: 'Users',
  description: 'users',
  schema: userSchema,
  primaryKeyName: 'userId',
  indexes: [{ fields: ['name'] }, { fields: ['publicKey'] }, { fields: ['publicBoxKey'] }],
  tableClass: UsersTable,
});

export async function getMe(): Promise<User> {
  const me = await (await getUserContext()).getMe();
  if (!me) throw new Error('My user object was not found in the DB. Is the user setup?');
  return me;
}

export function cutDisplayName(name: string): string {
  return cutText(name, DISPLAY_NAME_MAX_LENGTH);
}

/** Stores a row past the guard and the signature rules. Only for what the identity module confirmed. */
export function writeResolvedUserKey(dataContext: DataContext, user: User): Promise<User> {
  return Users(dataContext).save(user, {
    ...ASKED,
    saveAsSnapshot: true,
    [identityResolution]: true,
  });
}

/** Decides from now on which changes of a user's keys are taken. Called without a guard, it brings the default back. */
export function setUserRowChangeGuard(guard?: UserRowChangeGuard): void {
  rowChangeGuard = guard ?? refuseIdentityChanges;
}

export function hasSameKeysAndAnchors(a: User, b: User): boolean {
  return (
    a.publicKey === b.publicKey &&
    sameAnchorList(a.anchors, b.anchors) &&
    a.keySuccession?.length === b.keySuccession?.length
  );
}

async function refuseIdentityChanges(
  _personalContext: DataContext,
  incoming: User,
  stored: User,
): Promise<UserRowChangeDecision> {
  const isSameIdentity =
    incoming.publicKey === stored.publicKey && sameAnchorList(incoming.anchors, stored.anchors);
  return isSameIdentity
    ? { action: 'apply', row: incoming }
    : { action: 'refuse', reason: 'Identity changes need the identity module' };
}
