/*
 * Shows one package as a page: a live query feeds the row to PackagePage, which keeps the typed
 * fields in a draft and spreads the rest over tabs. The header's name input, the save button and
 * the Info tab share that draft, so one save covers what was typed in either place. Saving runs
 * through changePackage, while reloading, linking and uninstalling are requests to the host's
 * package tools.
 */
import { type Package, Packages } from '../../../../sdk/data/packages/packages';
import { type EditableDoc, initDoc } from '../../../../sdk/orm/table/editable-doc';
import { alertingFailure } from '../../../base/alerting-failure';
import { useDraft } from '../../../base/hooks/use-draft';
import { useLiveQuery } from '../../../base/hooks/use-live-query';
import { ask, tell } from '../../../base/message-boxes';
import { packagesContract } from '../../../clients/packages';
import { BackLink } from '../../../components/back-link';
import { ErrorAlert } from '../../../components/error-alert';
import { Icon } from '../../../components/icon';
import { Input } from '../../../components/input';
import { LoadingIndicator } from '../../../components/loading-indicator';
import { PackageRuntimeStatus } from '../../../components/package-runtime-status';
import { SaveButton } from '../../../components/save-button';
import { Tabs } from '../../../components/tabs';
import { useTabTitle } from '../../../navigation/tabs/use-tab-title';
import { LocalFolderGrantsPanel } from '../local-folder-grants-panel';
import { changePackage } from './change-package';
import { PackageInfo } from './package-info';
import { PackageVersionsList } from './package-versions-list';

/** One package of the active store: its record, its state on this device and its versions. */
export function PackageDetails({ packageId }: { packageId: string }) {
  const { value, error } = useLiveQuery(
    {
      // The row is wrapped in an object to keep two states apart: no value means that the read has
      // not finished, and a value without pkg means that no such package was found.
      read: async () => ({ pkg: await Packages().get(packageId) }),
      watch: (_userContext, reload) => [
        Packages().dataChanged.subscribe(({ dataObject }) => {
          // The table reports changes to other packages too; only those to this one call for a new
          // read.
          if (dataObject.packageId === packageId) reload();
        }),
      ],
    },
    [packageId],
  );
  // The key gives each package its own PackagePage instance, so what was typed for one does not
  // carry over to another id.
  return (
    <div className="container-lg py-2">
      <BackLink route="packages" label="Packages" />
      <ErrorAlert text={error?.message ?? ''} />
      {!value && !error && (
        <div>
          <LoadingIndicator />
        </div>
      )}
      {value && !value.pkg && <p>Package not found</p>}
      {value?.pkg && <PackagePage key={value.pkg.packageId} pkg={value.pkg} />}
    </div>
  );
}

function PackagePage({ pkg }: { pkg: Package }) {
  const { packageId } = pkg;
  const doc = useDraft(pkg, draftOf);
  // The title follows the row's name, not the typed one, and an empty name gives 'Package'.
  useTabTitle(pkg.name || 'Package');

  return (
    <>
      <div className="d-flex align-items-center gap-2 mb-2">
        <Icon name="bi-box-fill" className="fs-4 text-body-secondary" />
        <Input
          value={doc.qs.name}
          className="form-control border-0 bg-transparent fs-4 px-2 py-0"
          aria-label="Name"
        />
        <SaveButton
          doc={doc}
          addActions={[
            { label: 'Reload Package', onClick: () => reloadPackage(packageId) },
            ...(pkg.remoteRepo ? [] : [{ label: 'Make Remote ', onClick: () => makeRemote(pkg) }]),
          ]}
          deleteLabel="Uninstall"
          onDelete={() => packagesContract.tools.uninstallPackage({ packageId })}
        />
      </div>
      <PackageRuntimeStatus packageId={packageId} />
      <div className="orvel-package-tabs mt-3">
        <Tabs
          contentClassName="mt-3"
          tabs={[
            { name: 'Info', content: <PackageInfo pkg={pkg} doc={doc} /> },
            { name: 'Versions', content: <PackageVersionsList pkg={pkg} />, lazy: true },
            { name: 'Components', content: notListed('Components') },
            { name: 'Dependencies', content: notListed('Dependencies') },
            {
              name: 'Folders',
              content: <LocalFolderGrantsPanel packageId={packageId} />,
              lazy: true,
            },
          ]}
        />
      </div>
    </>
  );
}

function draftOf(row: Package): EditableDoc<Package> {
  // The shallow copy keeps edits of the draft's fields off the row that the query delivered. On
  // saving, the full row is ignored and the edits alone are handed on, so fields that changed
  // elsewhere in the meantime are kept.
  return initDoc({ ...row }, Packages(), (_row, edits) => changePackage(row.packageId, edits));
}

function notListed(things: string) {
  return <p className="text-body-secondary">{things} are not listed here.</p>;
}

/** Has the host read the package again, and then loads the page anew, so that nothing of the old bundles is left. */
function reloadPackage(packageId: string): Promise<boolean> {
  return alertingFailure('Reload failed', async () => {
    const { warning } = await packagesContract.tools.reloadPackage({ packageId });
    // The user has to see the warning before the next step, as loading the page anew would take
    // the message away.
    if (warning) await tell(warning);
    window.location.reload();
  });
}

async function makeRemote({ packageId, name }: Package): Promise<void> {
  if (!(await ask(`Create a remote repository from this local one: ${name}`))) return;
  const isLinked = await alertingFailure('Error linking remote repo', () =>
    packagesContract.tools.linkRemoteRepo({ packageId }),
  );
  // The failure has already been alerted by now, and without a link there is nothing new for the
  // host to read.
  if (!isLinked) return;
  // Reported apart from the linking, because the repository is linked by now even if this step
  // fails. Unlike reloadPackage above, it does not load the page anew.
  await alertingFailure('Linked the remote repo, but reloading failed', () =>
    packagesContract.tools.reloadPackage({ packageId }),
  );
}
