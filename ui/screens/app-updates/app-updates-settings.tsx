import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import {
  allowRemoteAppUpdateRestart,
  installAppUpdatesOnRestart,
} from '../../../sdk/data/settings/app-settings';
import { useAction } from '../../base/hooks/use-action';
import {
  appUpdatesContract,
  describeAppUpdateStatus,
  isAppRestarting,
  useAppUpdateStatus,
} from '../../clients/app-updates';
import { TermList } from '../../components/term-list';
import { SettingCheckbox } from '../settings/setting-checkbox';
import {
  FailureText,
  restartButtonClassName,
  UpdateAndRestartButton,
} from './update-and-restart-button';

export function AppUpdatesSettings() {
  const status = useAppUpdateStatus();
  if (!status) return <p className="text-body-secondary">Loading update status…</p>;
  if (!status.canRestart) {
    return (
      <p className="text-body-secondary">
        This device does not update itself. Browser installs update when the page reloads.
      </p>
    );
  }

  const { lastCheckedAt } = status;
  const isStagedForGood =
    status.platform === 'darwin' && !status.installOnRestart && status.installOnQuitArmed;
  return (
    <section>
      <h2 className="h5 mb-3">Updates</h2>
      <TermList
        valuesByTerm={{
          'Installed version': status.currentVersion,
          'Latest version': status.latestVersion,
          Status: describeAppUpdateStatus(status),
          'Last checked': lastCheckedAt ? new Date(lastCheckedAt).toLocaleString() : undefined,
        }}
      />
      <UpdateActions status={status} />
      <div className="d-grid gap-2 mt-4">
        <SettingCheckbox
          label="Install updates automatically when Orvel restarts"
          explanation="Updates always download in the background. When this is off, they install only when you choose **Update & restart** here or in the network status menu."
          variable={installAppUpdatesOnRestart}
        />
        {isStagedForGood && (
          <p className="small text-body-secondary ms-4 mb-0">
            macOS prepared version {status.downloadedVersion} for an earlier Update & restart, so it
            will still install when Orvel quits. Later updates will wait for you.
          </p>
        )}
        <SettingCheckbox
          label="Allow my other devices to update and restart this device"
          explanation="Lets your other devices, and people you trust as yourself, run **Update & restart** on this device from Identity → Devices or the Network Viewer."
          variable={allowRemoteAppUpdateRestart}
        />
      </div>
    </section>
  );
}

function UpdateActions({ status }: { status: AppUpdateStatus }) {
  const check = useAction();
  return (
    <>
      <div className="d-flex align-items-start gap-2">
        <button
          type="button"
          className="btn btn-sm orvel-apps-ghost text-nowrap"
          disabled={!status.supported || check.isBusy || isAppRestarting(status)}
          onClick={() => check.run(() => appUpdatesContract.tools.checkForUpdates())}
        >
          Check now
        </button>
        <UpdateAndRestartButton status={status} className={restartButtonClassName(status)} />
      </div>
      <FailureText text={check.error} />
    </>
  );
}
