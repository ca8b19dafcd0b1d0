/** The console before logging took it over. Failures of logging itself are written here. */
export const savedConsole: Pick<Console, 'debug' | 'info' | 'log' | 'warn' | 'error'> = {
  debug: console.debug,
  info: console.info,
  log: console.log,
  warn: console.warn,
  error: console.error,
};
