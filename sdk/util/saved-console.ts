/**
 * The console's methods as they were before logging took them over. What is written here becomes
 * no log row, so this is where failures of logging itself go: they would otherwise feed themselves.
 */
export const savedConsole: Pick<Console, 'debug' | 'info' | 'log' | 'warn' | 'error'> = {
  debug: console.debug,
  info: console.info,
  log: console.log,
  warn: console.warn,
  error: console.error,
};
