import type { AppUpdateStatus } from '../../../sdk/contracts/system/app-updates';
import { useAction } from '../../base/hooks/use-action';
import { ask } from '../../base/message-boxes';
import {
  APP_UPDATE_ICON_CLASS,
  appUpdatesContract,
  describeAppUpdateStatus,
  getAppUpdateVersion,
  hasAppUpdate,
  isAppRestarting,
} from '../../clients/app-updates';
import { ActionButton } from '../../components/action-button';
import { Icon } from '../../components/icon';
import { FailureText, restartButtonClassName, restartLabel } from './update-and-restart-button';
import { useRemoteUpdateStatus } from './use-remote-update-status';

export interface RemoteAppUpdatePanelProps {
  deviceId: string;
  deviceName?: string;
}

/** Another device's version, with a button that restarts it. Nothing for who may not do that. */
export function RemoteAppUpdatePanel(props: RemoteAppUpdatePanelProps) {
  return <DevicePanel key={props.deviceId} {...props} />;
}

function DevicePanel({ deviceId, deviceName }: RemoteAppUpdatePanelProps) {
  const { view, isRequestPending, followRequest, retry } = useRemoteUpdateStatus(deviceId);
  const sending = useAction();
  if (view.state === 'hidden') return null;

  async function request(status: AppUpdateStatus): Promise<void> {
    if (!(await ask(restartQuestion(status, deviceName || deviceId)))) return;
    sending.run(async () => {
      await appUpdatesContract.tools.installUpdateAndRestartOnDevice({ deviceId });
      followRequest();
    });
  }

  return (
    <section className="card card-body my-3" aria-label="App version">
      <h3 className="h6">App version</h3>
      {view.state === 'loading' && <div className="text-body-secondary">Checking this device…</div>}
      {view.state === 'unreachable' && (
        <div className="text-body-secondary text-break">
          {isRequestPending ? 'Restarting…' : `Not reachable: ${view.message}`}
        </div>
      )}
      {view.state === 'error' && <div className="text-danger text-break">{view.message}</div>}
      {'message' in view && (
        <ActionButton label="Retry" look="orvel-apps-ghost align-self-start mt-2" onClick={retry} />
      )}
      {view.state === 'ready' && (
        <DeviceStatus
          status={view.status}
          isSending={sending.isBusy}
          isRequestPending={isRequestPending}
          onRequest={request}
        />
      )}
      <FailureText text={sending.error} />
    </section>
  );
}

interface DeviceStatusProps {
  status: AppUpdateStatus;
  isSending: boolean;
  isRequestPending: boolean;
  onRequest(status: AppUpdateStatus): void;
}

function DeviceStatus({ status, isSending, isRequestPending, onRequest }: DeviceStatusProps) {
  const blockReason = blockReasonOf(status);
  const isRestarting = isAppRestarting(status);
  return (
    <>
      <div className="text-break">
        {status.currentVersion && `Version ${status.currentVersion} · `}
        {describeAppUpdateStatus(status)}
      </div>
      <div className="d-flex align-items-center gap-2 mt-2">
        <button
          type="button"
          className={restartButtonClassName(status)}
          disabled={Boolean(blockReason) || isSending || isRestarting}
          onClick={() => onRequest(status)}
        >
          <Icon name={APP_UPDATE_ICON_CLASS} className="me-2" />
          {restartLabel(status)}
        </button>
        {isRequestPending && !isRestarting && (
          <span className="small text-body-secondary">Request sent</span>
        )}
      </div>
      {blockReason && <div className="small text-body-secondary mt-2">{blockReason}</div>}
    </>
  );
}

function blockReasonOf(status: AppUpdateStatus): string | undefined {
  if (!status.remoteRestartAllowed) {
    return 'This device does not allow remote restarts. Turn on “Allow my other devices to update and restart this device” in its Settings → Updates.';
  }
  return status.installNeedsElevation
    ? 'Installing updates on this device needs an administrator password, so update it at the device.'
    : undefined;
}

function restartQuestion(status: AppUpdateStatus, name: string): string {
  return hasAppUpdate(status)
    ? `Update ${name} to ${getAppUpdateVersion(status)} and restart it?`
    : `Restart ${name}? It will check for an update first.`;
}
