const LENGTH_MAX = 1_000_000;
const LINE_SQUARES_MAX = 100_000 ** 2;
const LINES_MAX = 3000;
const MARKS_MAX = 12_000;
const PARAGRAPH_MARKS_MAX = 4000;
const LINE_MARKS_MAX = 1000;

const LONG_WORD = /\S{2000}/;
/** The sure ends of a paragraph: an empty line, or the next item of a bulleted list. */
const PARAGRAPH_END = /\n(?=[^\S\n]*\n| {0,3}[-*+] \S)/;
const MARK = /[*_~`=<>&\\[\]@|\t]|www\.|https?:/g;

/** Whether the markdown libraries can read a text without freezing the window: some take the square of a line's length. */
export function isQuickToRead(markdown: string): boolean {
  const lines = markdown.split('\n');
  return (
    markdown.length <= LENGTH_MAX &&
    lines.reduce((sum, { length }) => sum + length ** 2, 0) <= LINE_SQUARES_MAX &&
    lines.length <= LINES_MAX &&
    !LONG_WORD.test(markdown) &&
    countMarks(markdown) <= MARKS_MAX &&
    lines.every((line) => countMarks(line) <= LINE_MARKS_MAX) &&
    markdown.split(PARAGRAPH_END).every((text) => countMarks(text) <= PARAGRAPH_MARKS_MAX)
  );
}

function countMarks(text: string): number {
  return text.match(MARK)?.length ?? 0;
}
