import type { MentionPlace, MentionRef } from '../../sdk/contracts/system/mentions-shape';
import { resolveMentions } from '../clients/mentions';
import { goToTabPath } from '../navigation/navigate';
import { openInGroup } from '../navigation/open-in-group';
import { chooseMentionPlace } from './mention-chooser';

/**
 * Opens the mentioned record, and asks which one when it is in several places. `group` is that of
 * the document that holds the mention.
 *
 * @example
 * await openMention({ kind: 'task', id: task.taskId });
 */
export async function openMention({ kind, id }: MentionRef, group?: string): Promise<void> {
  const [result] = await resolveMentions({
    refs: [{ kind, id }],
    ...(group && { groupId: group }),
  });
  const places = result?.places ?? [];
  const place = places.length > 1 ? await chooseMentionPlace(places) : places[0];
  if (place) await openMentionPlace(place);
}

/** A place in another group switches to that group. */
export async function openMentionPlace({ route, groupId }: MentionPlace): Promise<void> {
  if (groupId) await openInGroup(route, groupId);
  else goToTabPath(route);
}
