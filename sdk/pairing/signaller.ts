// The signaller brings two devices together in a numbered room and passes their signals on. It is
// trusted with nothing: it never learns the words, and every later signal carries a MAC. The cloud
// service runs one for everybody; without a service, the new device runs one for itself.
import { Allowance } from '../util/allowance';
import { randomBytes } from '../util/random-bytes';
import { unrefTimer } from '../util/timers';
import {
  DEVICE_PAIRING_CLOCK_SKEW_MS,
  DEVICE_PAIRING_MAX_ICE_CANDIDATES_PER_ROLE,
  DEVICE_PAIRING_MAX_NAMEPLATE,
  DEVICE_PAIRING_MAX_SIGNAL_BYTES,
  DEVICE_PAIRING_TTL_MS,
  DEVICE_PAIRING_SIGNALING_EVENTS as EVENTS,
} from './constants';
import { otherPairingRole, type PairingIceServer, type PairingRole } from './elements';
import {
  devicePairingCreateRoomRequestSchema,
  devicePairingDeleteRoomRequestSchema,
  devicePairingJoinRoomRequestSchema,
  type PairingSignalingErrorCode,
} from './signaller-calls';
import { type PairingSignal, pairingSignalSchema } from './signals';

/** One device's connection to the signaller. */
export interface SignallerVisitor {
  /** The key for limits by address. */
  readonly address: string;
  readonly mayCreateRoom: boolean;
  emit(event: string, signal?: PairingSignal): void;
  onSeated?(): void;
  /** Called when the device's room is gone, and it has no reason to stay. */
  onDismissed?(): void;
}

export type SignallerAnswer =
  | { ok: true; nameplate?: number; expiresAt?: number; iceServers?: PairingIceServer[] }
  | { ok: false; code: PairingSignalingErrorCode };

interface Room {
  readonly nameplate: number;
  readonly expiresAt: number;
  readonly timer: ReturnType<typeof setTimeout>;
  readonly seats: Partial<Record<PairingRole, Seat>>;
}

interface Seat {
  readonly visitor: SignallerVisitor;
  readonly room: Room;
  readonly role: PairingRole;
  signalCount: number;
  candidateCount: number;
}

// How many rooms there are at once. Half of the numbers stay free: drawing one is quick, and a guessed one is often empty.
const MAX_ROOMS = Math.floor(DEVICE_PAIRING_MAX_NAMEPLATE / 2);
// How many rooms one address may make, or join. A stranger in a room ends its ceremony, so nobody may walk through the numbers.
const ATTEMPTS_PER_MINUTE = 10;
/** Key share, options, choice and description. */
const MAX_OTHER_SIGNALS = 4;

const refusal = (code: PairingSignalingErrorCode): SignallerAnswer => ({ ok: false, code });

export class PairingSignaller {
  readonly #getIceServers: () => PairingIceServer[];
  readonly #roomsByNameplate = new Map<number, Room>();
  readonly #seatsByVisitor = new Map<SignallerVisitor, Seat>();
  readonly #attempts = new Allowance(ATTEMPTS_PER_MINUTE, 60_000);

  constructor(getIceServers: () => PairingIceServer[] = () => []) {
    this.#getIceServers = getIceServers;
  }

  answer(visitor: SignallerVisitor, event: string, request: unknown): SignallerAnswer {
    if (event === EVENTS.createRoom) return this.#createRoom(visitor, request);
    if (event === EVENTS.joinRoom) return this.#joinRoom(visitor, request);
    const seat = this.#seatsByVisitor.get(visitor);
    if (!seat) return refusal('forbidden');
    if (event === EVENTS.signal) return passSignal(seat, request);
    if (event === EVENTS.deleteRoom) return this.#deleteRoom(seat, request);
    if (event !== EVENTS.getIceServers) return refusal('invalid');
    const iceServers = this.#getIceServers();
    return iceServers.length > 0 ? { ok: true, iceServers } : refusal('not-found');
  }

  /** A room does not outlive either member, so each code can be tried only once. */
  leave(visitor: SignallerVisitor): void {
    const seat = this.#seatsByVisitor.get(visitor);
    if (seat) this.#close(seat.room, seat);
  }

