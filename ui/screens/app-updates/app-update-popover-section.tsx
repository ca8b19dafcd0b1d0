import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import {
  APP_UPDATE_ICON_CLASS,
  describeAppUpdateStatus,
  hasAppUpdate,
  isAppRestarting,
} from '../../clients/app-updates';
import { Icon } from '../../components/icon';
import { UpdateAndRestartButton } from './update-and-restart-button';

/** Tells of an update in the network popover. Without one it shows nothing. */
export function AppUpdatePopoverSection({ status }: { status?: AppUpdateStatus }) {
  if (!status?.supported || !(hasAppUpdate(status) || isAppRestarting(status))) return null;
  return (
    <div className="alert alert-warning d-grid gap-2 p-2 mt-3 mb-0 small">
      <div className="d-flex gap-2 text-break">
        <Icon name={APP_UPDATE_ICON_CLASS} />
        {describeAppUpdateStatus(status)}
      </div>
      {status.installOnQuitArmed && (
        <div className="text-body-secondary">
          Installs automatically the next time Orvel restarts.
        </div>
      )}
      <UpdateAndRestartButton status={status} className="btn btn-sm btn-warning w-100" />
    </div>
  );
}
