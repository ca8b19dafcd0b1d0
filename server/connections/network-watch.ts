import { unrefTimer } from '../../sdk/util/timers';
import { getLanIPv4Addresses } from './local-addresses';

const LOOK_EVERY_MS = 5000;

/** Tells whenever this machine leaves a network or joins one again. Answers how to stop. */
export function watchNetwork(
  tell: () => void,
  isOnNetwork = () => getLanIPv4Addresses().length > 0,
): () => void {
  let wasOnNetwork = isOnNetwork();
  const look = () => {
    const isNow = isOnNetwork();
    if (isNow === wasOnNetwork) return;
    wasOnNetwork = isNow;
    tell();
  };
  const timer = unrefTimer(setInterval(look, LOOK_EVERY_MS));
  return () => clearInterval(timer);
}
