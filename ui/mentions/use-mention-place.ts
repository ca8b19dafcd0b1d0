import { useEffect, useState } from 'react';
import type { MentionPlace, MentionRef } from '../../sdk/contracts/system/mentions-shape';
import { useObservable } from '../base/hooks/use-observable';
import { cachedMentionPlace, mentionsRevision, resolveMentionPlace } from './mention-places';

export type MentionPlaceState =
  { status: 'loading' | 'missing'; place?: undefined } | { status: 'found'; place: MentionPlace };

/**
 * The place of a mentioned record, with its live title and status. The last answer stays while a newer
 * one is awaited.
 *
 * @example
 * const { place } = useMentionPlace({ kind: 'user', id: authorId });
 * return <span>{place?.title ?? 'Someone'}</span>;
 */
export function useMentionPlace({ kind, id }: MentionRef, group?: string): MentionPlaceState {
  const [revision] = useObservable(mentionsRevision);
  const [place, setPlace] = useState(() => cachedMentionPlace({ kind, id }, group));

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision asks again
  useEffect(() => {
    let hasEnded = false;
    void resolveMentionPlace({ kind, id }, group).then((found) => hasEnded || setPlace(found));
    return () => {
      hasEnded = true;
    };
  }, [kind, id, group, revision]);

  return place ? { status: 'found', place } : { status: place === null ? 'missing' : 'loading' };
}
