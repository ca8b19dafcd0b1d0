import { z } from 'zod';
import type { DataBox } from '../../sdk/crypto/boxes';
import { derivePublicBoxKey } from '../../sdk/crypto/keys';
import { openSignedObject } from '../../sdk/crypto/signatures';
import { unboxSignedObject } from '../../sdk/device-links/handshake-records';
import { dataBoxSchema } from '../../sdk/invites/shapes';
import { learnPresentKeyInTurn } from '../../sdk/key-resolution/present-key';
import { toDeviceAddress } from '../../sdk/services/addresses';
import { DELIVER_SIGNAL_CALL, SEND_SIGNAL_CALL } from '../../sdk/services/calls';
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

export interface CarriedOptions {
  /**
   * Contacts get through too, and whoever names a group of ours. Of a newcomer we may not have heard, and a former member
   * may not have heard that they are out: each learns it over a link, on which strangers are sent nothing.
   */
  isOpenToAcquaintances?: boolean;
}

const CARRY_CALL = 'net.carry';
const DELIVER_CALL = 'net.deliver';
const QUESTION_PURPOSE = 'orvel-carried-question';
const ANSWER_PURPOSE = 'orvel-carried-answer';
const CARRY_TIMEOUT_MS = 5000;

const carrySchema = z.object({
  to: z.string(),
  /** The key of the device's user, since others can show the same device id. */
  toKey: z.string(),
  box: dataBoxSchema,
});
const questionSchema = z.object({
  purpose: z.literal(QUESTION_PURPOSE),
  id: z.string().max(64),
  sentAt: z.number(),
  userId: z.string(),
  deviceId: z.string(),
  to: z.string(),
  storeIds: z.array(z.string()),
  topic: z.string(),
  body: z.unknown(),
});
const answerSchema = z.object({
  purpose: z.literal(ANSWER_PURPOSE),
  id: z.string(),
  body: z.unknown(),
});

/**
 * Questions for a device that is not connected, carried by common neighbours and by the cloud
 * service. They are signed and boxed from end to end: a carrier can drop one, but neither read nor
 * forge it.
 */
export class CarriedMessages {
  readonly #manager: ConnectionManager;
  readonly #handlersByTopic = new Map<string, CarriedOptions & { handler: CarriedHandler }>();
  // Several carriers may deliver one question; it is handled once.
  readonly #answersByQuestion = new BoundedMap<string, Promise<DataBox>>(256);

  constructor(manager: ConnectionManager) {
    this.#manager = manager;
    manager.onLinkOpened((link) => {
      link.connection.on(CARRY_CALL, (request) => this.#carry(link, request));
      link.connection.on(DELIVER_CALL, (box) => (link.isStranger ? undefined : this.#answer(box)));
    });
    manager.cloudServer.onConnected((cloud) => {
      // Anybody can send us a box this way, and must not fill the log with it.
      cloud.answer(DELIVER_SIGNAL_CALL, (box) => this.#answer(box).catch(() => undefined));
    });
  }

  /** Answers the questions on a topic. Only devices that share a store with us get through to the handler. */
  handle(topic: string, handler: CarriedHandler, options: CarriedOptions = {}): () => void {
    this.#handlersByTopic.set(topic, { ...options, handler });
    return () => void this.#handlersByTopic.delete(topic);
  }

  /** The target's answer, or nothing when nobody brings one. The service carries up to 12 KB. */
  async ask(target: KnownDevice, topic: string, body?: unknown): Promise<unknown> {
    const { localDevice, meshMetrics } = this.#manager;
    const neighbours = new Set(target.storeIds.flatMap((id) => this.#manager.getLinks(id)));
    const cloud = this.#manager.cloudServer.current;
    const publicBoxKey = derivePublicBoxKey(target.publicKey);
    if ((neighbours.size === 0 && !cloud) || !publicBoxKey) return undefined;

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
      storeIds: target.storeIds,
      topic,
      body,
    };
    const box = localDevice.signAndBoxDataForDevice(question, { publicBoxKey });
    meshMetrics.countDiscoveryBroadcast();
    const request = { to, toKey: target.publicKey, box };
    const replies = [...neighbours].map((neighbour) => call(neighbour, CARRY_CALL, request));
    if (cloud) replies.push(cloud.call(SEND_SIGNAL_CALL, { to: toDeviceAddress(target), box }));
    const answers = replies.map(async (reply) => {
      const signed = unboxSignedObject(localDevice, await reply);
      const answer = answerSchema.parse(openSignedObject(signed));
      if (signed.publicKey !== target.publicKey || answer.id !== id)
        throw new Error('Not the answer');
      return answer.body;
    });
    return Promise.any(answers).catch(() => undefined);
  }

  async #carry(from: DeviceLink, request: unknown): Promise<unknown> {
    const { to, toKey, box } = carrySchema.parse(request);
    const isMeant = (link: DeviceLink) =>
      link.device.deviceId === to &&
      link !== from &&
      link.sharedStoreIds.some((id) => from.sharedStoreIds.includes(id));
    const shown = this.#manager.getLinks().filter(isMeant);
    const owned = shown.filter(({ device }) => device.publicKey === toKey);
    // All links with the device's id are tried if none has that key. Nobody else can open the box.
    const answers = (owned.length > 0 ? owned : shown).map(async (link) =>
      dataBoxSchema.parse(await call(link, DELIVER_CALL, box)),
    );
    return Promise.any(answers).catch(() => undefined);
  }

  async #answer(box: unknown): Promise<DataBox | undefined> {
    const { localDevice, directory, userContext } = this.#manager;
    const signed = unboxSignedObject(localDevice, box);
    const { id, sentAt, userId, deviceId, to, storeIds, topic, body } = questionSchema.parse(
      openSignedObject(signed),
    );
    const sender = { userId, deviceId, publicKey: signed.publicKey };
    const { handler, isOpenToAcquaintances } = this.#handlersByTopic.get(topic) ?? {};
    const publicBoxKey = derivePublicBoxKey(sender.publicKey);
    const isFresh = Math.abs(Date.now() - sentAt) <= PeerDeviceConsts.CLOCK_SKEW_TOLERANCE_MS;
    if (!handler || !publicBoxKey || !isFresh || to !== localDevice.deviceId) return undefined;
    const isKnown = async () =>
      (await directory.storeIdsReadableBy(sender)).length > 0 ||
      (isOpenToAcquaintances &&
        (userContext.groupIds().some((id) => storeIds.includes(id)) ||
          (await directory.isContactOrInvited(sender))));
    if (!(await isKnown())) {
      // Behind routers, this is how we hear that somebody has replaced their key.
      await learnPresentKeyInTurn(userContext.userDataContext, userId);
      if (!(await isKnown())) return undefined;
    }

    return this.#answersByQuestion.getOrMake(`${sender.publicKey}:${id}`, async () => {
      const answer = { purpose: ANSWER_PURPOSE, id, body: await handler(body, sender) };
      return localDevice.signAndBoxDataForDevice(answer, { publicBoxKey });
    });
  }
}

function call(link: DeviceLink, name: string, request: unknown): Promise<unknown> {
  return withTimeout(link.connection.emit(name, request), CARRY_TIMEOUT_MS, `${name} timed out`);
}
