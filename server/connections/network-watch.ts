import { unrefTimer } from '../../sdk/util/timers';
import { getLanIPv4Addresses } from './local-addresses';

const LOOK_EVERY_MS = 5000;
/** The looks without a network that count as an absence: half a minute. Each change of networks takes less. */
const LOOKS_OF_AN_ABSENCE = 6;

/** Tells whenever this machine is on a network again, after having been without one. Answers how to stop. */
export function watchNetwork(
  tell: () => void,
  isOnNetwork = () => getLanIPv4Addresses().length > 0,
): () => void {
  let looksInVain = 0;
  const look = () => {
    if (!isOnNetwork()) looksInVain++;
    else {
      if (looksInVain >= LOOKS_OF_AN_ABSENCE) tell();
      looksInVain = 0;
    }
  };
  const timer = unrefTimer(setInterval(look, LOOK_EVERY_MS));
  return () => clearInterval(timer);
}
