/**
 * The console's methods as they were before logging took them over. Failures of logging itself are written here: they
 * would otherwise feed themselves.
 */
export const savedConsole: Pick<Console, 'debug' | 'info' | 'log' | 'warn' | 'error'> = {
  debug: console.debug,
  info: console.info,
  log: console.log,
  warn: console.warn,
  error: console.error,
};
