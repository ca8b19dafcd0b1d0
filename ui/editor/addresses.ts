// The web and e-mail addresses that the editor turns into links.

/** Two tildes end it, since markdown strikes out with them. So does a character code such as "&#128077;". */
export const WEB_ADDRESS =
  /(?:https?:\/\/(?:www\.)?|www\.)[-a-zA-Z0-9@:%._+~#=]{1,256}\.[a-zA-Z0-9()]{1,6}\b(?:[-a-zA-Z0-9()@:%_+.#?/=]|&(?!#\d+;)|~(?!~))*(?<![-.+():%])/;

const WORD_CHARACTER = String.raw`[^<>()[\]\\.,;:\s@"]`;
// Tried only where a word begins: from each of its letters, a long word would take quadratic time.
const MAILBOX = String.raw`(?<!${WORD_CHARACTER})${WORD_CHARACTER}+(?:\.${WORD_CHARACTER}+)*|".+"`;
const MAIL_DOMAIN = String.raw`\[\d{1,3}(?:\.\d{1,3}){3}\]|(?:[a-zA-Z0-9-]+\.)+[a-zA-Z]{2,}`;

export const MAIL_ADDRESS = new RegExp(`(?:${MAILBOX})@(?:${MAIL_DOMAIN})`);
