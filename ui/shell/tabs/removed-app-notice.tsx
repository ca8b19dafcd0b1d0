import { useObservable } from '../../base/hooks/use-observable';
import { SCROLLABLE } from '../../components/scrollable';
import { StatusAlert } from '../../components/status-alert';
import { allPackages } from '../../navigation/apps/all-packages';
import { removedApp } from '../../navigation/packages/removed-app';

/** Tells, above the tab on show, that an app was removed, and offers to end what it may still do. */
export function RemovedAppNotice() {
  const [app, setApp] = useObservable(removedApp);
  const [packages] = useObservable(allPackages);
  if (!app) return null;
  const { packageId, name, fieldTexts } = app;
  const hasTexts = fieldTexts.length > 0;
  if (!hasTexts && packages.some((each) => each.packageId === packageId)) return null;
  return (
    <StatusAlert tone="warning" className="m-2" onClose={() => setApp(undefined)}>
      {name} was removed, and its tabs are closed. Some of it may run on until you reload this
      window, so first save what you have typed elsewhere.{' '}
      <button
        type="button"
        className="btn btn-link btn-sm p-0 align-baseline"
        onClick={() => window.location.reload()}
      >
        Reload
      </button>
      {hasTexts && (
        <>
          <div className="mt-2">Copy what you still need of the text in its fields:</div>
          <pre className="orvel-code-block" {...SCROLLABLE}>
            {fieldTexts.join('\n\n')}
          </pre>
        </>
      )}
    </StatusAlert>
  );
}
