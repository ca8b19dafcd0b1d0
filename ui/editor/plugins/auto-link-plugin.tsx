/*
 * Makes links of web and mail addresses in the editor's text.
 */
import { createLinkMatcherWithRegExp } from '@lexical/link';
import { AutoLinkPlugin } from '@lexical/react/LexicalAutoLinkPlugin';
import { MAIL_ADDRESS, WEB_ADDRESS } from '../addresses';

const MATCHERS = [
  createLinkMatcherWithRegExp(WEB_ADDRESS, (text) =>
    text.startsWith('http') ? text : `https://${text}`,
  ),
  createLinkMatcherWithRegExp(MAIL_ADDRESS, (text) => `mailto:${text}`),
];

export function EditorAutoLinkPlugin() {
  return <AutoLinkPlugin matchers={MATCHERS} />;
}
