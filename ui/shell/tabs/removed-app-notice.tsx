import { useObservable } from '../../base/hooks/use-observable';
import { StatusAlert } from '../../components/status-alert';
import { allPackages } from '../../navigation/apps/all-packages';
import { removedApp } from '../../navigation/packages/removed-app';

/** Tells, above the tab on show, that an app was removed, and offers to end what it may still do. */
export function RemovedAppNotice() {
  const [app, setApp] = useObservable(removedApp);
  const [packages] = useObservable(allPackages);
  if (!app || packages.some(({ packageId }) => packageId === app.packageId)) return null;
  return (
    <StatusAlert tone="warning" className="m-2" onClose={() => setApp(undefined)}>
      {app.name} was removed, and its tabs are closed. Some of it may run on until you reload this
      window, so first save what you have typed elsewhere.{' '}
      <button
        type="button"
        className="btn btn-link btn-sm p-0 align-baseline"
        onClick={() => window.location.reload()}
      >
        Reload
      </button>
    </StatusAlert>
  );
}
