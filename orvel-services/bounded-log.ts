const LINES_PER_MINUTE = 300;

/** Leaves out lines of the log beyond so many a minute. Each bad frame of a stranger costs one, and would fill the disk. */
export function boundLog(): void {
  const { warn } = console;
  let lineCount = 0;
  for (const level of ['log', 'warn', 'error'] as const) {
    const write = console[level];
    console[level] = (...values) => {
      if (++lineCount <= LINES_PER_MINUTE) write(...values);
    };
  }
  setInterval(() => {
    if (lineCount > LINES_PER_MINUTE) warn(`${lineCount - LINES_PER_MINUTE} lines were left out`);
    lineCount = 0;
  }, 60_000).unref();
}
