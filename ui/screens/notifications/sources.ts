// A source is what a rule can be about: a group, an app, one kind of an app's, or a person.
import type { NotificationRow } from '../../../sdk/data/notifications/notifications';
import type { NotificationRule } from '../../../sdk/data/notifications/settings';
import { isFilledText } from '../../../sdk/util/text';
import type { NamesById } from './source-names';

/**
 * The fields that say what a rule is about. With none of them set, it is about all notifications.
 */
export type SourceMatch = Pick<NotificationRule, 'packageId' | 'groupId' | 'fromUserId' | 'kind'>;
export type RuleChoices = Pick<NotificationRule, 'level' | 'allowPriority'>;

type Origin = Pick<NotificationRow, 'sourcePackageId' | 'kind' | 'fromUserId' | 'fromName'>;

export interface KnownSources {
  /** Newest first. */
  notifications: readonly Origin[];
  rules: readonly NotificationRule[];
  groupNames: NamesById;
  appNames: NamesById;
}

/** What can have a rule. A source that has a rule is listed also when it has not notified lately. */
export function sourceRows(known: KnownSources): { label: string; match: SourceMatch }[] {
  const { notifications, rules, groupNames, appNames } = known;
  const matches: SourceMatch[] = [
    ...[...groupNames.keys()].map((groupId) => ({ groupId })),
    ...appIdsOf(notifications, rules).map((packageId) => ({ packageId })),
    ...notifications.flatMap(({ sourcePackageId: packageId, kind }) =>
      packageId && kind ? [{ packageId, kind }] : [],
    ),
    ...notifications.flatMap(({ fromUserId }) => (fromUserId ? [{ fromUserId }] : [])),
    ...rules.map(({ level: _level, allowPriority: _allowPriority, ...match }) => match),
  ];

  function labelOf({ groupId, packageId, fromUserId, kind }: SourceMatch): string {
    // The list is newest first, so a person who changed names appears under the latest one, if
    // that row has a name.
    const personName = () => notifications.find((row) => row.fromUserId === fromUserId)?.fromName;
    const parts = [
      groupId && `Group: ${groupNames.get(groupId) || groupId}`,
      packageId && `App: ${appNames.get(packageId) || packageId}`,
      fromUserId && `Person: ${personName() || fromUserId}`,
      kind,
    ];
    return parts.filter(Boolean).join(' · ') || 'All notifications';
  }

  // A Map keeps a key at its first place when it is set again, so duplicates merge without moving.
  // The order stays groups, apps, kinds, people, and then the rules that match none of those.
  const matchesByKey = new Map(matches.map((match) => [sourceKey(match), match]));
  return [...matchesByKey.values()].map((match) => ({ label: labelOf(match), match }));
}

export function appIdsOf(
  notifications: readonly Origin[],
  rules: readonly NotificationRule[],
): string[] {
  // Notifications come before rules, and the Set keeps first appearances: "chat", "chat",
  // undefined, "gone" gives "chat", "gone".
  const ids = [
    ...notifications.map(({ sourcePackageId }) => sourcePackageId),
    ...rules.map(({ packageId }) => packageId),
  ];
  return [...new Set(ids.filter(isFilledText))];
}

/**
 * A missing field leaves its place empty, so position tells the fields apart: an app "chat" gives
 * "chat:::", and a group "chat" gives ":chat::".
 */
export function sourceKey({ packageId, groupId, fromUserId, kind }: SourceMatch): string {
  return [packageId, groupId, fromUserId, kind].join(':');
}

/**
 * All four fields must agree. A rule for a person within one group is not found for that person
 * alone.
 */
export function ruleFor(
  rules: readonly NotificationRule[],
  match: SourceMatch,
): NotificationRule | undefined {
  return rules.find((rule) => sourceKey(rule) === sourceKey(match));
}

/** The rules with one changed, which goes last, where it wins a tie, and away once it chooses nothing. */
export function withRuleChanged(
  rules: readonly NotificationRule[],
  match: SourceMatch,
  change: RuleChoices,
): NotificationRule[] {
  const found = ruleFor(rules, match);
  // Later spreads win, so a change with an undefined level clears the level, while a key that is
  // absent from the change keeps what the found rule had.
  const { level, allowPriority, ...source } = { ...match, ...found, ...change };
  // Compares by identity, so only the found rule is taken out, and all stay when there was none.
  const others = rules.filter((rule) => rule !== found);
  // A level of "off" is a filled string and so counts as a choice. An undefined level with
  // allowPriority false does not, and the rule goes.
  if (!level && !allowPriority) return others;
  return [
    ...others,
    { ...source, ...(level && { level }), ...(allowPriority && { allowPriority }) },
  ];
}
