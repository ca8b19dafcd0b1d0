/** The environment of a host whose window needs no display, and can reach nothing but loopback. */
export const HEADLESS = {
  ORVEL_HEADLESS: 'true',
  ORVEL_BROWSER_FLAGS: '--no-proxy-server --host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1',
};
