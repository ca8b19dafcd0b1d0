import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { authorityOf, getUserAccessLevel, newerRecordOf } from '../../sdk/data/authority/authority';
import {
  type DeviceRow,
  Devices,
  isDeviceOwnerSigned,
  isDeviceReachabilitySigned,
} from '../../sdk/data/devices/devices';
import { findDeviceOwner } from '../../sdk/data/devices/owner';
import { Invites } from '../../sdk/data/invites';
import { isContact, isWelcome } from '../../sdk/data/users/contacts';
import { Users } from '../../sdk/data/users/users';
import type { Device } from '../../sdk/device-links/device';
import type { UserAddress } from '../../sdk/services/addresses';
import { AccessLevel, GroupMemberRole } from '../../sdk/system/levels';
import { groupBy } from '../../sdk/util/group-by';
import { isSecondDeviceId } from '../../sdk/util/ids';
import { Listeners } from '../../sdk/util/listeners';
import { unrefTimer } from '../../sdk/util/timers';

/** Another device of the user, or of a fellow member. */
export interface KnownDevice {
  readonly deviceId: string;
  readonly userId: string;
  /** The owner's present key, of which the groups may not have heard yet. */
  readonly publicKey: string;
  readonly storeIds: readonly string[];
  /** The addresses in the newest reachability that the owner signed. */
  readonly addresses: readonly string[];
}

export interface StoreDevices {
  readonly storeId: string;
  /** The user's own first. */
  readonly devices: readonly KnownDevice[];
  /** The devices that pass on all that is written. From a Reader's, only signed rows are taken. */
  readonly writers: readonly KnownDevice[];
}

/** `publicKey` counts in that store, `newerKey` has replaced it. */
type Sighting = {
  storeId: string;
  row: DeviceRow;
  publicKey: string;
  newerKey?: string;
  isWriter: boolean;
};

/** Names a device by its id and its owner's, as others can show the same id: see `secondDeviceId`. */
export function deviceKeyOf({
  deviceId,
  userId,
}: Pick<KnownDevice, 'deviceId' | 'userId'>): string {
  return `${deviceId} ${userId}`;
}

const WATCHED_TABLES = ['Devices', 'Groups', 'GroupMembers', 'Users', 'Invites'];
// How long changes are gathered: a synchronisation brings such rows by the hundred.
const SETTLE_MS = 100;

/** What the stores say about who shares them, and where those devices can be reached. */
export class StoreDirectory {
  readonly #userContext: UserContext;
  readonly #localDevice: Device;
  readonly #changeListeners = new Listeners('Error in a store directory listener:');
  readonly #unsubscribers: (() => void)[];
  #stores: Promise<StoreDevices[]> | undefined;
  #settleTimer: NodeJS.Timeout | undefined;

