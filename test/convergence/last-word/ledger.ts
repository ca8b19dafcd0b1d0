import type { Device, Human } from './device';

/** Something that people decide about, and that all devices must show as it was decided last. */
export interface Thing {
  /** Such as "the note". Things of one name are one. */
  readonly name: string;
  /** Only this user's devices have it, in their personal stores. */
  readonly personalTo?: Human;
  /** The group's row that says it, if it counts by the signature of whoever decided it. */
  readonly signedRow?: { readonly tableName: string; readonly recordId: string };
  read(device: Device): Promise<string | undefined>;
  /** Of the acts that nobody has acted upon, those that may stand. Without it, any of them may. */
  mayStand?(last: readonly Act[], acts: readonly Act[], all: readonly Act[]): readonly Act[];
}

/** What somebody did, and what they could know by then. */
export interface Act {
  readonly thing: Thing;
  readonly value: string;
  readonly kind: ActKind;
  readonly by: Human;
  /** By the true time. */
  readonly at: number;
  readonly skewMs: number;
  /** How the signed row is dated that says so. */
  readonly signedAt: number;
  /** All that counted there. What was signed may have to wait, as under a key that has been replaced since. */
  readonly knew: ReadonlySet<Act>;
  /** How the history tells of it. */
  readonly line: string;
}

/** A revocation ends what one invite has given, and a removal all that there was. */
export type ActKind = 'change' | 'invite' | 'revocation' | 'removal' | 'leaving';

const DAY_MS = 86_400_000;

/** Where two acted apart, either may stand. With this set, the later must, whatever the clocks said. */
const LATER_COUNTS = !!process.env.LATER_COUNTS;

/** Knows all that was done, and who knew of it: the last act whose author knew the one before must stand. */
export class Ledger {
  #acts: Act[] = [];
  /** These stand only if somebody else has signed over them since. */
  readonly #withoutWord = new Set<Act>();
  #count = 0;

  /** How many acts there have been. */
  get size(): number {
    return this.#count;
  }

  /** `knew` is for what was decided earlier, and comes to pass by itself. */
  enter(
    device: Device,
    act: Omit<Act, 'by' | 'knew' | 'signedAt' | 'skewMs'>,
    knew: ReadonlySet<Act> = device.countedOf(act.thing),
  ): Act {
    const { human: by, skewMs } = device;
    const entered: Act = { ...act, by, skewMs, signedAt: device.signedAt(act.thing), knew };
    this.#acts.push(entered);
    this.#count++;
    device.knownOf(act.thing).add(entered);
    return entered;
  }

  /**
   * Whoever removes a key signs for what it had signed, as far as they have heard. The rest goes, since a thief who
   * has the key can date what he signs as he likes. So it is with a key that its user replaces.
   */
  removeKeyOf(human: Human, removers: readonly Device[]): void {
    for (const act of this.#acts) {
      const isHeard = removers.some((device) => device.knownOf(act.thing).has(act));
      const isUnheard = act.by === human && !isHeard;
      if (isUnheard && act.thing.signedRow) this.#withoutWord.add(act);
    }
  }

  /** What went with a disk is undone if no other device, and no backup that was put back, has it. */
  forgetLost(devices: readonly Device[]): void {
    this.#acts = this.#acts.filter((act) =>
      devices.some((device) => device.knownOf(act.thing).has(act)),
    );
  }

  /** What differs between the devices, or stands against somebody's will. */
  async faults(devices: readonly Device[]): Promise<string[]> {
    const faults: string[] = [];
    const thingsByName = new Map(this.#acts.map(({ thing }) => [thing.name, thing]));
    for (const thing of thingsByName.values()) {
      const readers = devices.filter(
        ({ human }) => !thing.personalTo || thing.personalTo === human,
      );
      const values = await Promise.all(
        readers.map((device) => device.run(() => thing.read(device))),
      );
      const fault = this.#faultOf(thing, values);
      if (fault) faults.push(`${thing.name} ${fault}`);
    }
    return faults;
  }

  #standingOf(thing: Thing, acts: readonly Act[]): readonly Act[] {
    const last = acts.filter((act) => !acts.some(({ knew }) => knew.has(act)));
    return thing.mayStand?.(last, acts, this.#acts) ?? last;
  }

  #faultOf(thing: Thing, values: readonly (string | undefined)[]): string | undefined {
    const [value] = values;
    if (new Set(values).size > 1) return `differs: ${values.join(', ')}`;
    const acts = this.#acts.filter((act) => act.thing.name === thing.name);
    const certain = acts.filter((act) => !this.#withoutWord.has(act));
    if (certain.length === 0) return undefined;
    const standing = [...new Set([acts, certain].flatMap((some) => this.#standingOf(thing, some)))];
    if (!standing.some((act) => act.value === value)) {
      const meant = standing.map(({ line }) => line).join(' or ');
      return `is "${value}" on all devices, and not as meant: ${meant}`;
    }
    const later = thing.mayStand ? undefined : overruled(standing, value);
    return later && `is "${value}" on all devices, over the later: ${later.line}`;
  }
}

/** What was done a day or more after all that says so, on a device that had not heard of it. */
function overruled(standing: readonly Act[], value: string | undefined): Act | undefined {
  const isOpen = standing.some(({ kind, skewMs }) => kind !== 'change' || skewMs < 0);
  if (!LATER_COUNTS || isOpen) return undefined;
  const latest = standing.reduce((one, other) => (other.at > one.at ? other : one));
  const isRecent = standing.some((act) => act.value === value && act.at > latest.at - DAY_MS);
  return isRecent ? undefined : latest;
}
