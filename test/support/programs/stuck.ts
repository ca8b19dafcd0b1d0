/*
 * Arms `endWhenStuck`, then blocks this thread in an endless wait.
 */
import { endWhenStuck } from '../../../orvel-webrtc/end-when-stuck';

endWhenStuck(1000);
Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
