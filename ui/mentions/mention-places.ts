// The window's one resolver of mentions, and the watch on the host that keeps it and the picker's
// triggers current. Nothing is asked of the host until a chip shows or an editor gets the focus.
import { subscribeHostContractTransport } from '../../sdk/contracts/host-client/host-transport';
import type { MentionRef } from '../../sdk/contracts/system/mentions-shape';
import { observable } from '../../sdk/events/observable';
import { BUILT_IN_MENTION_TRIGGERS, mentionTriggersInUse } from '../../sdk/mentions/triggers';
import { mentionsContract, resolveMentions } from '../clients/mentions';
import { MentionResolver, type NearestPlace } from './mention-resolver';

const resolver = new MentionResolver(resolveMentions);

export const mentionsRevision = resolver.revision;

/** The characters that open the mention picker. */
export const mentionTriggers = observable<readonly string[]>(BUILT_IN_MENTION_TRIGGERS);

let isFollowingLinks = false;
/** One object for each attempt to watch, so that a late one can tell that it was replaced. */
let currentWatch: object | undefined;

export function cachedMentionPlace(ref: MentionRef, group = ''): NearestPlace | undefined {
  return resolver.cached(ref, group);
}

export function resolveMentionPlace(ref: MentionRef, group = ''): Promise<NearestPlace> {
  followMentionTriggers();
  return resolver.resolve(ref, group);
}

/** Starts the watch, unless it runs already. */
export function followMentionTriggers(): void {
  if (!isFollowingLinks) {
    isFollowingLinks = true;
    subscribeHostContractTransport((link) => forgetWatch(Boolean(link)), { emitCurrent: false });
  }
  if (currentWatch) return;
  const watch = {};
  currentWatch = watch;
  watchHost(watch).catch((error) => {
    if (currentWatch === watch) currentWatch = undefined;
    console.warn("[mentions] couldn't watch for changes", error);
  });
}

function forgetWatch(hasNewLink: boolean): void {
  currentWatch = undefined;
  if (!hasNewLink) return;
  resolver.invalidate();
  followMentionTriggers();
}

/** Its subscriptions end with the link, which disposes the consumer. */
async function watchHost(watch: object): Promise<void> {
  const { changes, triggers } = (await mentionsContract.get()).observables;
  if (currentWatch !== watch) return;
  let seenChanges = changes();
  changes.subscribe((count) => {
    if (count === seenChanges) return;
    seenChanges = count;
    resolver.invalidate();
  });
  setTriggers(triggers());
  triggers.subscribe(setTriggers);
}

function setTriggers(reported: unknown): void {
  const inUse = mentionTriggersInUse(Array.isArray(reported) ? reported : []);
  if (inUse.join('') !== mentionTriggers().join('')) mentionTriggers(inUse);
}
