// The window's one resolver of mentions, and the watch on the host that keeps it and the picker's
// triggers current. Nothing is asked of the host until a chip shows or an editor gets the focus.
import type { MentionRef } from '../../sdk/contracts/system/mentions-shape';
import { observable } from '../../sdk/events/observable';
import { onReconnect } from '../../sdk/events/outages';
import { BUILT_IN_MENTION_TRIGGERS, mentionTriggersInUse } from '../../sdk/mentions/triggers';
import { mentionsContract, resolveMentions } from '../clients/mentions';
import { MentionResolver, type NearestPlace } from './mention-resolver';

const resolver = new MentionResolver(resolveMentions);

export const mentionsRevision = resolver.revision;

/** The characters that open the mention picker. */
export const mentionTriggers = observable<readonly string[]>(BUILT_IN_MENTION_TRIGGERS);

let isFollowing = false;

export function cachedMentionPlace(ref: MentionRef, group = ''): NearestPlace | undefined {
  return resolver.cached(ref, group);
}

export function resolveMentionPlace(ref: MentionRef, group = ''): Promise<NearestPlace> {
  followMentionTriggers();
  return resolver.resolve(ref, group);
}

/** Starts the watch, unless it runs already. */
export function followMentionTriggers(): void {
  if (isFollowing) return;
  isFollowing = true;
  const { changes, triggers } = mentionsContract.observables;
  const invalidate = () => resolver.invalidate();
  onReconnect(invalidate);
  // Subscribed to only once it has loaded: the first value tells of no change.
  void changes.loadingPromise.then(() => changes.subscribe(invalidate));
  triggers.subscribe(setTriggers);
}

function setTriggers(reported: unknown): void {
  const inUse = mentionTriggersInUse(Array.isArray(reported) ? reported : []);
  if (inUse.join('') !== mentionTriggers().join('')) mentionTriggers(inUse);
}
