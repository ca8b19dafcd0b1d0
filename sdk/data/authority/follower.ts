import type { DataContext } from '../../context/data-context';
import type { Subscription } from '../../events/events';
import { nextTurn } from '../../util/timers';
import type { User } from '../users/users';
import { type AuthoritySource, authorityTables } from './tables';
import type { GroupAuthority } from './types';
import { VerifiedRows } from './verified-rows';

/**
 * The first round may join a read that began before the call; the second covers every change up
 * to the call. Without a last round, a steady synchronisation would keep a caller waiting for ever.
 */
const MAX_ROUNDS = 3;

/** Each row costs a signature check, so a large group is read in slices between other work. */
const ROWS_PER_SLICE = 200;

/** What was written since it was last read. */
interface Changes {
  hasGroupRow: boolean;
  readonly userIds: Set<string>;
  readonly groupMemberIds: Set<string>;
}

/**
 * Keeps one group's authority current. An event only names a row, which is read again when the
 * authority is next asked for: what counts is what the store holds, not what a writer handed in.
 */
export class AuthorityFollower {
  readonly dataContext: DataContext;
  readonly #groupId: string;
  readonly #tables: AuthoritySource;
  readonly #subscriptions: Subscription[];
  #verified: VerifiedRows;
  #authority: GroupAuthority;
  #changes: Changes | 'everything' | undefined = 'everything';
  #reading: Promise<void> | undefined;

  constructor(dataContext: DataContext, tables: AuthoritySource = authorityTables(dataContext)) {
    this.dataContext = dataContext;
    this.#groupId = dataContext.dataContextId;
    this.#tables = tables;
    this.#verified = new VerifiedRows(this.#groupId);
    this.#authority = this.#verified.authority();
    this.#subscriptions = this.#subscribe();
  }

  /** The authority as it was last read: during a write's event, what counted before the write. */
  get latest(): GroupAuthority {
    return this.#authority;
  }

  async current(): Promise<GroupAuthority> {
    for (let round = 0; round < MAX_ROUNDS && (this.#reading || this.#changes); round++) {
      this.#reading ??= this.#read().finally(() => {
        this.#reading = undefined;
      });
      await this.#reading;
    }
    return this.#authority;
  }

  invalidate(): void {
    this.#changes = 'everything';
  }

  dispose(): void {
    for (const subscription of this.#subscriptions) subscription.unsubscribe();
  }

  #subscribe(): Subscription[] {
    const { pinnedGroups, groups, personalUsers, users, members } = this.#tables;
    return [
      ...[pinnedGroups, groups].map((table) =>
        table.dataChanged.subscribe(({ dataObject }) => {
          if (dataObject.groupId !== this.#groupId) return;
          this.#note((changes) => {
            changes.hasGroupRow = true;
          });
        }),
      ),
      ...[personalUsers, users].map((table) =>
        table.dataChanged.subscribe(({ dataObject }) => {
          this.#note((changes) => changes.userIds.add(dataObject.userId));
        }),
      ),
      members.dataChanged.subscribe(({ dataObject }) => {
        this.#note((changes) => changes.groupMemberIds.add(dataObject.groupMemberId));
      }),
    ];
  }

  #note(record: (changes: Changes) => void): void {
    this.#changes ??= { hasGroupRow: false, userIds: new Set(), groupMemberIds: new Set() };
    if (this.#changes !== 'everything') record(this.#changes);
  }

  async #read(): Promise<void> {
    const changes = this.#changes;
    this.#changes = undefined;
    try {
      if (changes === 'everything') await this.#readEverything();
      else if (changes) await this.#readChanged(changes);
      this.#authority = this.#verified.authority();
    } catch (error) {
      this.invalidate();
      throw error;
    }
  }

  async #readEverything(): Promise<void> {
    const verified = new VerifiedRows(this.#groupId);
    const [personalUsers, users, members] = await Promise.all([
      this.#tables.personalUsers.list(),
      this.#tables.users.list(),
      this.#tables.members.list({ groupId: this.#groupId }),
      this.#readGroupRows(verified),
    ]);
    const byUserId = (rows: readonly User[]) => new Map(rows.map((row) => [row.userId, row]));
    const [records, inGroup] = [byUserId(personalUsers), byUserId(users)];
    await inSlices([...new Set([...records.keys(), ...inGroup.keys()])], (userId) =>
      verified.setUserRows(userId, { record: records.get(userId), inGroup: inGroup.get(userId) }),
    );
    await inSlices(members, (row) => verified.setMembership(row.groupMemberId, row));
    this.#verified = verified;
  }

  async #readChanged({ hasGroupRow, userIds, groupMemberIds }: Changes): Promise<void> {
    const { personalUsers, users, members } = this.#tables;
    // When one read fails, the others still finish: they must not reach the next reading.
    const verified = this.#verified;
    if (hasGroupRow) await this.#readGroupRows(verified);
    await inSlices([...userIds], async (userId) => {
      const [record, inGroup] = await Promise.all([personalUsers.get(userId), users.get(userId)]);
      verified.setUserRows(userId, { record, inGroup });
    });
    await inSlices([...groupMemberIds], async (id) => {
      verified.setMembership(id, await members.get(id));
    });
  }

  async #readGroupRows(verified: VerifiedRows): Promise<void> {
    const [pinned, stored] = await Promise.all([
      this.#tables.pinnedGroups.get(this.#groupId),
      this.#tables.groups.get(this.#groupId),
    ]);
    verified.setGroupRows(pinned, stored);
  }
}

async function inSlices<Item>(items: readonly Item[], work: (item: Item) => unknown) {
  for (let start = 0; start < items.length; start += ROWS_PER_SLICE) {
    if (start > 0) await nextTurn();
    await Promise.all(items.slice(start, start + ROWS_PER_SLICE).map(work));
  }
}
