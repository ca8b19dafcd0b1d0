import { newid } from '../util/ids';

/** How this process signs its log rows, and so tells them from the others'. */
export const loggingProcess = { name: 'unknown', instanceId: newid() };