  constructor(userContext: UserContext, localDevice: Device) {
    this.#userContext = userContext;
    this.#localDevice = localDevice;
    const onChange = () => this.#noteChange();
    const groups = userContext.groupIds.subscribe(onChange);
    const tables = WATCHED_TABLES.map((name) =>
      userContext.subscribeToDataChangedAcrossAllGroups(name, onChange),
    );
    this.#unsubscribers = [
      () => groups.dispose(),
      ...tables.map((table) => () => table.unsubscribe()),
    ];
  }

  onChanged(listener: () => void): () => void {
    return this.#changeListeners.add(listener);
  }

  /** All of the user's stores, the personal one first. */
  dataContexts(): DataContext[] {
    return [this.#userContext.userDataContext, ...this.#groups()];
  }

  async storeIdsReadableBy({ userId, publicKey }: UserAddress): Promise<string[]> {
    const isMe = userId === this.#localDevice.userId && publicKey === this.#localDevice.publicKey;
    const storeIds = isMe ? [userId] : [];
    for (const group of this.#groups()) {
      const level = await orSkip(group, getUserAccessLevel(group, userId, publicKey));
      if (level !== undefined && level >= AccessLevel.Reader) storeIds.push(group.dataContextId);
    }
    return storeIds;
  }

  /**
   * Anybody can found a group and invite us to it, so such an invite counts only from a contact. It is pending until both
   * sides know the answer: their device may put off a yes, and could not be found again to take it later.
   */
  async hasPendingInvite({ userId, publicKey }: UserAddress): Promise<boolean> {
    const personal = this.#userContext.userDataContext;
    const pending = await Invites(personal).list({
      $or: [{ status: 'pending' }, { status: 'accepted', deliveryState: 'queued' }],
    });
    const theirs = pending.filter(({ counterpart, recipientUserId, expiresAt }) => {
      const isNamed = counterpart
        ? counterpart.userId === userId && counterpart.publicKey === publicKey
        : recipientUserId === userId;
      return isNamed && expiresAt.getTime() > Date.now();
    });
    if (theirs.some(({ direction, mode }) => direction === 'out' || mode !== 'direct')) return true;
    return theirs.length > 0 && isWelcome(personal, { userId, publicKey });
  }

  /** Someone whose key is on record, and whom the user has taken as a contact or is inviting. */
  async isContactOrInvited(identity: UserAddress): Promise<boolean> {
    const personal = this.#userContext.userDataContext;
    if (await isContact(personal, identity)) return isWelcome(personal, identity);
    const user = await Users(personal).get(identity.userId);
    return user?.publicKey === identity.publicKey && this.hasPendingInvite(identity);
  }

  listStores(): Promise<StoreDevices[]> {
    this.#stores ??= this.#readStores().catch((error) => {
      this.#stores = undefined;
      throw error;
    });
    return this.#stores;
  }

  /** Also finds a device that was only met before. Of several under one id, it is that of `userId`, else the first. */
  async findDevice(deviceId: string, userId?: string): Promise<KnownDevice | undefined> {
    const sharing = (await this.listStores()).flatMap((store) => store.devices);
    const isWanted = (device: KnownDevice) =>
      device.deviceId === deviceId && (!userId || device.userId === userId);
    const found = sharing.find(isWanted) ?? (await this.#findMetDevice(deviceId));
    return found && isWanted(found) ? found : undefined;
  }

  /** The member who has signed for the device in a group, unless it has proved that it is the user's own. */
  async findOwnerIn(storeId: string | undefined, deviceId: string) {
    const group = this.#groups().find(({ dataContextId }) => dataContextId === storeId);
    if (!group) return undefined;
    const { userId, publicKey } = this.#localDevice;
    const met = await Devices(this.#userContext.userDataContext).get(deviceId);
    return met?.userId === userId ? { userId, publicKey } : findDeviceOwner(group, deviceId);
  }

  dispose(): void {
    clearTimeout(this.#settleTimer);
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
  }

  #noteChange(): void {
    this.#stores = undefined;
    this.#settleTimer ??= unrefTimer(
      setTimeout(() => {
        this.#settleTimer = undefined;
        this.#stores = undefined;
        this.#changeListeners.notify();
      }, SETTLE_MS),
    );
  }

  #groups(): DataContext[] {
    return this.#userContext.groupIds().map((id) => this.#userContext.getDataContext(id));
  }

  async #readStores(): Promise<StoreDevices[]> {
    const { userId, deviceId, publicKey } = this.#localDevice;
    const noted = await Devices(this.#userContext.userDataContext).list();
    const met = noted.filter((row) => !isSecondDeviceId(row.deviceId)); // nobody can be dialled by that
    const sightings = met
      .filter((row) => row.userId === userId)
      .map((row): Sighting => ({ storeId: userId, row, publicKey, isWriter: true }));
    for (const group of this.#groups()) {
      sightings.push(...((await orSkip(group, readMemberDevices(group, met))) ?? []));
    }
    const others = sightings.filter(({ row }) => row.deviceId !== deviceId);
    const isMet = new Set(met);
    const devices = mergeSightings([
      ...others.filter(({ row }) => isMet.has(row)),
      ...others.filter(({ row }) => !isMet.has(row)),
    ]);
    const written = groupBy(
      others.filter(({ isWriter }) => isWriter),
      ({ storeId }) => storeId,
    );
    return this.dataContexts().map(({ dataContextId: storeId }) => {
      const writerKeys = new Set(written.get(storeId)?.map(({ row }) => deviceKeyOf(row)));
      const sharing = devices.filter((device) => device.storeIds.includes(storeId));
      const writers = sharing.filter((device) => writerKeys.has(deviceKeyOf(device)));
      return { storeId, devices: sharing, writers };
    });
  }

  async #findMetDevice(deviceId: string): Promise<KnownDevice | undefined> {
    const personal = this.#userContext.userDataContext;
    const row = await Devices(personal).get(deviceId);
    const user = row && (await Users(personal).get(row.userId));
    if (!user || deviceId === this.#localDevice.deviceId) return undefined;
    return {
      deviceId,
      userId: user.userId,
      publicKey: user.publicKey,
      storeIds: [],
      addresses: [],
    };
  }
}

/** The devices of a group's members. Only a signed row says whose a device is, or that it has proved so to us. */
async function readMemberDevices(group: DataContext, met: DeviceRow[]): Promise<Sighting[]> {
  const authority = await authorityOf(group);
  const { roles, keys } = authority;
  const claimed: DeviceRow[] = [];
  // A page at a time: any Writer can note devices without end, and few are claimed by a member.
  for await (const row of Devices(group).cursor()) {
    if (isDeviceOwnerSigned(row, keys.get(row.userId))) claimed.push(row);
  }
  return [...met, ...claimed].flatMap((row) => {
    const publicKey = keys.get(row.userId);
    const role = roles.get(row.userId) ?? GroupMemberRole.None;
    if (!publicKey || role < GroupMemberRole.Reader) return [];
    const newerKey = newerRecordOf(authority, row.userId)?.publicKey;
    const isWriter = role >= GroupMemberRole.Writer;
    return { storeId: group.dataContextId, row, publicKey, newerKey, isWriter };
  });
}

/** Joins what the stores say of each device. Two users can claim one, and only one of them can answer for it. */
function mergeSightings(sightings: Sighting[]): KnownDevice[] {
  const sightingsByDevice = groupBy(sightings, ({ row }) => deviceKeyOf(row));
  return [...sightingsByDevice.values()].map((all) => {
    const [{ row, publicKey, newerKey = publicKey }] = all as [Sighting, ...Sighting[]];
    const [newest] = all
      .filter((sighting) => isDeviceReachabilitySigned(sighting.row, sighting.publicKey))
      .flatMap((sighting) => sighting.row.reachability ?? [])
      .sort((a, b) => b.updatedAt - a.updatedAt);
    const storeIds = [...new Set(all.map((sighting) => sighting.storeId))];
    return {
      deviceId: row.deviceId,
      userId: row.userId,
      publicKey: newerKey,
      storeIds,
      addresses: newest?.addresses ?? [],
    };
  });
}

/** Answers nothing for a group that cannot be read, which must not cut the device off from all the others. */
async function orSkip<Result>(
  group: DataContext,
  read: Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await read;
  } catch (error) {
    console.error(`Could not read who shares group ${group.dataContextId}:`, error);
    return undefined;
  }
}
