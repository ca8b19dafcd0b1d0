import { randomInt } from 'node:crypto';
import { createTransport, type Transporter } from 'nodemailer';
import { z } from 'zod';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { errorMessage, Refusal } from '../../sdk/util/errors';
import { withPlainDigits } from '../../sdk/util/text';
import { rateLimit } from '../rate-limit';
import { type Environment, parseSettings, type Settings } from '../settings';

/** A code is good for one purpose, one user and the mailbox that it went to. */
export interface CodeSubject {
  /** Anybody can ask for "recovery"; the other two take the account's key. */
  purpose: 'bind' | 'rotation' | 'recovery';
  userId: string;
  email: string;
}

/**
 * How long a code is good. Anybody can ask for codes until no more are mailed that day, so the last one lasts until
 * then. It is too long to guess: to end it after some wrong tries would let a stranger end every one.
 */
const LIFETIME_MS = 24 * 60 * 60_000;
/** The device that asked gives up after fifteen seconds. */
const SMTP_TIMEOUTS = { connectionTimeout: 5000, greetingTimeout: 5000, socketTimeout: 10_000 };
const USES = {
  bind: 'make this address the recovery email of an Orvel account',
  rotation: 'change the signing key or the anchors of your Orvel account, on a signed-in device',
  recovery: 'publish a new signing key for your Orvel account',
};

const settingsSchema = z
  .object({
    SMTP_URL: z
      .string()
      .regex(/^smtps?:\/\//)
      .url()
      .optional(),
    SMTP_FROM: z.string().optional(),
  })
  .refine((values) => !values.SMTP_URL || values.SMTP_FROM, 'SMTP_URL needs SMTP_FROM');

/** Sixteen digits that prove that somebody reads a mailbox. */
export class MailedCodes {
  readonly #transport: Transporter | undefined;
  readonly #from: string | undefined;
  readonly #origin: string;
  readonly #codesBySubject = new BoundedMap<string, { code: string; endsAt: number }>(10_000);
  readonly #limitForUser = rateLimit(10, 'day');
  readonly #limitToMailbox = rateLimit(20, 'day');
  readonly #limitFromAddress = rateLimit(60, 'hour');
  readonly #limitInAll = rateLimit(5000, 'hour');

  constructor(environment: Environment, { origin }: Pick<Settings, 'origin'>) {
    const { SMTP_URL: url, SMTP_FROM } = parseSettings(environment, settingsSchema);
    this.#origin = origin;
    this.#transport = url ? createTransport({ url, ...SMTP_TIMEOUTS }) : undefined;
    this.#from = SMTP_FROM;
  }

  async send(subject: CodeSubject, callerAddress: string): Promise<void> {
    const { purpose, userId, email } = subject;
    if (!this.#transport) throw new Refusal('This service sends no email: SMTP_URL is not set');
    await this.#limitFromAddress(callerAddress);
    // The limit is for each purpose: a stranger who uses up one cannot keep the owner from another.
    await this.#limitForUser(`${purpose} ${userId}`);
    if (purpose === 'bind') await this.#limitToMailbox(email.toLowerCase());
    await this.#limitInAll('');

    const code = this.#waitingCode(subject) ?? newCode();
    this.#codesBySubject.set(subjectToText(subject), { code, endsAt: Date.now() + LIFETIME_MS });
    const text = [
      `Your code is ${code}. It is good for a day.`,
      `Whoever has it can ${USES[purpose]}.`,
      'If you did not ask for it, give it to nobody.',
      // The two lines that somebody who has lost every device finds nowhere else.
      `User ID: ${userId}\nService: ${this.#origin}`,
    ].join('\n\n');
    try {
      await this.#transport.sendMail({
        from: this.#from,
        to: email,
        subject: 'Your Orvel code',
        text,
      });
    } catch (error) {
      console.error(`Could not send an email: ${errorMessage(error)}`);
      throw new Refusal('The email could not be sent');
    }
  }

  redeem(subject: CodeSubject, given: string): void {
    const code = this.#waitingCode(subject);
    if (!code) throw new Refusal('No code is waiting, or it has expired. Ask for a new one.');
    if (digitsOf(given) !== digitsOf(code)) throw new Refusal('That code is not right');
    this.#codesBySubject.delete(subjectToText(subject));
  }

  #waitingCode(subject: CodeSubject): string | undefined {
    const sent = this.#codesBySubject.get(subjectToText(subject));
    return sent && Date.now() < sent.endsAt ? sent.code : undefined;
  }
}

/** Makes a code in groups of four digits, to be read from one screen and typed on another. */
function newCode(): string {
  return Array.from({ length: 4 }, () => String(randomInt(10_000)).padStart(4, '0')).join(' ');
}

function digitsOf(code: string): string {
  return withPlainDigits(code).replace(/\D/g, '');
}

function subjectToText({ purpose, userId, email }: CodeSubject): string {
  return `${purpose} ${userId} ${email}`;
}
