import type { TextMatchTransformer } from '@lexical/markdown';
import { formatMentionLink, mentionLinkRegex, parseMentionLink } from '../../../sdk/mentions/links';
import { mentionRegex } from '../../../sdk/mentions/tokens';
import { readLegacyToken } from '../../mentions/legacy-token';
import { $createMentionNode, $isMentionNode, MentionNode } from '../mentions/mention-node';

/** `[label](orvel://kind/id)` */
export const MENTION_LINK: TextMatchTransformer = {
  type: 'text-match',
  dependencies: [MentionNode],
  ...patternsOf(mentionLinkRegex()),
  trigger: ')',
  replace(text, [whole]) {
    const link = parseMentionLink(whole);
    if (link) text.replace($createMentionNode(link));
  },
  export: (node) => ($isMentionNode(node) ? formatMentionLink(node.getLink()) : null),
};

/** Reads the older form of a mention, `<@kind:name:id>`. No text is written in it any more: mentions become links. */
export const LEGACY_TOKEN: TextMatchTransformer = {
  type: 'text-match',
  dependencies: [MentionNode],
  ...patternsOf(mentionRegex()),
  trigger: '>',
  replace(text, token) {
    const { link } = readLegacyToken(token);
    if (link) text.replace($createMentionNode(link));
  },
};

/** Makes the two patterns of a form: for a line that is read, and for the text before the caret. */
function patternsOf({ source }: RegExp) {
  return { importRegExp: new RegExp(source), regExp: new RegExp(`${source}$`) };
}
