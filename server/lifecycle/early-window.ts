import { errorMessage } from '../../sdk/util/errors';
import { explainMachineFault } from '../base/machine-faults';
import { getDesktop } from '../desktop/current';
import { showFailedStartBy } from './error-logging';
import { isPrimaryInstance } from './single-instance';
import { showOnScreen } from './tell-person';

showFailedStartBy((error) =>
  showOnScreen(explainMachineFault(error) ?? `Orvel could not start: ${errorMessage(error)}`),
);

// A module of its own, so that the browser starts while the rest of the host is still loading.
if (isPrimaryInstance()) getDesktop().windows.prepare();
