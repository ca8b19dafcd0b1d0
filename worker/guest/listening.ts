import type { GuestHandler, GuestUnsubscribe } from '../../sdk/define/guest-interface';

/** Something that the host delivers by invoking a handler: an event, or a watch's changes. */
export interface Topic {
  handlerName: string;
  cancelledMessage: string;
  /** The callback hears even what is delivered before the host has answered. */
  hearsEarly?: boolean;
  begin(): Promise<unknown>;
  end(): Promise<unknown>;
}

export type Listen = (topic: Topic, callback: GuestHandler) => Promise<GuestUnsubscribe>;

interface Entry {
  /** Records, so that one function can be registered twice. */
  handlers: Set<{ callback: GuestHandler }>;
  ready: Promise<unknown>;
}

/** However many callbacks follow a topic, the host is asked for it once. */
export function createListen(handlersByName: Map<string, GuestHandler>): Listen {
  const entriesByName = new Map<string, Entry>();

  function open({ handlerName, begin }: Topic): Entry {
    const entry: Entry = {
      handlers: new Set(),
      ready: begin().catch((error) => {
        close(handlerName, entry);
        throw error;
      }),
    };
    entriesByName.set(handlerName, entry);
    // The delivery's invocation stays open until every callback has made its own host calls.
    handlersByName.set(handlerName, async (payload, ctx) => {
      const calls = [...entry.handlers].map(({ callback }) => later(() => callback(payload, ctx)));
      for (const outcome of await Promise.allSettled(calls)) {
        if (outcome.status === 'rejected') throw outcome.reason;
      }
    });
    return entry;
  }

  function close(handlerName: string, entry: Entry): void {
    if (entriesByName.get(handlerName) !== entry) return;
    entriesByName.delete(handlerName);
    handlersByName.delete(handlerName);
  }

  return async (topic, callback) => {
    const { handlerName } = topic;
    const entry = entriesByName.get(handlerName) ?? open(topic);
    const registration = { callback };
    if (topic.hearsEarly) entry.handlers.add(registration);
    await entry.ready;
    if (entriesByName.get(handlerName) !== entry) throw new Error(topic.cancelledMessage);
    entry.handlers.add(registration);
    return () => {
      if (!entry.handlers.delete(registration) || entry.handlers.size > 0) return undefined;
      close(handlerName, entry);
      return topic.end();
    };
  };
}

/** Runs `work` in a step of its own, so that a throw becomes a failed promise. */
export function later(work: () => unknown): Promise<unknown> {
  return Promise.resolve().then(work);
}
