/*
 * Reads the recovery queue from the host, shows it as one table per data context and lets the user
 * retry or resolve each entry. The list is read again when the host publishes its status. An
 * action goes out through the control contract, keeps its row busy meanwhile and then reloads the
 * list. Load errors and action errors are held apart but share one alert, where the load's error
 * goes first.
 */
import { useState } from 'react';
import type { SyncRecoveryListEntry } from '../../../../sdk/contracts/system/network-shape';
import { errorMessage } from '../../../../sdk/util/errors';
import { groupBy } from '../../../../sdk/util/group-by';
import { useHostQuery } from '../../../base/hooks/use-live-query';
import { ask } from '../../../base/message-boxes';
import { networkControlContract, networkDiagnosticsContract } from '../../../clients/network';
import { ActionButton } from '../../../components/action-button';
import { ErrorAlert } from '../../../components/error-alert';
import { LoadingIndicator } from '../../../components/loading-indicator';
import { StatusAlert } from '../../../components/status-alert';
import { SubscreenHeading } from '../parts';
import { useIdSet } from '../use-id-set';
import { MissingChangesCard } from './missing-changes-card';
import { type RecoveryAction, RecoveryTable } from './recovery-table';

/** The records that arrived from other devices and could not be written here. */
export function SyncRecoveryScreen({ onBack }: { onBack(): void }) {
  const { tools, observables } = networkDiagnosticsContract;
  const { value, error, reload } = useHostQuery({
    read: () => tools.getSyncRecoveryEntries(),
    watch: (_context, reload) => [observables.status.subscribe(reload)],
  });
  // Apart from the load's error: every action makes the host publish, which would wipe it unread.
  const [actionError, setActionError] = useState('');
  const busy = useIdSet();

  async function act(entry: SyncRecoveryListEntry, action: RecoveryAction): Promise<void> {
    const { dataContextId, tableName, recordId, syncRecoveryId } = entry;
    const question = `Delete ${tableName}/${recordId} on every device? This writes a synced delete.`;
    // Only the delete on every device asks first. Declining ends here, before the row turns busy
    // and before an earlier error is cleared.
    if (action === 'deleteEverywhere' && !(await ask(question))) return;
    busy.toggle(busyKeyOf(entry), true);
    setActionError('');
    try {
      const { tools } = networkControlContract;
      const address = { dataContextId, tableName, recordId, syncRecoveryId };
      // Retry has a tool of its own; any other action is passed on as the resolution, under its
      // own name.
      const { success, message } = await (action === 'retry'
        ? tools.retrySyncRecovery(address)
        : tools.resolveSyncRecovery({ ...address, resolution: action }));
      // The host can refuse without throwing, so the answer is checked here as well as in the
      // catch.
      if (!success) setActionError(message);
      // Runs after a refusal too, and is awaited so that the row stays busy until the reload
      // settles.
      await reload();
    } catch (failure) {
      setActionError(errorMessage(failure));
    }
    busy.toggle(busyKeyOf(entry), false);
  }

  function refresh(): void {
    setActionError('');
    void reload();
  }

  // A failed first load leaves an error without a value. The screen then shows the alert, but not
  // the message about an empty queue, because an undefined length is not 0.
  if (!value && !error) return <LoadingIndicator />;
  return (
    <>
      <SubscreenHeading
        title="Sync recovery"
        subtitle="These records have change history, but this device could not write the row. Parked entries are not asked of other devices until you retry them."
        onBack={onBack}
      >
        <ActionButton label="Refresh" icon="bi-arrow-clockwise" onClick={refresh} />
      </SubscreenHeading>
      {/* In view from any row of a long list, whose action it may answer. */}
      <div className="sticky-top z-2">
        <ErrorAlert text={error?.message || actionError} />
      </div>
      <MissingChangesCard />
      {value?.entries.length === 0 && (
        <StatusAlert tone="success">No records are waiting in the recovery queue.</StatusAlert>
      )}
      {[...groupBy(value?.entries ?? [], ({ dataContextId }) => dataContextId)].map(
        ([storeId, ofStore]) => (
          <RecoveryTable
            key={storeId}
            title={ofStore[0]?.dataContextName || storeId}
            entries={ofStore}
            isBusy={(entry) => busy.has(busyKeyOf(entry))}
            onAction={act}
          />
        ),
      )}
    </>
  );
}

/**
 * Both ids are needed for the key: recovery id 7 in contexts a and b gives "a:7" and "b:7", so the
 * two rows are busy independently.
 */
function busyKeyOf({ dataContextId, syncRecoveryId }: SyncRecoveryListEntry): string {
  return `${dataContextId}:${syncRecoveryId}`;
}
