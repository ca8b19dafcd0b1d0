// The little of STUN (RFC 5389) and TURN (RFC 5766) that it takes to see whether a server answers.
import { createHash, createHmac, randomBytes } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { mayReachHost } from '../../orvel-device/net/loopback-only';

/**
 * The first error answer and one that follows the signed request are told apart by their stage;
 * the error code in the message is not read.
 */
export type TurnOutcome = 'allocated' | '401-unauthenticated' | '401-authenticated' | 'timeout';

const DEFAULT_PORT = 3478;
const HEADER_BYTES = 20;
const MAGIC_COOKIE = 0x2112a442;
const MessageType = {
  binding: 0x0001,
  bindingSuccess: 0x0101,
  allocate: 0x0003,
  allocateSuccess: 0x0103,
  allocateError: 0x0113,
};
const Attribute = {
  username: 0x0006,
  messageIntegrity: 0x0008,
  realm: 0x0014,
  nonce: 0x0015,
  requestedTransport: 0x0019,
};
/**
 * Four bytes of type and length plus the 20 bytes of an HMAC-SHA1 digest.
 */
const INTEGRITY_ATTRIBUTE_BYTES = 24;
/**
 * Built while the module loads. That works because attribute and padded are hoisted function
 * declarations, but the Attribute table must stay above this line. The 17 is the IP protocol
 * number of UDP.
 */
const UDP_TRANSPORT = attribute(Attribute.requestedTransport, Buffer.of(17, 0, 0, 0));

/** The host and port of a "stun:" or "turn:" address. */
export function probeTarget(address: string): [host: string, port: number] {
  // From "turn:host:5000?transport=udp" this leaves "host:5000", which gives host and 5000.
  const [rest = ''] = address.replace(/^(stun|turn):/, '').split('?');
  const colon = rest.lastIndexOf(':');
  const port = Number(rest.slice(colon + 1));
  // A bare "host" has no colon and gets the default port. So does "[::1]", where the text after
  // the last colon is "1]" and not a number.
  return colon >= 0 && !Number.isNaN(port) ? [rest.slice(0, colon), port] : [rest, DEFAULT_PORT];
}

/** The milliseconds until the server answered; nothing when it did not. Never fails. */
export function probeStun(
  host: string,
  port: number,
  timeoutMs = 3000,
): Promise<number | undefined> {
  // Taken before the socket sends, so the time needed to resolve the host name is included.
  const startedAt = performance.now();
  // A binding request is a bare header with no attributes, hence length 0. Other message types
  // give undefined, and the wait goes on.
  return converse(host, port, timeoutMs, header(MessageType.binding, 0), (type) =>
    type === MessageType.bindingSuccess ? Math.round(performance.now() - startedAt) : undefined,
  );
}

/** Asks for a relay, and answers the server's challenge with the credential. Never fails. */
export async function probeTurn(
  host: string,
  port: number,
  username: string,
  credential: string,
  timeoutMs = 5000,
): Promise<TurnOutcome> {
  let isAuthenticated = false;
  const first = Buffer.concat([header(MessageType.allocate, UDP_TRANSPORT.length), UDP_TRANSPORT]);
  // One timer covers both rounds, so the challenge and the signed request share timeoutMs.
  const outcome = await converse<TurnOutcome>(
    host,
    port,
    timeoutMs,
    first,
    (type, answer, send) => {
      if (type === MessageType.allocateSuccess) return 'allocated';
      if (type !== MessageType.allocateError) return undefined;
      // An error after the signed request is a refusal; the one before it is the expected
      // challenge.
      if (isAuthenticated) return '401-authenticated';
      const { realm, nonce } = parseAttrs(answer);
      // Without both values the signed request cannot be built, so the exchange ends here.
      if (!realm || !nonce) return '401-unauthenticated';
      isAuthenticated = true;
      send(buildAllocate(username, realm, nonce, credential));
      return undefined;
    },
  );
  return outcome ?? 'timeout';
}

