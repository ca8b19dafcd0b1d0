// The device runtime without a window. `startPeer` of `peers.ts` runs it.
import { serveCommands } from '../commands';
import { peerCommands } from '../peer-commands';

serveCommands(peerCommands);
