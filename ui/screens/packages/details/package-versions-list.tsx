/*
 * Lists a package's versions with the newest first and tells each row what holds on this device.
 * The versions and their creators' names come from a live query; the active version and the pin
 * come from the package row combined with this device's preferences. The rows share one note above
 * the list, which their actions set through onNote.
 */
import { useState } from 'react';
import { packageGroupVersionWarning } from '../../../../sdk/contracts/system/package-rules';
import type { Package } from '../../../../sdk/data/packages/packages';
import {
  getEffectivePackagePrefs,
  packagePrefsVar,
} from '../../../../sdk/data/packages/preferences';
import { isNewerVersion } from '../../../../sdk/data/packages/version-rules';
import { type PackageVersion, PackageVersions } from '../../../../sdk/data/packages/versions';
import { Users } from '../../../../sdk/data/users/users';
import { countOf } from '../../../../sdk/util/text';
import { useLiveQuery } from '../../../base/hooks/use-live-query';
import { useObservable } from '../../../base/hooks/use-observable';
import { usePromise } from '../../../base/hooks/use-promise';
import { usePackageScreenGate } from '../../../clients/package-states';
import { isGroupAdmin, watchVersions } from '../../../clients/package-versions';
import { ErrorAlert } from '../../../components/error-alert';
import { useGrowingItems } from '../../../components/lists/growing-list';
import { LoadingIndicator } from '../../../components/loading-indicator';
import { StatusAlert } from '../../../components/status-alert';
import { VersionRow } from './version-row';

/** A package's versions, drawn while the user scrolls: thousands of rows at once would freeze the window. */
export function PackageVersionsList({ pkg }: { pkg: Package }) {
  const { packageId, activePackageVersionId: groupsChoice } = pkg;
  const [prefs] = useObservable(packagePrefsVar(packageId));
  // False until the role is known, so the entries for admins appear late rather than too early.
  const isAdmin = usePromise(isGroupAdmin, false, [packageId]);
  const { needsTrust } = usePackageScreenGate(packageId);
  const [note, setNote] = useState('');
  const { value, error } = useLiveQuery(
    {
      read: () => readVersions(packageId),
      watch: (_userContext, reload) => watchVersions(packageId, reload),
    },
    [packageId],
  );
  // This hook has to run before the early return below, since React needs the same hooks on each
  // render. Until the versions are read it gets an empty list.
  const { shown, end } = useGrowingItems(value?.versions ?? []);
  if (!value) return error ? <ErrorAlert text={error.message} /> : <LoadingIndicator />;

  const { versions, namesByUserId } = value;
  const { activePackageVersionId, isPinned } = getEffectivePackagePrefs(pkg, prefs);
  // A dev version runs only on the devices that chose it themselves, whatever the group has. One that waits for the
  // user's trust gets it by "Activate": without a screen, it cannot be opened.
  const runsHere = (pv: PackageVersion) =>
    !needsTrust &&
    pv.packageVersionId === activePackageVersionId &&
    (pv.versionTag !== 'dev' || !!prefs?.activePackageVersionId);
  // groupVersionMissing is also true when the group has chosen nothing, so the choice itself is
  // passed along to tell the two cases apart.
  const warning = packageGroupVersionWarning(packageId, {
    groupActivePackageVersionId: groupsChoice,
    groupVersionMissing: !versions.some((pv) => pv.packageVersionId === groupsChoice),
  });

  return (
    <>
      <StatusAlert tone="warning">{warning}</StatusAlert>
      <StatusAlert tone="info">{note}</StatusAlert>
      {versions.length === 0 && <p>No versions found for this package.</p>}
      <p className="small text-body-secondary mb-2">{countOf(versions.length, 'version')}</p>
      <ul className="list-group" aria-label="Versions">
        {shown.map((pv) => (
          <VersionRow
            key={pv.packageVersionId}
            pv={pv}
            creatorName={namesByUserId.get(pv.createdBy)}
            isActive={runsHere(pv)}
            isPinned={isPinned}
            isAdmin={isAdmin}
            onNote={setNote}
          />
        ))}
      </ul>
      {end}
    </>
  );
}

async function readVersions(packageId: string) {
  const versions = (await PackageVersions().list({ packageId })).sort(newestFirst);
  // The set has each creator read once, however many versions are theirs: 200 versions by 3 people
  // need 3 reads. A user who cannot be read becomes undefined, and the row then leaves the name
  // out, instead of the whole list failing.
  const creatorIds = new Set(versions.map(({ createdBy }) => createdBy));
  const creators = await Promise.all(
    [...creatorIds].map((id) =>
      Users()
        .get(id, { useCache: true })
        .catch(() => undefined),
    ),
  );
  return { versions, namesByUserId: new Map(creators.map((user) => [user?.userId, user?.name])) };
}

function newestFirst(a: PackageVersion, b: PackageVersion): number {
  // isNewerVersion answers whether its second argument is the newer one, so for 1.2.0 and 1.3.0
  // the result is 1 and 1.3.0 comes first. Equal versions fall back to the creation time, compared
  // as text with the later first.
  if (isNewerVersion(a.version, b.version)) return 1;
  return isNewerVersion(b.version, a.version) ? -1 : b.createdAt.localeCompare(a.createdAt);
}
