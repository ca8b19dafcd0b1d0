import { z } from 'zod';
import type { DataBox } from '../../sdk/crypto/boxes';
import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { openSignedObject } from '../../sdk/crypto/signatures';
import { unboxSignedObject } from '../../sdk/device-links/handshake-records';
import { dataBoxSchema } from '../../sdk/invites/shapes';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { newid } from '../../sdk/util/ids';
import { PeerDeviceConsts } from '../../sdk/util/peer-device-consts';
import { withTimeout } from '../../sdk/util/timers';
import type { ConnectionManager } from './connection-manager';
import type { DeviceLink } from './device-link';
import type { KnownDevice } from './store-directory';

export interface CarriedSender {
  userId: string;
  deviceId: string;
  publicKey: string;
}

export type CarriedHandler = (body: unknown, sender: CarriedSender) => unknown;

const CARRY_CALL = 'net.carry';
const DELIVER_CALL = 'net.deliver';
const QUESTION_PURPOSE = 'orvel-carried-question';
const ANSWER_PURPOSE = 'orvel-carried-answer';
const CARRY_TIMEOUT_MS = 5000;

const carrySchema = z.object({ to: z.string(), box: dataBoxSchema });
const questionSchema = z.object({
  purpose: z.literal(QUESTION_PURPOSE),
  id: z.string().max(64),
  sentAt: z.number(),
  userId: z.string(),
  deviceId: z.string(),
  to: z.string(),
  topic: z.string(),
  body: z.unknown(),
});
const answerSchema = z.object({
  purpose: z.literal(ANSWER_PURPOSE),
  id: z.string(),
  body: z.unknown(),
});

/**
 * Questions for a device that is not connected, carried by a common neighbour. They are signed and
 * boxed from end to end: the neighbour can drop one, but neither read nor forge it.
 */
export class CarriedMessages {
  readonly #manager: ConnectionManager;
  readonly #handlersByTopic = new Map<string, CarriedHandler>();
  // Several neighbours may deliver one question; it is handled once.
  readonly #answersByQuestion = new BoundedMap<string, Promise<DataBox>>(256);

  constructor(manager: ConnectionManager) {
    this.#manager = manager;
    manager.onLinkOpened((link) => {
      link.connection.on(CARRY_CALL, (request) => this.#carry(link, request));
      link.connection.on(DELIVER_CALL, (box) => (link.isStranger ? undefined : this.#answer(box)));
    });
  }

  /** Only devices that share a store with us get through to the handler. */
  handle(topic: string, handler: CarriedHandler): () => void {
    this.#handlersByTopic.set(topic, handler);
    return () => void this.#handlersByTopic.delete(topic);
  }

  /** The target's answer, or nothing when no neighbour brings one. */
  async ask(target: KnownDevice, topic: string, body?: unknown): Promise<unknown> {
    const { localDevice, meshMetrics } = this.#manager;
    const neighbours = new Set(target.storeIds.flatMap((id) => this.#manager.getLinks(id)));
    const publicBoxKey = derivePublicBoxKey(target.publicKey);
    if (neighbours.size === 0 || !publicBoxKey) return undefined;

    const { userId, deviceId } = localDevice;
    const id = newid();
    const to = target.deviceId;
    const question = {
      purpose: QUESTION_PURPOSE,
      id,
      sentAt: Date.now(),
      userId,
      deviceId,
      to,
      topic,
      body,
    };
    const box = localDevice.signAndBoxDataForDevice(question, { publicBoxKey });
    meshMetrics.countDiscoveryBroadcast();
    const answers = [...neighbours].map(async (neighbour) => {
      const signed = unboxSignedObject(localDevice, await call(neighbour, CARRY_CALL, { to, box }));
      const answer = answerSchema.parse(openSignedObject(signed));
      if (signed.publicKey !== target.publicKey || answer.id !== id)
        throw new Error('Not the answer');
      return answer.body;
    });
    return Promise.any(answers).catch(() => undefined);
  }

  async #carry(from: DeviceLink, request: unknown): Promise<unknown> {
    const { to, box } = carrySchema.parse(request);
    const target = this.#manager.getLink(to);
    if (!target?.sharedStoreIds.some((id) => from.sharedStoreIds.includes(id))) return undefined;
    if (target === from) return undefined;
    return call(target, DELIVER_CALL, box).catch(() => undefined);
  }

  async #answer(box: unknown): Promise<DataBox | undefined> {
    const { localDevice, directory } = this.#manager;
    const signed = unboxSignedObject(localDevice, box);
    const { id, sentAt, userId, deviceId, to, topic, body } = questionSchema.parse(
      openSignedObject(signed),
    );
    const sender = { userId, deviceId, publicKey: signed.publicKey };
    const handler = this.#handlersByTopic.get(topic);
    const publicBoxKey = derivePublicBoxKey(sender.publicKey);
    const isFresh = Math.abs(Date.now() - sentAt) <= PeerDeviceConsts.CLOCK_SKEW_TOLERANCE_MS;
    if (!handler || !publicBoxKey || !isFresh || to !== localDevice.deviceId) return undefined;
    if ((await directory.storeIdsReadableBy(sender)).length === 0) return undefined;

    return this.#answersByQuestion.getOrMake(`${sender.publicKey}:${id}`, async () => {
      const answer = { purpose: ANSWER_PURPOSE, id, body: await handler(body, sender) };
      return localDevice.signAndBoxDataForDevice(answer, { publicBoxKey });
    });
  }
}

function call(link: DeviceLink, name: string, request: unknown): Promise<unknown> {
  return withTimeout(link.connection.emit(name, request), CARRY_TIMEOUT_MS, `${name} timed out`);
}
