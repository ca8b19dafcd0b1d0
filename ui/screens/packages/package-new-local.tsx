/*
 * Asks for a name, creates a package with it and then opens the new folder in an editor on the
 * host. The form sends only the name; the location it displays is a preview worked out from that
 * name. During creation a waiting view takes the form's place.
 */
import { useState } from 'react';
import { packagesRootDir } from '../../../sdk/system/packages-root';
import { camelCaseToHyphens } from '../../../sdk/util/text';
import { useTool } from '../../base/hooks/use-tool';
import { openInEditorOnHost } from '../../clients/host-shell';
import { packagesContract } from '../../clients/packages';
import { BackLink } from '../../components/back-link';
import { BusyForm } from '../../components/busy-form';
import { TextField } from '../../components/text-field';
import { useTabTitle } from '../../navigation/tabs/use-tab-title';
import { addAndShow } from './add-by-text';
import { AddingView } from './adding-view';

/** Creates a package in a new folder, and opens that in the user's editor. */
export function PackageNewLocal() {
  const [name, setName] = useState('');
  const creation = useTool(create);
  useTabTitle('New Local Package');

  // The name's state outlives this switch, so after a failed creation the form comes back with the
  // text still in it.
  if (creation.pending) return <AddingView />;
  return (
    <div className="container py-2" style={{ maxWidth: '36rem' }}>
      <BackLink route="packages" label="Packages" />
      <h1 className="h4 mb-3">New Local Package</h1>
      <BusyForm isBusy={false} onSubmit={() => void creation.run(name)}>
        <TextField
          label="Name"
          placeholder="Package Name"
          autoFocus
          value={name}
          onText={setName}
        />
        <TextField
          label="Location"
          placeholder={usualFolder(name || 'New Package') ?? `A new folder in ${packagesRootDir}`}
          readOnly
        />
        <button type="submit" className="btn btn-primary" disabled={!name.trim()}>
          Create Package
        </button>
      </BusyForm>
    </div>
  );
}

async function create(name: string): Promise<void> {
  const packageId = await addAndShow({
    call: (tools) => tools.createPackage({ name }),
    failureText: (message) => `Error creating package:\n\n${message}`,
  });
  // No id means that nothing was created, so there is no folder to look up or open.
  if (!packageId) return;
  // The path is read back from the host rather than taken from the preview, because the folder may
  // have got another name.
  const { localPath } = (await packagesContract.tools.getPackage({ packageId })).package;
  if (localPath) await openInEditorOnHost(localPath);
}

/** The folder that the host makes, unless another app has it. It names one itself where no ASCII letter or digit is. */
function usualFolder(name: string): string | undefined {
  // Each run of other characters becomes one space: 'My Cool_App!' gives 'My Cool App', which is
  // then hyphenated. '!!!' leaves an empty string, so the result is undefined and the form shows
  // its general text instead.
  const words = name.replace(/[^a-zA-Z0-9]+/g, ' ').trim();
  return words ? `${packagesRootDir}/${camelCaseToHyphens(words)}` : undefined;
}
