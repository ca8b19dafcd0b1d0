/*
 * Plays out seeded random histories of one group and asserts that its members end with the same
 * roles and apps, whatever order changes reached them in. The founder joins first and the others
 * join through the founder's store; then random steps decide, pull, compact or reopen, and on even
 * seeds one member may also hand out rows signed past their own program. A step may fail with a
 * message that matches REFUSAL; any other error fails the test. Four rounds in which everybody
 * pulls from everybody come before the final comparison, which takes the founder's view as the
 * measure.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deleteSupersededChanges } from '../../orvel-device/store/compaction';
import { localGroupAccess } from '../../orvel-device/sync/group-access';
import { addSignatureToObject } from '../../sdk/crypto/signatures';
import { getGroupAuthority } from '../../sdk/data/authority/authority';
import { Groups } from '../../sdk/data/groups/groups';
import { GroupMembers } from '../../sdk/data/groups/members';
import { Packages } from '../../sdk/data/packages/packages';
import { PackageVersions } from '../../sdk/data/packages/versions';
import type { Row } from '../../sdk/orm/types';
import { GroupMemberRole } from '../../sdk/system/levels';
import { deterministicGroupMemberId, idFromKey, newid } from '../../sdk/util/ids';
import { silenceConsole } from '../support/console';
import { openGroupStore } from '../support/group-store';
import { packageRow, packageVersionRow } from '../support/package-rows';
import {
  foundGroup,
  type Identity,
  joinGroup,
  newIdentity,
  openPerson,
  type Person,
  signedMembership,
} from '../support/people';
import { type SeededRandom, seededRandom, seedsToRun } from '../support/seeded-random';
import { forgeChange, type SyncedStore } from '../support/synced-stores';

const { None, Reader, Writer, Admin, Owner } = GroupMemberRole;
const RESTORING = { restoreIfDeleted: true };

/** What the program refuses to its user, too, and what a removed member can no longer read. */
const REFUSAL =
  /not authorized|isn't a Writer|end your own|founder's role|go with your role|No signed profile|not shared|belongs to another package/;

/** A group whose members decide about each other and its apps, each on their own, and meet at times. */
class GroupHistory {
  readonly #random: SeededRandom;
  /**
   * Shares its indexes with #stores and #skewsMs: the person at place 2 owns the store and the
   * skew at place 2. People past the last store have not joined, yet can still be picked for a
   * forged grant.
   */
  readonly #people: Identity[];
  readonly #stores: SyncedStore[] = [];
  /**
   * With two apps and three versions, members keep meeting on the same records, and a version may
   * be saved under either app.
   */
  readonly #appIds = [newid(), newid()];
  readonly #versionIds = [newid(), newid(), newid()];
  readonly #hasLiar: boolean;
  readonly #skewsMs: number[] = [];
  #groupId = '';
  #time = Date.UTC(2027, 0, 1);

  constructor(seed: number) {
    this.#random = seededRandom(Math.imul(seed, 0x9e3779b1));
    this.#hasLiar = seed % 2 === 0;
    this.#people = Array.from({ length: 2 + this.#random.below(4) }, () => newIdentity());
  }

