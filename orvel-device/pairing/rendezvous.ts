/*
 * Gets both devices into the same signalling room. The destination opens one with `openRoom`, at
 * the configured service or else at a signaller it serves itself; the source looks for the number
 * with `findRoom`, at the service first and then nearby. Both ways end in `enter`, which checks
 * the expiry and starts the ceremony's deadline. Links are held by the ceremony, so its end
 * releases the one in use, while those that turn out useless are disposed of earlier.
 */
import {
  DEVICE_PAIRING_CLOCK_SKEW_MS,
  DEVICE_PAIRING_TTL_MS,
  DEVICE_PAIRING_SIGNALING_EVENTS as EVENTS,
  DEVICE_PAIRING_PROTOCOL_VERSION as version,
} from '../../sdk/pairing/constants';
import { type PairingRendezvous, pairingRendezvousSchema } from '../../sdk/pairing/elements';
import { PairingSignaller } from '../../sdk/pairing/signaller';
import {
  devicePairingRoomCreatedAckSchema,
  devicePairingRoomReadyAckSchema,
  type PairingSignalingErrorCode,
} from '../../sdk/pairing/signaller-calls';
import { errorMessage } from '../../sdk/util/errors';
import { cutOutsideText } from '../../sdk/util/outside-text';
import type { Ceremony } from './ceremony';
import { Inbox } from './inbox';
import { connectToSignaller, type SignallerLink, visitSignaller } from './signaller-link';
import { TEXTS, TEXTS_BY_REFUSAL } from './texts';
import type { Signallers } from './types';

/** A room that this device sits in until the ceremony ends. */
export interface Room extends PairingRendezvous {
  readonly link: SignallerLink;
}

/** Stands for every device's own signaller: the two devices know it by different addresses. */
const LOCAL_ORIGIN = 'http://localhost';

/** Opens a room at the cloud service if that works, else at a signaller of this device's own. */
export async function openRoom(
  ceremony: Ceremony,
  { defaultServiceOrigin, serveLocalSignaller }: Signallers,
): Promise<Room> {
  if (defaultServiceOrigin) {
    let link: SignallerLink | undefined;
    try {
      link = await ceremony.acquire(connectToSignaller(defaultServiceOrigin));
      return await createRoom(ceremony, link, defaultServiceOrigin);
    } catch (error) {
      // Set only if connecting worked and creating the room did not. The ceremony still holds the
      // link and disposes of it again at its end, so `dispose` has to bear a second call.
      link?.dispose();
      // A canceled or expired ceremony stops here and does not go on to open a local room.
      ceremony.assertRunning();
      console.warn('Pairing without the cloud service:', cutOutsideText(errorMessage(error)));
    }
  }
  const signaller = new PairingSignaller();
  // The room is made in-process before the signaller is served, so it exists by the time another
  // device can reach it.
  const room = await createRoom(ceremony, ceremony.hold(visitSignaller(signaller)), LOCAL_ORIGIN);
  await ceremony.acquire(serveLocalSignaller(signaller));
  return room;
}

export function isLocalRoom({ serviceOrigin }: Room): boolean {
  return serviceOrigin === LOCAL_ORIGIN;
}

/** Finds the room with that number, at the service or nearby. Stops at the first: each could guess at the words. */
export async function findRoom(
  ceremony: Ceremony,
  signallers: Signallers,
  nameplate: number,
): Promise<Room> {
  // Keeps the first refusal that says more than "not found". If the service answers `not-found`
  // and a nearby signaller `forbidden`, the error shown is the one for `forbidden`, whatever later
  // ones answer.
  let refusal: PairingSignalingErrorCode = 'not-found';
  for await (const { link, serviceOrigin } of openSignallers(ceremony, signallers)) {
    // A failed request becomes undefined, which fits no schema, so the search moves on to the next
    // signaller. The end of the ceremony still throws, from `wait`.
    const joining = link.request(EVENTS.joinRoom, { version, nameplate }).catch(() => undefined);
    const { data: answer } = devicePairingRoomReadyAckSchema.safeParse(
      await ceremony.wait(joining),
    );
    if (answer?.ok) {
      // Returning also ends the generators, whose `finally` disposes of the links not yet tried.
      // This one has left their `unused` set by then.
      return enter(ceremony, link, { serviceOrigin, nameplate, expiresAt: answer.expiresAt });
    }
    link.dispose();
    if (answer && refusal === 'not-found') refusal = answer.code;
  }
  throw new Error(TEXTS_BY_REFUSAL[refusal]);
}

