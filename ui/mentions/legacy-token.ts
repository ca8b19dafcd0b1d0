import { type MentionLink, parseMentionUrl } from '../../sdk/mentions/links';

/** The label of a match of `mentionRegex`, and its mention if it names a record. */
export function readLegacyToken([, kind = '', name = '', id]: readonly string[]): {
  label: string;
  link?: MentionLink;
} {
  const label = name.replaceAll('_', ' ');
  const target = id ? parseMentionUrl(`orvel://${kind.toLowerCase()}/${id}`) : undefined;
  return { label, link: target && { ...target, label } };
}
