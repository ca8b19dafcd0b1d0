/*
 * Asks the user to type a table's name before it is deleted. The text must equal the name exactly,
 * including case and spaces, before the submit button works. Submitting runs deleteTable through
 * useAction, whose busy flag disables Cancel and submit meanwhile. Success calls onClose and then
 * onDeleted; otherwise neither is called and the dialog stays open.
 */
import { useState } from 'react';
import { alertingFailure } from '../../base/alerting-failure';
import { useAction } from '../../base/hooks/use-action';
import { tell } from '../../base/message-boxes';
import { ActionButton } from '../../components/action-button';
import { BusyForm } from '../../components/busy-form';
import { BusyLabel } from '../../components/busy-label';
import { ModalLayer } from '../../components/modal-layer';
import { StatusAlert } from '../../components/status-alert';
import { TextField } from '../../components/text-field';
import { API_MISSING, getDataExplorerApi } from './explorer-api';

export interface DeleteTableDialogProps {
  /**
   * Both compared with the typed text and sent to the API unchanged, so it has to be the table's
   * exact name.
   */
  tableName: string;
  onClose(): void;
  onDeleted(): void;
}

/** Deletes a table on this device, once the user has typed its name. */
export function DeleteTableDialog({ tableName, onClose, onDeleted }: DeleteTableDialogProps) {
  const [typedName, setTypedName] = useState('');
  const { isBusy, run } = useAction();

  async function deleteTable(): Promise<void> {
    const api = getDataExplorerApi();
    // Without the bridge there is nothing to delete with, so the user gets a message and the
    // dialog stays.
    if (!api) return tell(API_MISSING);
    const failed = 'Error deleting table';
    if (!(await alertingFailure(failed, () => api.deleteTable(tableName), `${failed}:`))) return;
    // Closing comes first because onDeleted makes the list reload, which unmounts this dialog. If
    // the parent still held the table's name, the dialog would open again after the reload.
    onClose();
    onDeleted();
  }

  return (
    <ModalLayer aria-label="Delete Table" style={{ maxWidth: 480 }} onClose={onClose}>
      <BusyForm isBusy={isBusy} onSubmit={() => run(deleteTable)}>
        <div className="p-3 text-break">
          <div className="d-flex align-items-center justify-content-between mb-3">
            <h2 className="h5 mb-0">Delete Table</h2>
            <button type="button" className="btn-close" aria-label="Close" onClick={onClose} />
          </div>
          <StatusAlert tone="danger" className="fs-6">
            This will delete all data for <b>{tableName}</b> on this device. Other devices keep
            theirs, and it comes back from them once an app uses the table again.
          </StatusAlert>
          <TextField
            label={
              <>
                Type <b>{tableName}</b> to confirm:
              </>
            }
            placeholder={tableName}
            autoFocus
            value={typedName}
            onText={setTypedName}
          />
          <div className="d-flex justify-content-end gap-2 mt-3">
            <ActionButton label="Cancel" isLarge disabled={isBusy} onClick={onClose} />
            <button
              type="submit"
              className="btn btn-danger"
              disabled={isBusy || typedName !== tableName}
            >
              <BusyLabel label="Delete Table" busyLabel="Deleting..." isBusy={isBusy} />
            </button>
          </div>
        </div>
      </BusyForm>
    </ModalLayer>
  );
}
