import { toPrintableText } from '../../sdk/util/outside-text';

const ESCAPE = '\u001b';
/** The coloured names before the lines of other processes are our own. */
const PROCESS_NAME = new RegExp(`(${ESCAPE}\\[3[56]m\\[[\\w:. -]*\\]${ESCAPE}\\[0m)`);

type Write = (chunk: string | Uint8Array, ...rest: unknown[]) => boolean;

/** Keeps escape sequences, which could command it, out of a terminal: other people write much of what we log. */
export function keepTerminalPlain(terminal: NodeJS.WriteStream): void {
  terminal.getColorDepth = () => 1; // or the console would colour the values that it shows
  const write = terminal.write.bind(terminal) as Write;
  const writePlain: Write = (chunk, ...rest) => {
    const parts = Buffer.from(chunk).toString().split(PROCESS_NAME);
    const plain = parts.map((part, index) => (index % 2 === 1 ? part : toPrintableText(part)));
    return write(plain.join(''), ...rest);
  };
  Object.assign(terminal, { write: writePlain });
}
