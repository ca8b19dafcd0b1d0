import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { derivedRowId } from '../../sdk/data/derived-row-id';
import { type Invite, type InviteStatus, Invites } from '../../sdk/data/invites';
import { Users } from '../../sdk/data/users/users';
import type { InviteIdentity } from '../../sdk/invites/shapes';
import type { Table } from '../../sdk/orm/table/table';
import type { SaveOptions } from '../../sdk/orm/types';
import { AS_FIRST_NOTE } from '../../sdk/orm/unasked';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import { cutText } from '../../sdk/util/text';
import { presentIdentityOf } from './contacts';

const NOTE_MAX_LENGTH = 500;

export type NewInvite = Omit<Invite, 'status' | 'createdAt'> & Partial<Pick<Invite, 'createdAt'>>;

/** Ids follow from the nonce, so two of the user's devices that handle one message write one row. */
export const inviteIdOf = {
  /** A link or a direct invite of ours. */
  issued: (nonce: string) => derivedRowId('Invites', ['issued', nonce]),
  /** Somebody's answer to a link of ours. By the key too: anybody can answer under any user id. */
  request: (nonce: string, { userId, publicKey }: InviteIdentity) =>
    derivedRowId('Invites', ['request', nonce, userId, publicKey]),
  /** Somebody's link that we answered. */
  received: (nonce: string, { userId }: InviteIdentity) =>
    derivedRowId('Invites', ['received', nonce, userId]),
  /** Somebody's direct invite. Apart from links, or accepting one would accept it under that nonce. */
  offered: (nonce: string, { userId }: InviteIdentity) =>
    derivedRowId('Invites', ['offered', nonce, userId]),
};

/** The personal `Invites` table. */
export class InviteRows {
  /** The table itself, for lists and for writing. To act on a single row, read it with `get`. */
  readonly table: Table<Invite>;
  readonly #personal: DataContext;
  readonly #turns = new KeyedQueue();

  constructor({ userDataContext }: UserContext) {
    this.#personal = userDataContext;
    this.table = Invites(userDataContext);
  }

  /** Runs work that reads and changes rows, one after another: a single-use link could otherwise serve two. */
  inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#turns.run('rows', work);
  }

  /** The row, with its counterpart under the key that they have now. */
  async get(inviteId: string): Promise<Invite | undefined> {
    const row = await this.table.get(inviteId);
    if (!row?.counterpart) return row;
    return { ...row, counterpart: await presentIdentityOf(this.#personal, row.counterpart) };
  }

  /** The row, if the user can still act on it. A direct invite can be revoked while a late yes would count. */
  async pending(inviteId: string): Promise<Invite> {
    const row = await this.get(inviteId);
    if (!row) throw new Error('Invite not found');
    if (row.status === 'expired' || (row.status === 'pending' && isOverdue(row))) {
      if (isDirectByUser(row)) return row;
      throw new Error('Invite has expired');
    }
    if (row.status !== 'pending') throw new Error(`Invite was already ${row.status}`);
    return row;
  }

  /** The sender's request by a link of ours, which they may have made under an earlier key. */
  async findRequest(nonce: string, sender: InviteIdentity): Promise<Invite | undefined> {
    const { keySuccession = [] } = (await Users(this.#personal).get(sender.userId)) ?? {};
    for (const { publicKey } of [sender, ...keySuccession]) {
      const row = await this.get(inviteIdOf.request(nonce, { ...sender, publicKey }));
      if (row?.counterpart?.publicKey === sender.publicKey) return row;
    }
    return undefined;
  }

  /** The row of somebody's link that we answered, or else of their direct invite. */
  async findIncoming(nonce: string, sender: InviteIdentity): Promise<Invite | undefined> {
    const answered = await this.get(inviteIdOf.received(nonce, sender));
    return answered ?? this.get(inviteIdOf.offered(nonce, sender));
  }

  /**
   * Written weakly: another of the user's devices may have settled this invite already. The link for one that it
   * uses up goes with it, or a kill between the two would leave the link used by nobody.
   */
  async add(row: NewInvite, usedUp?: Invite): Promise<Invite> {
    const added: Invite = { createdAt: new Date(), ...row, status: 'pending' };
    const settled = usedUp ? [settledAs(usedUp, 'accepted')] : [];
    const [stored = added] = await this.table.bulkSave([added, ...settled], AS_FIRST_NOTE);
    return stored;
  }

  reopen(row: Invite, changes: Partial<Invite>, options: SaveOptions): Promise<Invite> {
    const reopened = { ...withoutMessage(row), status: 'pending', resolvedAt: undefined } as const;
    return this.change(reopened, changes, options);
  }

  change(row: Invite, changes: Partial<Invite>, options: SaveOptions): Promise<Invite> {
    return this.table.save({ ...row, ...changes }, options);
  }

  /** The row's message is dropped, unless `changes` brings the one that tells the other side. */
  resolve(
    row: Invite,
    status: Exclude<InviteStatus, 'pending'>,
    changes: Partial<Invite>,
    options: SaveOptions,
  ): Promise<Invite> {
    return this.change(settledAs(row, status), changes, options);
  }
}

function settledAs(row: Invite, status: Exclude<InviteStatus, 'pending'>): Invite {
  return { ...withoutMessage(row), status, resolvedAt: new Date() };
}

function withoutMessage(row: Invite): Invite {
  return { ...row, payload: undefined, deliveryState: undefined, note: undefined };
}

export function toNote(text: string): string {
  return cutText(text.replace(/[\p{Cc}\p{Cf}]+/gu, ' '), NOTE_MAX_LENGTH);
}

/** Whether the sender of an answer is the one whom the row names. */
export function isFrom({ counterpart }: Invite, sender: InviteIdentity): boolean {
  return (
    counterpart?.userId === sender.userId &&
    counterpart.publicKey === sender.publicKey &&
    counterpart.publicBoxKey === sender.publicBoxKey
  );
}

/** Whether an answer still counts. It does for an expired invite: it may have been long on its way. */
export function isUndecided({ status }: Invite): boolean {
  return status === 'pending' || status === 'expired';
}

export function isOverdue({ expiresAt }: Invite): boolean {
  return expiresAt.getTime() <= Date.now();
}

/** Whether the user has invited a certain person, who got the role at once. */
export function isDirectByUser({ direction, mode }: Invite): boolean {
  return direction === 'out' && mode === 'direct';
}
