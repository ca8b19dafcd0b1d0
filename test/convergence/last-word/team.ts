import assert from 'node:assert/strict';
import { getGroupAuthority } from '../../../sdk/data/authority/authority';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { importGroupApproval } from '../../../sdk/group-approval/import-approval';
import { setAnchorFetcher } from '../../../sdk/identity/anchor-hooks';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { deterministicGroupMemberId } from '../../../sdk/util/ids';
import { anchorAt, anchored, listing } from '../../support/anchors';
import { approveJoiner } from '../../support/approve-joiner';
import { foundGroup, newIdentity } from '../../support/people';
import { Device, type Human, signAsActing } from './device';
import { type Act, Ledger } from './ledger';
import { Post } from './post';

const [MINUTE_MS, HOUR_MS, DAY_MS] = [60_000, 3_600_000, 86_400_000];
process.env.ORVEL_RECOVERY_DELAY_MS = '0'; // nobody contests them

/** Ann, Bob and Cat, who lead a group together and have a desk and a laptop each. Dan and Eve may be let in. */
export class Team {
  /** The true time, which no device knows. */
  time = Date.now();
  /** Tells the history so far. */
  readonly lines: string[] = [];
  readonly humans = ['Ann', 'Bob', 'Cat'].map((name) => this.#human(name, ['desk', 'laptop']));
  readonly devices = this.humans.flatMap(({ devices }) => devices);
  readonly guests = ['Dan', 'Eve'].map((name) => this.#human(name, ['phone']));
  readonly post = new Post();
  readonly ledger = new Ledger();
  groupId = '';
  #hasStoreGoneBack = false;
  #startedAt = this.time;

  async found(): Promise<void> {
    const people = [...this.humans, ...this.guests];
    setAnchorFetcher(async (_anchor, userId) =>
      listing(people.find(({ identity }) => identity.userId === userId)!.identity, 0),
    );
    signAsActing();
    for (const { devices } of people) for (const device of devices) await device.start();
    const [founder] = this.devices as [Device];
    await founder.run(async () => {
      this.groupId = (await foundGroup(founder.person)).dataContextId;
      await founder.openGroup(this.groupId);
    });
    const { Owner, Admin } = GroupMemberRole;
    for (const [index, role] of [Owner, Admin].entries()) {
      await this.#admit(founder, this.humans[index + 1]!.devices[0]!, role);
    }
  }

  /** Whoever has a group on the desk gets it on the laptop, and then the history begins. */
  async begin(): Promise<void> {
    for (const human of this.humans) await this.#openOnLaptop(human);
    await this.#meetAll();
    this.time += 400 * DAY_MS; // so that no clock is ever behind the accounts
    this.#startedAt = this.time;
    this.lines.length = 0;
  }

  /** Enters what somebody has just done. */
  note(device: Device, act: Pick<Act, 'thing' | 'value' | 'kind'>, knew?: ReadonlySet<Act>): Act {
    const line = this.tell(device, `${act.kind}: ${act.thing.name} is "${act.value}"`);
    return this.ledger.enter(device, { ...act, at: this.time, line }, knew);
  }

  tell({ name }: Device, what: string): string {
    return this.#tell(`${name}, ${what}`);
  }

  async roleOf(device: Device, { identity }: Human): Promise<GroupMemberRole> {
    const { roles } = await device.run(() =>
      getGroupAuthority(device.person.userContext, this.groupId),
    );
    return roles.get(identity.userId) ?? GroupMemberRole.None;
  }

  /** Who is taken for one, though they have never left. */
  async strangers(): Promise<string[]> {
    const faults: string[] = [];
    for (const one of this.devices) {
      for (const other of this.devices) {
        if (!(await one.counts(other))) faults.push(`${other.name} is a stranger to ${one.name}`);
      }
    }
    return faults;
  }

  /** Each reads all that the other has. Two clocks that differ too much keep them apart. */
  async meet(one: Device, other: Device): Promise<void> {
    if (one === other || Math.abs(one.skewMs - other.skewMs) > 5 * MINUTE_MS) return;
    for (const device of [one, other]) await device.pairAgain();
    if (!(await one.lets(other)) || !(await other.lets(one))) {
      this.#tell(`${one.name} and ${other.name} do not trust each other`);
      return;
    }
    this.tell(one, `meets ${other.name}`);
    // Once one has heard why the other was a stranger to them, the two go on at once.
    const isAll = (await this.#exchange(one, other)) || (await this.#exchange(one, other));
    if (!isAll) this.tell(one, 'has to wait for some of that');
  }

  /** Sets all clocks right, and lets everybody meet until nothing is new. */
  async comeToRest(): Promise<void> {
    for (const device of this.devices) await device.setClock(0);
    this.#tell('all meet');
    const progress = () =>
      this.devices.map(({ group }) => group!.sync.store.log.latestAppliedAt()).join();
    for (let before = '', round = 0; before !== progress(); round++) {
      assert.ok(round < 10, 'the devices never come to rest');
      before = progress();
      for (const device of this.devices) await device.run(() => device.keepUp());
      await this.#meetAll();
    }
  }

  /**
   * Somebody has lost all devices, and with them the key. The anchors list a new one, and another leader lets them in
   * again under that. The others hear of it when they meet.
   */
  async recover(human: Human, by: Device): Promise<void> {
    const role = await this.roleOf(by, human);
    const { userId, user } = human.identity;
    human.identity = anchored(newIdentity(user.name, userId), ...(user.anchors ?? []));
    for (const device of human.devices) await device.replace();
    this.noteStoreGoneBack();
    const members = GroupMembers(by.group!.dataContext);
    await by.run(() => members.delete(deterministicGroupMemberId(this.groupId, userId)));
    const [desk] = human.devices as [Device];
    await this.#admit(by, desk, role);
    await this.meet(desk, by);
    await this.#openOnLaptop(human);
  }

  /** A store went back. All who have read it need the daily check. */
  noteStoreGoneBack(): void {
    this.#hasStoreGoneBack = true;
  }

  /** What stands against somebody's will. */
  faults(): Promise<string[]> {
    this.ledger.forgetLost([...this.devices, ...this.guests.flatMap(({ devices }) => devices)]);
    return this.ledger.faults(this.devices);
  }

  async scrap(): Promise<void> {
    for (const { devices } of [...this.humans, ...this.guests])
      for (const device of devices) await device.scrap();
  }

  #human(name: string, machines: readonly string[]): Human {
    const identity = anchored(newIdentity(name), anchorAt(name));
    const human: Human = { name, identity, devices: [] };
    for (const machine of machines)
      human.devices.push(new Device(this, human, `${name}'s ${machine}`));
    return human;
  }

  async #openOnLaptop({ devices }: Human): Promise<void> {
    const [desk, laptop] = devices as [Device, Device];
    await this.meet(desk, laptop);
    await laptop.run(() => laptop.openGroup(this.groupId));
    await this.meet(desk, laptop);
  }

  async #admit(founder: Device, joiner: Device, role: GroupMemberRole): Promise<void> {
    const { groupId } = this;
    const { userId, publicKey, publicBoxKey } = joiner.identity.user;
    const approval = await founder.run(() =>
      approveJoiner(founder.person.userContext, {
        ...{ groupId, role, joiner: { userId, publicKey, publicBoxKey } },
        ...{ approverKeys: founder.identity.keys, approverDeviceId: founder.deviceId },
      }),
    );
    await joiner.run(async () => {
      const { userContext } = joiner.person;
      await importGroupApproval(userContext, approval, joiner.identity.keys);
      await userContext.syncMyUserToAllGroups();
      await joiner.openGroup(groupId);
    });
  }