  async run(): Promise<void> {
    const { below, pick } = this.#random;
    await this.#join(undefined, Owner);
    // Three chances in four of another turn; #join does nothing once the two to five people are
    // used up.
    while (below(4) > 0) await this.#join(this.#stores[0], pick([Writer, Admin, Admin, Owner]));
    await this.#meetAll();
    // Kept as a user id, because #forget replaces the store object.
    const liar = this.#hasLiar ? pick(this.#stores).userId : undefined;
    for (let steps = 20 + below(40); steps > 0; steps--) {
      this.#time += below(3000);
      const store = pick(this.#stores);
      // An honest member decides in three of five draws; for the liar, one of those three becomes
      // a forgery. A pull may pick the store itself as its source.
      const step = pick([
        () => this.#decide(store),
        () => this.#decide(store),
        () => (store.userId === liar ? this.#forge(store) : this.#decide(store)),
        () => store.pullFrom(pick(this.#stores)),
        () => this.#forget(store),
      ])();
      // A refusal counts as a finished step. assert.match throws on any other message, which ends
      // the run.
      await step.catch((error) => assert.match(error.message, REFUSAL));
    }
    for (let round = 0; round < 4; round++) await this.#meetAll();
    await this.#assertAgreed();
    for (const store of this.#stores) await store.close();
  }

  async #join(host: SyncedStore | undefined, role: GroupMemberRole): Promise<void> {
    const identity = this.#people[this.#stores.length];
    if (!identity) return;
    // Has to come before #signIn, which looks the skew up by the person's place.
    this.#skewsMs.push(this.#random.below(4000));
    const user = await this.#signIn(identity);
    const group = host ? await joinGroup(host.dataContext, user, role) : await foundGroup(user);
    this.#groupId = group.dataContextId;
    this.#stores.push(await this.#open(user));
  }

  async #signIn(identity: Identity): Promise<Person> {
    const skewMs = this.#skewsMs[this.#people.indexOf(identity)]!;
    // The arrow function reads `user` only when it is called. A call before openPerson has
    // returned would throw, as the constant has no value until then.
    const localUser = localGroupAccess(identity.userId, () => user.userContext);
    const storeOptions = { now: () => this.#time + skewMs, localUser };
    const user: Person = await openPerson(identity, { storeOptions });
    return user;
  }

  #open(user: Person): Promise<SyncedStore> {
    return openGroupStore(user, this.#groupId, idFromKey(user.userId));
  }

  /** What a decision goes by must outlive the history that is deleted, and the program's memory. */
  async #forget(store: SyncedStore): Promise<void> {
    await deleteSupersededChanges(store.sync.store);
    if (this.#random.below(3) > 0) return;
    const place = this.#stores.indexOf(store);
    await store.close();
    this.#stores[place] = await this.#open(await this.#signIn(this.#people[place]!));
  }

  /** Something that the signed-in user may do, or not. */
  async #decide({ dataContext }: SyncedStore): Promise<unknown> {
    const { below, pick } = this.#random;
    const [members, groups] = [GroupMembers(dataContext), Groups(dataContext)];
    const [apps, versions] = [Packages(dataContext), PackageVersions(dataContext)];
    // The id follows from group and user, so decisions about one person on different stores
    // concern the same record. If that person has no membership here, the two member actions below
    // do nothing.
    const groupMemberId = deterministicGroupMemberId(this.#groupId, pick(this.#people).userId);
    const [member, group] = [await members.get(groupMemberId), (await groups.get(this.#groupId))!];
    const packageId = pick(this.#appIds);
    const packageVersionId = pick(this.#versionIds);
    const app = (await apps.get(packageId)) ?? packageRow({ packageId });
    const release = { packageVersionId, packageId, versionTag: pick(['dev', 'stable']) };
    const name = `${below(1000)}`;
    const role = pick([None, Reader, Writer, Admin, Admin, Owner]);
    return pick([
      async () => member && members.signAndSave({ ...member, deleted: false, role }),
      async () => member && members.delete(member),
      () => groups.signAndSave({ ...group, name, publicRole: pick([None, Reader]) }),
      () => apps.signAndSave({ ...app, description: name }, RESTORING),
      () => apps.signAndSave({ ...app, activePackageVersionId: packageVersionId }, RESTORING),
      () => apps.delete(packageId),
      () => versions.signAndSave(packageVersionRow({ ...release, version: name }), RESTORING),
      () => versions.delete(packageVersionId),
    ])();
  }

  /** Hands some device a row that a member has signed past their program, whatever their role. */
  async #forge(store: SyncedStore): Promise<unknown> {
    const { below, pick } = this.#random;
    const { deviceId, userId } = store;
    const liar = this.#people.find((person) => person.userId === userId)!;
    const [tableName, recordId, row] = await this.#forgedRow(store, liar);
    const others = await GroupMembers(store.dataContext).list();
    const sameTime = pick(others).signedAt ?? 0;
    // The same time as an existing membership, about eleven and a half days back, less than five
    // seconds ahead, or 500 seconds ahead.
    const signedAt = pick([sameTime, this.#time - 1e9, this.#time + below(5000), this.#time + 5e5]);
    // Signed last, over the chosen signedAt and with the liar's real key, so the signature itself
    // is genuine and the row has to be judged by what the liar may do.
    const value = addSignatureToObject({ ...row, signedAt }, liar.keys.secretKey);
    const change = forgeChange({ tableName, recordId, value, createdAt: signedAt }, this.#time);
    const { publicKey } = liar.keys;
    return pick(this.#stores).receive([change], { userId, deviceId, publicKey });
  }

  async #forgedRow(
    { dataContext }: SyncedStore,
    liar: Identity,
  ): Promise<[tableName: string, recordId: string, row: Row]> {
    const { pick } = this.#random;
    const signedContextId = this.#groupId;
    const [packageId, packageVersionId] = [pick(this.#appIds), pick(this.#versionIds)];
    const app = packageRow({ packageId, activePackageVersionId: packageVersionId });
    const versionTag = pick(['dev', 'stable']);
    const release = packageVersionRow({ packageVersionId, packageId, versionTag });
    const group = (await Groups(dataContext).get(this.#groupId))!;
    // The extra identity is a stranger who never joined, so a grant can also name somebody from
    // outside the group.
    const member = pick([...this.#people, newIdentity()]);
    const role = pick([None, Reader, Writer, Admin, Owner]);
    const grant = signedMembership(this.#groupId, liar, member, role);
    return pick<[string, string, Row]>([
      ['GroupMembers', grant.groupMemberId, grant],
      ['GroupMembers', grant.groupMemberId, grant],
      ['Groups', this.#groupId, { ...group, name: 'Forged', publicRole: pick([Reader, Owner]) }],
      ['Packages', packageId, { ...app, signedContextId }],
      ['PackageVersions', packageVersionId, { ...release, signedContextId }],
    ]);
  }

  async #meetAll(): Promise<void> {
    // Skews stay below four seconds, so after this minute each store's clock is past whatever the
    // others showed before.
    this.#time += 60_000;
    for (const store of this.#stores) {
      for (const other of this.#stores) {
        if (other === store) continue;
        await store.pullFrom(other).catch((error) => assert.match(error.message, REFUSAL));
      }
    }
  }

  async #assertAgreed(): Promise<void> {
    const [expected, ...others] = await Promise.all(
      this.#stores.map((store) => this.#viewOf(store)),
    );
    for (const [index, { rows, ...members }] of others.entries()) {
      // `others` starts at the second store, hence index + 1. The founder's view sets how much
      // must match: nothing below Reader, roles and public role from Reader up, table rows too
      // from Writer up. Only a user missing from the roles falls back to the public role; a
      // recorded None stays None.
      const role = expected!.roles[this.#stores[index + 1]!.userId] ?? expected!.publicRole;
      const { rows: expectedRows, ...expectedMembers } = expected!;
      if (role >= Reader) assert.deepEqual(members, expectedMembers);
      // What a Reader wrote before their role was lowered may have reached nobody.
      if (role >= Writer) assert.deepEqual(rows, expectedRows);
    }
  }

  async #viewOf({ dataContext, user }: SyncedStore) {
    const authority = await getGroupAuthority(user.userContext, this.#groupId);
    const tables = [Groups, GroupMembers, Packages, PackageVersions] as const;
    const rows = await Promise.all(tables.map((table) => table(dataContext).list()));
    // Object.fromEntries turns the entries into a plain object, which #assertAgreed can index by
    // user id. Rows stay in the order that list gave, and deepEqual minds that order.
    return { publicRole: authority.publicRole, roles: Object.fromEntries(authority.roles), rows };
  }
}

for (const seed of seedsToRun(40)) {
  test(`members of group ${seed} agree on roles and apps, whatever reached them first`, async () => {
    silenceConsole();
    await new GroupHistory(seed).run();
  });
}
