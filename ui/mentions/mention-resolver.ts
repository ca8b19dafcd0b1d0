import { MENTIONS_RESOLVE_MAX_REFS } from '../../sdk/contracts/system/mentions';
import type {
  MentionPlace,
  MentionRef,
  MentionResolveInput,
  ResolvedMention,
} from '../../sdk/contracts/system/mentions-shape';
import { observable } from '../../sdk/events/observable';
import { BoundedMap } from '../../sdk/util/bounded-map';
import { type Deferred, deferred } from '../../sdk/util/deferred';
import { groupBy } from '../../sdk/util/group-by';

/** The place of a reference; null for one that leads nowhere. */
export type NearestPlace = MentionPlace | null;

type AskHost = (input: MentionResolveInput) => Promise<ResolvedMention[]>;

interface Request extends Deferred<NearestPlace> {
  key: string;
  ref: MentionRef;
  group: string;
}

const CACHED_PLACES_MAX = 10_000;

/** Finds the nearest place of each reference. What one pass of rendering asks for goes to the host together. */
export class MentionResolver {
  /** Rises whenever what was resolved may have become untrue. */
  readonly revision = observable(0);
  readonly #askHost: AskHost;
  readonly #placesByKey = new BoundedMap<string, NearestPlace>(CACHED_PLACES_MAX);
  #openRequestsByKey = new Map<string, Request>();
  #queue: Request[] = [];

  constructor(askHost: AskHost) {
    this.#askHost = askHost;
  }

  cached(ref: MentionRef, group: string): NearestPlace | undefined {
    return this.#placesByKey.get(keyOf(ref, group));
  }

  /** Finds the nearest place. Never fails: a reference that could not be asked for counts as found nowhere, for now. */
  async resolve({ kind, id }: MentionRef, group: string): Promise<NearestPlace> {
    const ref = { kind, id };
    const cached = this.cached(ref, group);
    if (cached !== undefined) return cached;
    return (this.#openRequestsByKey.get(keyOf(ref, group)) ?? this.#enqueue(ref, group)).promise;
  }

  invalidate(): void {
    this.#placesByKey.clear();
    // Requests that have not been sent yet will get a current answer.
    this.#openRequestsByKey = new Map(this.#queue.map((request) => [request.key, request]));
    this.revision(this.revision() + 1);
  }

  #enqueue(ref: MentionRef, group: string): Request {
    const request = { ...deferred<NearestPlace>(), key: keyOf(ref, group), ref, group };
    if (this.#queue.length === 0) setTimeout(() => this.#flush(), 0);
    this.#queue.push(request);
    this.#openRequestsByKey.set(request.key, request);
    return request;
  }

  #flush(): void {
    for (const [group, requests] of groupBy(this.#queue.splice(0), ({ group }) => group)) {
      void this.#answerGroup(group, requests);
    }
  }

  async #answerGroup(group: string, requests: Request[]): Promise<void> {
    const revision = this.revision();
    while (requests.length > 0) {
      const chunk = requests.splice(0, MENTIONS_RESOLVE_MAX_REFS);
      const results = await this.#askHost({
        refs: chunk.map(({ ref }) => ref),
        ...(group && { groupId: group }),
        nearest: true,
      }).catch((error) => console.warn("[mentions] couldn't resolve mentions", error));

      for (const [index, request] of chunk.entries()) {
        const { key } = request;
        const place = results?.[index]?.places?.[0] ?? null;
        if (this.#openRequestsByKey.get(key) === request) this.#openRequestsByKey.delete(key);
        if (results && revision === this.revision()) this.#placesByKey.set(key, place);
        request.resolve(place);
      }
    }
  }
}

function keyOf({ kind, id }: MentionRef, group: string): string {
  return `${group}|${kind}/${id}`;
}
