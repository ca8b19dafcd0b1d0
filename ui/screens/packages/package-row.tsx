/*
 * Draws one package of the list with its version state and the buttons that move it to another
 * version. Two sources feed it: the package record with the group's choice, and a live status read
 * from the package's versions, which decides the badges and which buttons appear. The buttons
 * share one busy state, and after a successful switch they call back to the list, which then
 * reloads.
 */
import type { Package } from '../../../sdk/data/packages/packages';
import { packagePrefsVar } from '../../../sdk/data/packages/preferences';
import { abridged, SUMMARY_MAX_LENGTH } from '../../base/abridged';
import { alertingFailure } from '../../base/alerting-failure';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { useObservable } from '../../base/hooks/use-observable';
import { useTool } from '../../base/hooks/use-tool';
import { activatePackageVersion, watchVersions } from '../../clients/package-versions';
import { packagesContract } from '../../clients/packages';
import { ActionButton } from '../../components/action-button';
import { QuietBadge } from '../../components/badge';
import { Icon } from '../../components/icon';
import { PackageRuntimeBadge } from '../../components/package-runtime-status';
import { Tooltip } from '../../mentions/tooltip';
import { isDevVersion, type RowStatus, readRowStatus } from './row-status';
import { TagBadge, TONES_BY_LEVEL } from './version-badges';

const OWN_VERSION_TEXT = 'This device is using a different version than the group';

/** `onSwitched` is called once a button has put the package on another version. */
export function PackageRow({ pkg, onSwitched }: { pkg: Package; onSwitched(): void }) {
  const { packageId, activePackageVersionId: groupsChoice } = pkg;
  // This device's own choice, kept apart from the group's. The icon for a differing version needs
  // both to be set and unequal, so a device that merely follows the group shows none.
  const ownChoice = useObservable(packagePrefsVar(packageId))[0]?.activePackageVersionId;
  // Read again when watchVersions reports a change and when the list hands down another package
  // object.
  const { value: status } = useLiveQuery(
    {
      read: () => readRowStatus(pkg),
      watch: (_context, reload) => watchVersions(packageId, reload),
    },
    [pkg],
  );
  // Shared by all the buttons of the row, so that each shows as busy while one switch is under
  // way.
  const switching = useTool(alertingFailure);
  const isBusy = switching.pending;
  // Until the status has been read, all of these are undefined and the row has no version text or
  // buttons. Afterwards at most one of the two is set: groupReleasePv when a development build is
  // active, latestDevPv when a release is. Use Release and Use Dev therefore never appear
  // together.
  const { groupReleasePv, latestDevPv } = status ?? {};
  // A device on a development build gets no Update button, even if a newer version exists; its way
  // back is Use Release.
  const updatePv = status && !isDevVersion(status.activePv) ? status.newestPv : undefined;

  /** Runs this version here. If none is given, this device follows the group again. */
  function switchDevice(packageVersionId?: string): void {
    void switching.run('Failed to switch', async () => {
      const scope = 'device';
      // The scope limits the switch to this device. Use Release passes no version id, which clears
      // the device's own choice, while Use Dev passes the id of the newest development build.
      await packagesContract.tools.activatePackageVersion({ packageId, packageVersionId, scope });
      // Reached only if the activation did not throw, so a failure leaves the list as it was.
      onSwitched();
    });
  }

  return (
    <li className="list-group-item d-flex flex-wrap align-items-center gap-2 py-2">
      <Icon name="bi-box-fill" className="text-body-secondary" />
      <a
        href={`#packages/${packageId}`}
        className="py-1 fw-semibold text-decoration-none text-break"
      >
        {abridged(pkg.name, SUMMARY_MAX_LENGTH)}
      </a>
      {pkg.description && (
        <Tooltip
          markdownContent={abridged(pkg.description, SUMMARY_MAX_LENGTH)}
          positions={['bottom', 'top', 'right', 'left']}
          handleClassName=""
        />
      )}
      <PackageRuntimeBadge packageId={packageId} />
      {ownChoice && groupsChoice && ownChoice !== groupsChoice && (
        <span
          className="text-warning-emphasis"
          role="img"
          title={OWN_VERSION_TEXT}
          aria-label={OWN_VERSION_TEXT}
        >
          <Icon name="bi-pc-display" />
        </span>
      )}
      <span className="d-flex flex-wrap align-items-center gap-2 ms-sm-auto">
        {status && <VersionPosition {...status} />}
        {updatePv && (
          <ActionButton
            label="Update"
            icon="bi-arrow-up-circle"
            isBusy={isBusy}
            onClick={() =>
              void switching.run('Failed to update', async () => {
                // The list reloads only on a truthy answer; otherwise the row stays as it is.
                if (await activatePackageVersion(packageId, updatePv)) onSwitched();
              })
            }
          />
        )}
        {groupReleasePv && (
          <ActionButton
            label="Use Release"
            icon="bi-box-seam"
            isBusy={isBusy}
            onClick={() => switchDevice()}
          />
        )}
        {latestDevPv && (
          <ActionButton
            label="Use Dev"
            icon="bi-code-slash"
            isBusy={isBusy}
            onClick={() => switchDevice(latestDevPv.packageVersionId)}
          />
        )}
      </span>
    </li>
  );
}

/**
 * The order of the cases matters. An available update is shown first, but only for a release:
 * version 1.2.0 with a newest version of 1.3.0 and level 'minor' reads 'v1.3.0 available' in the
 * warning tone. On a development build the group's release is named instead, if there is one.
 */
function VersionPosition({ activePv, newerLevel, newestPv, groupReleasePv }: RowStatus) {
  return (
    <>
      <span className="small text-body-secondary">v{activePv.version}</span>
      <TagBadge tag={activePv.versionTag} />
      {newerLevel && !isDevVersion(activePv) ? (
        <QuietBadge tone={TONES_BY_LEVEL[newerLevel]}>v{newestPv?.version} available</QuietBadge>
      ) : groupReleasePv ? (
        <QuietBadge>release: v{groupReleasePv.version}</QuietBadge>
      ) : (
        <QuietBadge tone="success">up to date</QuietBadge>
      )}
    </>
  );
}
