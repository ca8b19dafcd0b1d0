/*
 * Fills the Info tab with a package's fields, which are saved in different ways. The update URL
 * goes into the draft that the page's save button writes, the local path into a variable as it is
 * typed, and the follow policy saves by itself. The name, source and description are only shown
 * here. The version line reads its status separately from the row.
 */
import { useState } from 'react';
import type { Package } from '../../../../sdk/data/packages/packages';
import { packageLocalPathVar } from '../../../../sdk/data/packages/preferences';
import type { EditableDoc } from '../../../../sdk/orm/table/editable-doc';
import { packagesRootDir } from '../../../../sdk/system/packages-root';
import { abridged } from '../../../base/abridged';
import { useLiveQuery } from '../../../base/hooks/use-live-query';
import { useObservable } from '../../../base/hooks/use-observable';
import { usePromise } from '../../../base/hooks/use-promise';
import { openInEditorOnHost, openOnHost } from '../../../clients/host-shell';
import { readVersionStatus, watchVersions } from '../../../clients/package-versions';
import { packagesContract } from '../../../clients/packages';
import { QuietBadge } from '../../../components/badge';
import { CopyButton } from '../../../components/copy-button';
import { Input } from '../../../components/input';
import { MarkdownWithMentions } from '../../../mentions/markdown-with-mentions';
import { TONES_BY_LEVEL, VersionLabel } from '../version-badges';
import { FollowPolicy } from './follow-policy';
import { InfoField } from './info-field';
import { PackageNetworkPanel } from './package-network-panel';

const LINK_BUTTON = 'btn btn-link btn-sm p-0 text-decoration-none';

const HELP = {
  localPath:
    "The local path to the directory containing the package.  This will open in VS Code if it's installed otherwise this will open in your native file system",
  source:
    'The remote source of this package.  Often a github repository URL, a link to the Orvel page for the package, or a **orvel://** URL shared through the Git package (clone it with **git clone**).',
  updateUrl:
    'The base URL for remote package updates. Admin devices poll `<updateUrl>/latest-<tag>.json` (for example `latest-stable.json`) on start-up. Signed artifacts must be published to that host separately, for example with the publish-package tool.',
  version: 'The currently active version of this package. Manage versions in the Versions tab.',
  description:
    "This should be edited in the package's README.md.  It will automatically update when you restart Orvel or reload the package.",
};

/** `doc` holds what the user has typed and the header's button saves. */
export function PackageInfo({ pkg, doc }: { pkg: Package; doc: EditableDoc<Package> }) {
  // The disabled name field reads the same draft as the input in the page's header, so it shows
  // the typed name even before it is saved.
  return (
    <>
      <InfoField label="Name:">
        {(id) => (
          <Input
            id={id}
            value={doc.qs.name}
            className="form-control"
            placeholder="Package name"
            title="Package name"
            disabled
          />
        )}
      </InfoField>
      <LocalPath pkg={pkg} />
      {pkg.remoteRepo && <Source url={pkg.remoteRepo} />}
      <InfoField label="Update URL:" help={HELP.updateUrl}>
        {(id) => (
          <Input
            id={id}
            value={doc.qs.updateUrl}
            className="form-control"
            title="Update URL"
            placeholder="https://example.org/packages/my-package"
          />
        )}
      </InfoField>
      <hr />
      <InfoField label="Version:" help={HELP.version}>
        <ActiveVersion pkg={pkg} />
      </InfoField>
      <FollowPolicy pkg={pkg} />
      <hr />
      <InfoField label="Description:" help={HELP.description}>
        <MarkdownWithMentions content={abridged(pkg.description ?? '')} isWrapped />
      </InfoField>
      <PackageNetworkPanel packageId={pkg.packageId} />
    </>
  );
}

function LocalPath({ pkg }: { pkg: Package }) {
  const [stored, store] = useObservable(packageLocalPathVar(pkg.packageId));
  // Undefined until the user types, which is different from an emptied field. It is not tied to
  // packageId, so another package needs a new instance of this component, which the key on
  // PackagePage brings about.
  const [typed, setTyped] = useState<string>();
  // The host also knows a folder by the user's other groups, from which the package was copied.
  const found = usePromise(() => findLocalPath(pkg.packageId), undefined, [pkg.packageId]);
  // Any Writer can choose the name, which must not lead "Open Local" out of the packages folder.
  const guess = `${packagesRootDir}/${pkg.name.replace(/[/\\]/g, '-')}`;
  // The ?? lets an emptied field stay empty: a typed '' gives the path '', not the guess, and the
  // button then opens the packages folder itself. Before any typing, an empty stored path does
  // fall through, first to the folder that the host found and then to the guess.
  const path = typed ?? (stored || found || guess);
  const openButton = (
    <button
      type="button"
      className={LINK_BUTTON}
      onClick={() => void openInEditorOnHost(path || packagesRootDir)}
    >
      Open Local
    </button>
  );
  return (
    <InfoField label="Local Path:" help={HELP.localPath} action={openButton}>
      {(id) => (
        <input
          id={id}
          className="form-control"
          placeholder={`${packagesRootDir}/my-package`}
          value={path}
          onChange={({ target }) => {
            // The local state drives this field from now on, while the variable keeps the path for
            // the next time the tab is drawn. A stored '' then counts as no choice.
            setTyped(target.value);
            store(target.value);
          }}
        />
      )}
    </InfoField>
  );
}

/**
 * Never rejects, so the caller has only a path or undefined to deal with. A failure and a package
 * without a known folder both lead to the guess.
 */
async function findLocalPath(packageId: string): Promise<string | undefined> {
  try {
    return (await packagesContract.tools.getPackage({ packageId })).package.localPath;
  } catch {
    return undefined; // the guess stands
  }
}

function Source({ url }: { url: string }) {
  const action = /^https?:\/\//.test(url) ? (
    <button type="button" className={LINK_BUTTON} onClick={() => void openOnHost(url)}>
      Open Remote
    </button>
  ) : (
    <CopyButton text={url} className={LINK_BUTTON} />
  );
  return (
    <InfoField label="Source URL:" help={HELP.source} action={action}>
      {(id) => <input id={id} className="form-control" value={url} disabled />}
    </InfoField>
  );
}

function ActiveVersion({ pkg }: { pkg: Package }) {
  // The status is wrapped in an object, so a missing value means still reading and a missing
  // status means no active version. The whole row is the dependency, because the status is worked
  // out from its fields, the channel among them, and not from the id alone.
  const { value } = useLiveQuery(
    {
      // A group without a channel follows "stable", as the choice below shows it.
      read: async () => ({
        status: await readVersionStatus({
          ...pkg,
          followVersionTags: pkg.followVersionTags || 'stable',
        }),
      }),
      watch: (_userContext, reload) => watchVersions(pkg.packageId, reload),
    },
    [pkg],
  );
  // The non-breaking space holds the line's height, so the fields below do not jump when the
  // status arrives.
  if (!value) return <div>&nbsp;</div>;
  if (!value.status) return <div className="text-body-secondary">No active version</div>;
  const { activePv, newerLevel } = value.status;
  return (
    <div className="d-flex flex-wrap align-items-center gap-2">
      <VersionLabel pv={activePv} />
      {newerLevel ? (
        <QuietBadge tone={TONES_BY_LEVEL[newerLevel]}>
          Newer {newerLevel} version available
        </QuietBadge>
      ) : (
        <QuietBadge tone="success">Up to date</QuietBadge>
      )}
    </div>
  );
}
