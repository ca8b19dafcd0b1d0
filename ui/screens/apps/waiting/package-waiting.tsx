// What stands in place of a package's views while a contract that it requires has no provider.
import {
  type MissingContract,
  missingContractsLabel,
} from '../../../../sdk/package-loading/requirements';
import { useHostQuery } from '../../../base/hooks/use-live-query';
import { usePromise } from '../../../base/hooks/use-promise';
import { isGroupAdmin } from '../../../clients/package-versions';
import { packagesContract } from '../../../clients/packages';
import { ErrorAlert } from '../../../components/error-alert';
import { Icon } from '../../../components/icon';
import { LoadingIndicator } from '../../../components/loading-indicator';
import { goToTabPath } from '../../../navigation/navigate';
import { AppIcon } from '../app-icon';
import { useCurrentGroupName } from '../use-current-group-name';
import { NeedSections } from './need-section';
import { useAppDisplay } from './use-app-display';

/**
 * Both views below take these props. The list in `missing` comes from the caller, so there is
 * something to name before any query has answered.
 */
export interface PackageWaitingProps {
  packageId: string;
  missing: MissingContract[];
}

/**
 * The heading and the lead sentence are drawn at once from the props. Only the sections that help
 * to meet the needs wait for the query, and an error takes their place together with that of the
 * loading indicator.
 */
export function PackageWaitingScreen({ packageId, missing }: PackageWaitingProps) {
  const display = useAppDisplay(packageId);
  // `||` rather than `??`, so that an empty name falls back too. The words must fit in the middle
  // of a sentence, as in "no package in this group provides it yet".
  const groupLabel = useCurrentGroupName() || 'this group';
  // Compared with `true` and `false` strictly further down: as long as the answer is neither, the
  // hint for non-admins stays hidden and adding stays disabled.
  const isAdmin = usePromise(isGroupAdmin);
  const { tools, observables } = packagesContract;
  // Reads again whenever the runtime states report a change, so the needs follow packages that
  // start or stop. The same `reload` goes to the sections as `onAttempt`, for a fresh read after
  // an attempt to add something.
  const { value, error, reload } = useHostQuery(
    {
      read: () => tools.getPackageRequirements({ packageId }),
      watch: (_context, reload) => [observables.runtimeStates.subscribe(reload)],
    },
    [packageId],
  );
  // Undefined means that no answer has come yet and shows the loading indicator. An empty list is
  // truthy, so it counts as an answer and ends the loading.
  const needs = value?.requirements.missing;
  // An empty answer falls back to the prop as well: with `needs` as `[]` the length is 0, and the
  // sentence names what is in `missing` instead of having a gap.
  const names = missingContractsLabel(needs?.length ? needs : missing);
  const pronoun = missing.length > 1 ? 'them' : 'it';

  return (
    <div className="orvel-waiting">
      <div className="orvel-waiting-head">
        <AppIcon look={display} />
        <span className="orvel-waiting-badge">
          <Icon name="bi-hourglass-split" />
        </span>
        <div className="text-break">
          <h1 className="h4 mb-1">{display.title} is waiting to start</h1>
          <p className="orvel-waiting-lead">
            It needs {names}, and no package in {groupLabel} provides {pronoun} yet.
          </p>
        </div>
      </div>
      <p className="orvel-waiting-explain">
        {display.title} is installed, and its data keeps syncing. It starts by itself as soon as a
        package that provides {pronoun} is running here.
      </p>
      {isAdmin === false && (
        <p className="orvel-waiting-explain">
          Only an admin of {groupLabel} can add packages here.
        </p>
      )}
      <ErrorAlert text={error?.message ?? ''} />
      {!error && !needs && <LoadingIndicator />}
      {!error && needs && (
        <NeedSections
          needs={needs}
          appName={display.title}
          groupLabel={groupLabel}
          canAdd={isAdmin === true}
          onAttempt={reload}
        />
      )}
      <div className="orvel-waiting-foot">
        <button
          type="button"
          className="btn btn-link btn-sm p-0"
          onClick={() => goToTabPath(`packages/${packageId}`)}
        >
          Details and versions
        </button>
      </div>
    </div>
  );
}

/** Says in one line what an app waits for, in a view that is only a part of a screen. */
export function PackageWaitingNotice({ packageId, missing }: PackageWaitingProps) {
  // `path` is undefined for a package that is not in the list or has no app. The button then leads
  // to the package's own page under `packages/`.
  const { title, path } = useAppDisplay(packageId);
  return (
    <div className="orvel-waiting-notice" role="status">
      <Icon name="bi-hourglass-split" className="me-2" />
      {title} is waiting for {missingContractsLabel(missing)}.{' '}
      <button
        type="button"
        className="btn btn-link p-0 align-baseline"
        onClick={() => goToTabPath(path ?? `packages/${packageId}`)}
      >
        See why
      </button>
    </div>
  );
}
