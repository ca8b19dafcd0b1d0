import { createContext, type SyntheticEvent, useContext } from 'react';
import type { MentionLink } from '../../sdk/mentions/links';
import { abridged, SUMMARY_MAX_LENGTH } from '../base/abridged';
import { classNames } from '../base/class-names';
import { openMention } from './open-mention';
import { joinDetails, MentionIcon } from './place-parts';
import { useMentionPlace } from './use-mention-place';

/** Tells the chips below it which group their document is in, where records are looked for first. */
export const MentionGroupContext = createContext<string | undefined>(undefined);

const NOT_FOUND_TEXT =
  "Not found: it was deleted, it's in a group you're not in, or nothing has this id";

/**
 * A mention inside a text. It shows the record's live title, and opens the record.
 *
 * @example
 * <MentionChip kind="user" id={task.assigneeId} label="Someone" />
 */
export function MentionChip({ kind, id, label }: MentionLink) {
  const group = useContext(MentionGroupContext);
  const { status, place } = useMentionPlace({ kind, id }, group);

  if (status === 'missing') {
    return (
      <span
        className="orvel-mention orvel-mention-missing"
        data-kind={kind}
        data-id={id}
        title={NOT_FOUND_TEXT}
      >
        <i className="bi bi-question-lg orvel-mention-icon" aria-hidden />
        {abridged(label, SUMMARY_MAX_LENGTH) || id}
      </span>
    );
  }

  // Handles events on their way down: on the way up, an editor around the chip would get them first.
  function open(event: SyntheticEvent): void {
    event.preventDefault();
    event.stopPropagation();
    openMention({ kind, id }, group).catch((error) =>
      console.warn("[mentions] couldn't open a mention", error),
    );
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a mention has no address that a page could follow
    <span
      role="link"
      tabIndex={0}
      className={classNames(
        `orvel-mention orvel-mention-${kind}`,
        place?.done && 'orvel-mention-done',
      )}
      data-kind={kind}
      data-id={id}
      title={place && joinDetails(place.kindLabel, place.groupName, place.status)}
      onClickCapture={open}
      onKeyDownCapture={(event) => event.key === 'Enter' && open(event)}
    >
      <MentionIcon
        kind={place?.kind ?? kind}
        iconClassName={place?.iconClassName}
        className="orvel-mention-icon"
      />
      {abridged(place?.title || label, SUMMARY_MAX_LENGTH)}
    </span>
  );
}