/** Sends `request` from a socket of its own, until `hear` makes an outcome of an answer. */
function converse<Outcome>(
  host: string,
  port: number,
  timeoutMs: number,
  request: Buffer,
  hear: (type: number, answer: Buffer, send: (next: Buffer) => void) => Outcome | undefined,
): Promise<Outcome | undefined> {
  // A host that may not be contacted gives undefined without opening a socket, which callers
  // cannot tell from silence.
  if (!host || !mayReachHost(host)) return Promise.resolve(undefined);
  const socket = createSocket('udp4');
  let timer: NodeJS.Timeout | undefined;
  return new Promise<Outcome | undefined>((end, fail) => {
    const send = (message: Buffer) =>
      socket.send(message, port, host, (error) => error && fail(error));
    // Whatever settles the promise first wins; later calls of end or fail have no effect.
    timer = setTimeout(() => end(undefined), timeoutMs);
    socket.on('error', fail).on('message', (answer) => {
      try {
        // The type takes two bytes, so a shorter datagram is ignored. An undefined outcome keeps
        // the socket listening for the next one.
        const outcome = answer.length >= 2 ? hear(answer.readUInt16BE(0), answer, send) : undefined;
        if (outcome !== undefined) end(outcome);
      } catch (error) {
        fail(error); // a challenge may be too long to be answered
      }
    });
    send(request);
  })
    .catch(() => undefined)
    .finally(() => {
      // Runs after an answer, a timeout and an error alike. An open socket or a pending timer
      // would keep the process busy.
      clearTimeout(timer);
      socket.close();
    });
}

function buildAllocate(username: string, realm: string, nonce: Buffer, credential: string): Buffer {
  const attributes = Buffer.concat([
    UDP_TRANSPORT,
    attribute(Attribute.username, Buffer.from(username)),
    attribute(Attribute.realm, Buffer.from(realm)),
    attribute(Attribute.nonce, nonce),
  ]);
  // The length that is signed already counts the signature.
  const signed = Buffer.concat([
    header(MessageType.allocate, attributes.length + INTEGRITY_ATTRIBUTE_BYTES),
    attributes,
  ]);
  // This is the key of STUN's long-term credentials, so the realm must be the one from the
  // server's challenge.
  const key = createHash('md5').update(`${username}:${realm}:${credential}`).digest();
  // The signature comes last because it covers all the bytes before it. With 60 bytes of
  // attributes the header says 84, and these 24 bytes make that true.
  return Buffer.concat([
    signed,
    attribute(Attribute.messageIntegrity, createHmac('sha1', key).update(signed).digest()),
  ]);
}

function parseAttrs(message: Buffer): { realm?: string; nonce?: Buffer } {
  const found: ReturnType<typeof parseAttrs> = {};
  // Four bytes are needed to read a type and a length; a shorter rest ends the loop.
  for (let offset = HEADER_BYTES; offset + 4 <= message.length; ) {
    const [type, length] = [message.readUInt16BE(offset), message.readUInt16BE(offset + 2)];
    const value = message.subarray(offset + 4, offset + 4 + length);
    // subarray stops at the end of the message without an error, so a short value shows an
    // attribute that was cut off. Those found before it are kept.
    if (value.length < length) break;
    if (type === Attribute.realm) found.realm = value.toString().replaceAll('\0', '');
    // Kept as raw bytes, because the nonce has to go back to the server exactly as it came.
    if (type === Attribute.nonce) found.nonce = value;
    // The length field leaves out the padding: a realm of 10 bytes moves the offset by 4 + 12 =
    // 16.
    offset += 4 + padded(length);
  }
  return found;
}

/**
 * The length is that of the attributes after the header; the 20 bytes of the header itself are not
 * counted.
 */
function header(type: number, length: number): Buffer {
  const bytes = randomBytes(HEADER_BYTES); // the last twelve bytes stay random: they are the transaction's id
  bytes.writeUInt16BE(type, 0);
  bytes.writeUInt16BE(length, 2);
  bytes.writeUInt32BE(MAGIC_COOKIE, 4);
  return bytes;
}

function attribute(type: number, value: Buffer): Buffer {
  // alloc fills with zeros, so the padding is zero. A value of 5 bytes takes 12 in all, while its
  // length field says 5.
  const bytes = Buffer.alloc(4 + padded(value.length));
  bytes.writeUInt16BE(type, 0);
  bytes.writeUInt16BE(value.length, 2);
  value.copy(bytes, 4);
  return bytes;
}

/**
 * Rounds up to a multiple of four: 5 becomes 8, while 0 and 8 stay as they are.
 */
function padded(length: number): number {
  return Math.ceil(length / 4) * 4;
}