/**
 * Runs only as far as `findRoom` asks, so the local search does not start until the service has
 * failed to give the room.
 */
async function* openSignallers(ceremony: Ceremony, signallers: Signallers) {
  const { defaultServiceOrigin: service, findLocalSignallers } = signallers;
  const link = service && (await openSignaller(ceremony, service));
  // `openSignaller` swallows an abort along with the other errors, so it has to be noticed here.
  ceremony.assertRunning();
  if (link) yield { link, serviceOrigin: service };
  for await (const link of openLocalSignallers(ceremony, findLocalSignallers)) {
    yield { link, serviceOrigin: LOCAL_ORIGIN };
  }
}

/** Opens them all at once: on some networks every address takes a connection, and says nothing. */
async function* openLocalSignallers(ceremony: Ceremony, find: Signallers['findLocalSignallers']) {
  const search = new AbortController();
  // Unlimited, since the default limit would close the inbox on a long list of addresses.
  const opened = new Inbox<SignallerLink | undefined>(Number.POSITIVE_INFINITY);
  // Links that are open but not yet handed out. Once yielded, a link is the caller's to dispose
  // of.
  const unused = new Set<SignallerLink>();
  const openings: Promise<void>[] = [];

  async function open(address: string): Promise<void> {
    const link = await openSignaller(ceremony, address);
    if (!link) return;
    // The `finally` below has already run, so a link that opens this late is released here and not
    // kept until the ceremony ends.
    if (search.signal.aborted) return link.dispose();
    unused.add(link);
    opened.put(link);
  }
  // The undefined goes in after all openings have settled, so it is read behind the last link and
  // ends the loop. A search that itself fails ends the whole ceremony.
  find(search.signal, (address) => openings.push(open(address)))
    .then(() => Promise.all(openings))
    .then(() => opened.put(undefined), ceremony.fail);
  try {
    for (;;) {
      const link = await ceremony.wait(opened.take());
      if (!link) return;
      unused.delete(link);
      yield link;
    }
  } finally {
    // Reached when the links run out, on an error, and when the caller stops early. Aborting first
    // makes openings still under way dispose of their own links.
    search.abort();
    for (const link of unused) link.dispose();
  }
}

/** Connects to a signaller, or answers nothing: any program may listen there, or none. */
function openSignaller(ceremony: Ceremony, address: string): Promise<SignallerLink | undefined> {
  return ceremony.acquire(connectToSignaller(address)).catch(() => undefined);
}

async function createRoom(ceremony: Ceremony, link: SignallerLink, serviceOrigin: string) {
  // The end is proposed by this device's clock, but the one in the answer is what counts from then
  // on.
  const request = { version, expiresAt: Date.now() + DEVICE_PAIRING_TTL_MS };
  const answer = devicePairingRoomCreatedAckSchema.parse(
    await ceremony.wait(link.request(EVENTS.createRoom, request)),
  );
  if (!answer.ok) throw new Error(TEXTS_BY_REFUSAL[answer.code]);
  const { nameplate, expiresAt } = answer;
  return enter(ceremony, link, { serviceOrigin, nameplate, expiresAt });
}

function enter(
  ceremony: Ceremony,
  link: SignallerLink,
  given: Omit<PairingRendezvous, 'version'>,
): Room {
  const rendezvous = pairingRendezvousSchema.parse({ version, ...given });
  const remainingMs = rendezvous.expiresAt - Date.now();
  // A room that ends at this very moment is refused, and so is one that ends a millisecond beyond
  // lifetime plus skew; exactly that sum still passes. Times outside this range mean that the
  // clocks disagree too much for the deadline to be of use.
  if (remainingMs <= 0 || remainingMs > DEVICE_PAIRING_TTL_MS + DEVICE_PAIRING_CLOCK_SKEW_MS) {
    throw new Error(TEXTS.wrongClock);
  }
  // Set only after the check, as it arms the timer that fails the ceremony and gives
  // `assertRunning` its time to compare.
  ceremony.expireAt(rendezvous.expiresAt);
  return { ...rendezvous, link };
}
