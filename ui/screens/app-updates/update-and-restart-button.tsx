/*
 * Renders a button that installs an update and restarts, with the error of a failed attempt below
 * it. The caller passes the status in; nothing here loads or polls it. The label and class helpers
 * both turn on hasAppUpdate, so a caller that uses both gets wording and colour that agree.
 */
import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import { useAction } from '../../base/hooks/use-action';
import { plainFailure } from '../../base/plain-failure';
import {
  APP_UPDATE_ICON_CLASS,
  appUpdatesContract,
  describeAppUpdateStatus,
  hasAppUpdate,
  isAppRestarting,
} from '../../clients/app-updates';
import { Icon } from '../../components/icon';

export function UpdateAndRestartButton({
  status,
  className = 'btn btn-sm btn-warning',
}: {
  status: AppUpdateStatus;
  className?: string;
}) {
  const { error, run } = useAction();
  // While a restart is under way the button stays disabled, whatever canRestart says, and shows
  // the described status in place of its label.
  const isRestarting = isAppRestarting(status);
  return (
    <div>
      <button
        type="button"
        className={className}
        disabled={isRestarting || !status.canRestart}
        onClick={() => run(() => appUpdatesContract.tools.installUpdateAndRestart())}
      >
        <Icon name={APP_UPDATE_ICON_CLASS} className="me-2" />
        {isRestarting ? describeAppUpdateStatus(status) : restartLabel(status)}
      </button>
      <FailureText text={error} />
    </div>
  );
}

export function restartLabel(status: AppUpdateStatus): string {
  return hasAppUpdate(status) ? 'Update & restart' : 'Restart';
}

/** The button's style classes. The warning colour is kept for a restart that brings an update. */
export function restartButtonClassName(status: AppUpdateStatus): string {
  // With an update this equals the button's default className.
  return `btn btn-sm ${hasAppUpdate(status) ? 'btn-warning' : 'orvel-apps-ghost'}`;
}

export function FailureText({ text }: { text: string }) {
  if (!text) return null;
  return (
    <div className="small text-danger text-break mt-1" role="alert">
      {plainFailure(text)}
    </div>
  );
}
