import type { UserAddress } from '../../sdk/services/addresses';
import {
  ACKNOWLEDGE_MAIL_CALL,
  FETCH_MAIL_CALL,
  type Letter,
  MAIL_ARRIVED_CALL,
  MAX_LETTERS,
  type MailEnvelope,
  type MailKind,
  mailKindOf,
  POST_MAIL_CALL,
} from '../../sdk/services/mail';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { coalesce } from '../../sdk/util/coalesce';
import { errorMessage } from '../../sdk/util/errors';
import { cutOutsideText } from '../../sdk/util/outside-text';
import { nextTurn, unrefTimer } from '../../sdk/util/timers';
import type { CloudConnection } from '../net/cloud-connection';
import type { CloudServer } from '../net/cloud-server';

/** Deals with one letter, which may come twice, and from anybody. If it fails, the letter comes again. */
export type MailHandler = (envelope: MailEnvelope) => Promise<unknown>;

/** Thrown by a handler that cannot read a letter. It stays for another of the user's devices, which may know more. */
export class LetterForOtherDevice extends Error {}

const RETRY_MS = 60_000;
// How long a letter that fails is tried again. A store has learned of its sender by then, and rubbish must not stay.
const GIVE_UP_MS = 10 * 60_000;
/** How many letters stay for other devices. Anybody can send some that no device knows of, and would fill the mailbox. */
const MAX_LEFT_LETTERS = 50;

/** The user's mailbox at the cloud service, and the way to those of others. */
export class Mailbox {
  readonly #cloudServer: CloudServer;
  readonly #handlersByKind = new Map<MailKind, MailHandler>();
  readonly #firstFailuresByLetterId = new BoundedMap<number, number>(MAX_LETTERS);
  readonly #leftLetterIds = new Set<number>();
  readonly #collect = coalesce(() => this.#readNewLetters());
  readonly #stopListening: () => void;
  /** The letter read last. Reading goes on from it, so letters that failed are not opened at each arrival. */
  #lastLetterId = 0;
  #isStartingOver = false;
  #handledCount = 0;
  #retryTimer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(cloudServer: CloudServer) {
    this.#cloudServer = cloudServer;
    this.#stopListening = cloudServer.onConnected((cloud) => this.#listenOn(cloud));
    if (cloudServer.current) this.#listenOn(cloudServer.current);
  }

  /** Hands the envelope to the service, and answers whether it was taken. If not, the caller keeps it. */
  async post(envelope: MailEnvelope, { userId, publicKey }: UserAddress): Promise<boolean> {
    const cloud = this.#cloudServer.current;
    if (!cloud || envelope.to !== userId) return false;
    try {
      return (await cloud.call(POST_MAIL_CALL, { envelope, publicKey })) === 'taken';
    } catch (error) {
      console.debug(`[mailbox] not posted to ${userId}: ${errorMessage(error)}`);
      return false;
    }
  }

  /** Sets the handler for a kind of letters, which come in the order posted. Until then the service keeps them. */
  receive(kind: MailKind, handler: MailHandler): void {
    this.#handlersByKind.set(kind, handler);
    this.startOver();
  }

  /** Reads all that waits, now. Answers how many letters were handled: none without a connection. */
  async collect(): Promise<number> {
    const countBefore = this.#handledCount;
    this.#isStartingOver = true;
    await this.#collect();
    return this.#handledCount - countBefore;
  }

  /** Tries again what has failed, for when something has come that a letter may wait for. */
  startOver(): void {
    this.#isStartingOver = true;
    this.#collectInBackground();
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#retryTimer);
    this.#stopListening();
  }

  #listenOn(cloud: CloudConnection): void {
    cloud.answer(MAIL_ARRIVED_CALL, () => this.#collectInBackground());
    this.startOver();
  }

  #collectInBackground(): void {
    this.#collect().catch((error) => {
      console.debug(`[mailbox] not collected: ${errorMessage(error)}`);
      this.#retryLater();
    });
  }

  /** Reads no more than a mailbox holds: a service that lies could else keep us reading for ever. */
  async #readNewLetters(): Promise<void> {
    const cloud = this.#cloudServer.current;
    if (!cloud || this.#handlersByKind.size === 0) return;
    if (this.#isStartingOver) {
      this.#lastLetterId = 0;
      this.#leftLetterIds.clear(); // some may have been taken since
    }
    this.#isStartingOver = false;
    for (let count = 0; count < MAX_LETTERS && !this.#isDisposed; ) {
      const kinds = [...this.#handlersByKind.keys()];
      const page = await cloud.call(FETCH_MAIL_CALL, { kinds, afterLetterId: this.#lastLetterId });
      const letters = page.filter(({ letterId }) => letterId > this.#lastLetterId);
      if (letters.length === 0) return;
      await this.#readPage(cloud, letters);
      count += letters.length;
    }
  }

  async #readPage(cloud: CloudConnection, letters: Letter[]): Promise<void> {
    const finishedIds: number[] = [];
    for (const letter of letters) {
      if (this.#isDisposed) return;
      if (await this.#handle(letter)) finishedIds.push(letter.letterId);
      this.#lastLetterId = letter.letterId;
      await nextTurn();
    }
    if (finishedIds.length > 0) await cloud.call(ACKNOWLEDGE_MAIL_CALL, finishedIds);
  }

  /** Answers whether we are done with the letter. */
  async #handle({ letterId, envelope }: Letter): Promise<boolean> {
    const handler = this.#handlersByKind.get(mailKindOf(envelope));
    if (!handler) return false;
    try {
      await handler(envelope);
      this.#handledCount++;
      return true;
    } catch (error) {
      const firstFailedAt = this.#firstFailuresByLetterId.getOrMake(letterId, () =>
        performance.now(),
      );
      if (performance.now() - firstFailedAt < GIVE_UP_MS) {
        this.#retryLater();
        return false;
      }
      if (error instanceof LetterForOtherDevice && this.#leaves(letterId)) return false;
      console.debug(`[mailbox] gave a letter up: ${cutOutsideText(errorMessage(error))}`);
      return true;
    }
  }

  #leaves(letterId: number): boolean {
    if (this.#leftLetterIds.size < MAX_LEFT_LETTERS) this.#leftLetterIds.add(letterId);
    return this.#leftLetterIds.has(letterId);
  }

  #retryLater(): void {
    if (this.#isDisposed) return;
    const retry = () => {
      this.#retryTimer = undefined;
      this.startOver();
    };
    this.#retryTimer ??= unrefTimer(setTimeout(retry, RETRY_MS));
  }
}
