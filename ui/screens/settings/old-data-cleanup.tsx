/*
 * Shows the section only while there is old data to delete, and deletes it after a question that
 * names the path and the size. The folder's details are loaded once for display, `useAction` tells
 * whether a deletion is running, and `isDeleted` hides the section after a success.
 */
import { useState } from 'react';
import { rpcServerCalls } from '../../../sdk/events/rpc';
import { alertingFailure } from '../../base/alerting-failure';
import { useAction } from '../../base/hooks/use-action';
import { usePromise } from '../../base/hooks/use-promise';
import { ask, tell } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { SettingsSection } from './settings-section';

/** Offers to delete the data folder of an earlier version, if there is one. */
export function OldDataCleanup() {
  // A failed lookup counts as no folder, so the section stays hidden instead of showing an error.
  const folder = usePromise(() => rpcServerCalls.getOldDataDirInfo().catch(() => null));
  const [isDeleted, setIsDeleted] = useState(false);
  const { isBusy, run } = useAction();
  // Stays below the hooks, because React needs the same hooks to be called on every render.
  if (!folder || isDeleted) return null;
  const { path, sizeMB } = folder;

  async function askAndDelete(): Promise<void> {
    const question = `Delete the old data directory? This will free ~${sizeMB} MB.\n\n${path}\n\nThis cannot be undone.`;
    if (!(await ask(question))) return;
    run(() =>
      alertingFailure('Failed to delete', async () => {
        await rpcServerCalls.cleanupOldDataDir();
        // Reached only if the cleanup did not throw, so after a failure the section remains for
        // another try. It comes before the alert so that hiding does not wait for it.
        setIsDeleted(true);
        await tell('Old data directory deleted.');
      }),
    );
  }

  return (
    <SettingsSection
      title="Clean up old data directory"
      explanation={
        <>
          Your data has been migrated to <code className="text-body">~/orvel/data</code>. The old
          copy below can be deleted once you've confirmed everything works.
        </>
      }
    >
      <p className="text-break">
        Old location: <code className="text-body">{path}</code> ({sizeMB} MB)
      </p>
      <ActionButton
        label={isBusy ? 'Deleting...' : 'Delete Old Data Directory'}
        look="btn-outline-danger"
        disabled={isBusy}
        onClick={askAndDelete}
      />
    </SettingsSection>
  );
}
