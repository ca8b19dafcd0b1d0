import { getDesktop } from '../desktop/current';
import { isPrimaryInstance } from './single-instance';

// A module of its own, so that the browser starts while the rest of the host is still loading.
if (isPrimaryInstance()) getDesktop().windows.prepare();
