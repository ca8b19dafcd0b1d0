/*
 * Keeps a cached list of http and https URLs for this device, built from localhost, its first
 * external IPv4 address and its public address, and rebuilt on a timer as long as the public
 * address's cache lifetime.
 */
import { memoizePromise } from '../../sdk/util/memoize-promise';
import { withTimeout } from '../../sdk/util/timers';
import { getLocalIPAddress, getServerPort } from './local-addresses';
import { ADDRESS_LIFETIME_MS, getPublicIPAddress } from './public-address';

const PUBLIC_ADDRESS_WAIT_MS = 1000;

let lastList: string[] | undefined;
const buildShared = memoizePromise(build);
setInterval(() => void getLocalDeviceServerAddresses(true), ADDRESS_LIFETIME_MS).unref();

/** Every address under which this device's listener might be called. */
export async function getLocalDeviceServerAddresses(force = false): Promise<string[]> {
  if (force || !lastList) lastList = await buildShared();
  return lastList;
}

async function build(): Promise<string[]> {
  const port = getServerPort();
  const localAddress = getLocalIPAddress();
  // A late or failed lookup only drops this entry. With no local address either, port 3333 yields
  // just the two localhost URLs.
  const publicAddress = await withTimeout(
    getPublicIPAddress(),
    PUBLIC_ADDRESS_WAIT_MS,
    'Too slow',
  ).catch(() => undefined);
  const hosts = [`localhost:${port}`, localAddress && `${localAddress}:${port}`, publicAddress];
  return hosts.flatMap((host) => (host ? [`http://${host}`, `https://${host}`] : []));
}
