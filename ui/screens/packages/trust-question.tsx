import { getDefaultDataContext } from '../../../sdk/context/current';
import { trustInPackage } from '../../../sdk/data/packages/trust';
import { updateVariable } from '../../../sdk/data/settings/update-variable';
import { alertingFailure } from '../../base/alerting-failure';
import { useTool } from '../../base/hooks/use-tool';
import { LoadingIndicator } from '../../components/loading-indicator';
import { useAppDisplay } from '../apps/waiting/use-app-display';

/** Stands in place of a group's app that could do all that its user can, until they have agreed to that. */
export function TrustQuestion({ packageId }: { packageId: string }) {
  const { title } = useAppDisplay(packageId);
  const trusting = useTool(() =>
    alertingFailure(`Could not open ${title}`, async () => {
      const trust = trustInPackage(packageId, await getDefaultDataContext());
      await updateVariable(trust, () => true);
    }),
  );
  if (trusting.pending || trusting.result) return <LoadingIndicator />; // the host starts it now
  return (
    <div className="orvel-waiting">
      <h1 className="h4 text-break">Open {title}?</h1>
      <p>
        It can do all that you can on all your computers, such as changing your files or running
        programs. Go on only if you trust its author.
      </p>
      <button type="button" className="btn btn-primary" onClick={() => void trusting.run()}>
        Open
      </button>
    </div>
  );
}