  #createRoom(visitor: SignallerVisitor, request: unknown): SignallerAnswer {
    if (!visitor.mayCreateRoom || this.#seatsByVisitor.has(visitor)) return refusal('forbidden');
    if (
      this.#roomsByNameplate.size >= MAX_ROOMS ||
      !this.#attempts.take(`create ${visitor.address}`)
    ) {
      return refusal('rate-limited');
    }
    const wanted = devicePairingCreateRoomRequestSchema.safeParse(request).data?.expiresAt;
    const now = Date.now();
    const latest = now + DEVICE_PAIRING_TTL_MS;
    if (!wanted || wanted > latest + DEVICE_PAIRING_CLOCK_SKEW_MS) return refusal('invalid');
    if (wanted <= now) return refusal('expired');

    const nameplate = this.#drawFreeNameplate();
    const expiresAt = Math.min(wanted, latest);
    const timer = unrefTimer(setTimeout(() => this.#close(room), expiresAt - now));
    const room: Room = { nameplate, expiresAt, timer, seats: {} };
    this.#roomsByNameplate.set(nameplate, room);
    this.#seat(visitor, room, 'destination');
    return { ok: true, nameplate, expiresAt };
  }

  #joinRoom(visitor: SignallerVisitor, request: unknown): SignallerAnswer {
    if (this.#seatsByVisitor.has(visitor)) return refusal('forbidden');
    if (!this.#attempts.take(`join ${visitor.address}`)) return refusal('rate-limited');
    const { data } = devicePairingJoinRoomRequestSchema.safeParse(request);
    if (!data) return refusal('invalid');
    const room = this.#roomsByNameplate.get(data.nameplate);
    if (!room) return refusal('not-found');
    if (room.expiresAt <= Date.now()) return refusal('expired'); // timers stand still in sleep
    if (room.seats.source) return refusal('occupied');
    this.#seat(visitor, room, 'source');
    room.seats.destination?.visitor.emit(EVENTS.peerJoined);
    return { ok: true, expiresAt: room.expiresAt };
  }

  #deleteRoom(seat: Seat, request: unknown): SignallerAnswer {
    const { data } = devicePairingDeleteRoomRequestSchema.safeParse(request);
    if (!data) return refusal('invalid');
    if (data.nameplate !== seat.room.nameplate) return refusal('forbidden');
    this.#close(seat.room, seat);
    return { ok: true };
  }

  #seat(visitor: SignallerVisitor, room: Room, role: PairingRole): void {
    const seat = { visitor, room, role, signalCount: 0, candidateCount: 0 };
    room.seats[role] = seat;
    this.#seatsByVisitor.set(visitor, seat);
    visitor.onSeated?.();
  }

  #close(room: Room, leaver?: Seat): void {
    clearTimeout(room.timer);
    this.#roomsByNameplate.delete(room.nameplate);
    const seats = Object.values(room.seats);
    for (const { visitor } of seats) this.#seatsByVisitor.delete(visitor);
    for (const seat of seats) {
      if (seat !== leaver) seat.visitor.emit(EVENTS.peerLeft);
      seat.visitor.onDismissed?.();
    }
  }

  #drawFreeNameplate(): number {
    for (;;) {
      const drawn = new DataView(randomBytes(4).buffer).getUint32(0);
      const nameplate = (drawn % DEVICE_PAIRING_MAX_NAMEPLATE) + 1;
      if (!this.#roomsByNameplate.has(nameplate)) return nameplate;
    }
  }
}

function passSignal(seat: Seat, request: unknown): SignallerAnswer {
  const { data: signal } = pairingSignalSchema.safeParse(request);
  if (!signal) return refusal('invalid');
  const byteCount = new TextEncoder().encode(JSON.stringify(signal)).length;
  if (byteCount > DEVICE_PAIRING_MAX_SIGNAL_BYTES) return refusal('too-large');
  if (signal.nameplate !== seat.room.nameplate || signal.senderRole !== seat.role) {
    return refusal('forbidden');
  }
  const other = seat.room.seats[otherPairingRole(seat.role)];
  if (!other) return refusal('not-found');
  if (signal.sequence !== seat.signalCount + 1) return refusal('out-of-order');

  const isCandidate = signal.kind === 'candidate';
  const isSpent = isCandidate
    ? seat.candidateCount >= DEVICE_PAIRING_MAX_ICE_CANDIDATES_PER_ROLE
    : seat.signalCount - seat.candidateCount >= MAX_OTHER_SIGNALS;
  if (isSpent) return refusal('rate-limited');
  seat.signalCount++;
  if (isCandidate) seat.candidateCount++;
  other.visitor.emit(EVENTS.signal, signal);
  return { ok: true };
}
