export const PEOPLE_MENTION_TRIGGER = '@';
export const ALL_MENTIONS_TRIGGER = '<';
export const BUILT_IN_MENTION_TRIGGERS = [PEOPLE_MENTION_TRIGGER, ALL_MENTIONS_TRIGGER] as const;

/** What a mention source may declare as a trigger of its own. */
export const MENTION_SOURCE_TRIGGERS = ['#'] as const;

export type MentionSourceTrigger = (typeof MENTION_SOURCE_TRIGGERS)[number];
export type MentionTrigger = (typeof BUILT_IN_MENTION_TRIGGERS)[number] | MentionSourceTrigger;

export function isMentionSourceTrigger(value: unknown): value is MentionSourceTrigger {
  return MENTION_SOURCE_TRIGGERS.some((trigger) => trigger === value);
}

export function isMentionTrigger(value: unknown): value is MentionTrigger {
  return (
    BUILT_IN_MENTION_TRIGGERS.some((trigger) => trigger === value) || isMentionSourceTrigger(value)
  );
}

/** The characters after which a source's records are offered. */
export function mentionTriggersOf({
  trigger,
}: {
  trigger?: MentionSourceTrigger;
}): MentionTrigger[] {
  return trigger ? [ALL_MENTIONS_TRIGGER, trigger] : [ALL_MENTIONS_TRIGGER];
}

/** The characters that open a search, given the triggers that installed sources declare. */
export function mentionTriggersInUse(triggers: readonly (string | undefined)[]): MentionTrigger[] {
  const declared = MENTION_SOURCE_TRIGGERS.filter((trigger) => triggers.includes(trigger));
  return [...BUILT_IN_MENTION_TRIGGERS, ...declared];
}