  async #exchange(one: Device, other: Device): Promise<boolean> {
    const isChecked = this.#hasStoreGoneBack;
    let isAll = true;
    for (const [reader, source] of [
      [one, other],
      [other, one],
    ] as const) {
      const isRead = await reader.pullFrom(source, { isChecked }).catch((error) => {
        if (!/not shared/.test(error.message)) throw error;
        return false;
      });
      isAll &&= isRead;
    }
    return isAll;
  }

  /** Everything reaches the first desk, and from there everybody. */
  async #meetAll(): Promise<void> {
    this.time += HOUR_MS;
    const count = this.lines.length;
    const [first, ...others] = this.humans.map(({ devices }) => devices[0]!);
    const links = [
      ...this.humans.map(({ devices }) => devices as [Device, Device]),
      ...others.map((desk) => [first!, desk] as const),
      ...this.guests.flatMap(({ devices: [phone] }) =>
        phone?.group ? [[phone, first!] as const] : [],
      ),
    ];
    for (const [one, other] of [...links, ...links.reverse()]) await this.meet(one, other);
    this.lines.length = count;
  }

  #tell(what: string): string {
    const line = `day ${((this.time - this.#startedAt) / DAY_MS).toFixed(2)}: ${what}`;
    this.lines.push(line);
    return line;
  }
}
