/*
 * Shows the active store's tables as registered, unregistered and deleted ones, with their total
 * size. useStoreView keeps everything in one view object and returns it with a load function;
 * StoreTables draws the view and hands load to the maintenance buttons and the delete dialog as
 * their way to refresh. While a load runs, a loading indicator replaces the whole content.
 */
import { useCallback, useEffect, useState } from 'react';
import type { ExplorerDeletedTable, ExplorerTable } from '../../../shared/data-explorer';
import { LoadingIndicator } from '../../components/loading-indicator';
import { SectionHeading } from '../../components/section-heading';
import { StatusAlert } from '../../components/status-alert';
import { DeleteTableDialog } from './delete-table-dialog';
import { API_MISSING, getDataExplorerApi } from './explorer-api';
import { ExplorerFrame } from './explorer-frame';
import { MaintenanceButtons } from './maintenance-buttons';
import { DeletedTables, RegisteredTables, UnregisteredTables } from './table-cards';
import { sizeText } from './table-size';

interface StoreView {
  isLoading: boolean;
  contextName: string;
  tables: ExplorerTable[];
  deletedTables: ExplorerDeletedTable[];
}

/**
 * Starts as loading, so the first render shows the indicator and not the warning about a failed
 * load.
 */
const FIRST_VIEW: StoreView = { isLoading: true, contextName: '', tables: [], deletedTables: [] };

/** The tables of the active store, with their sizes and their upkeep. */
export function DataExplorerList() {
  return (
    <ExplorerFrame screen="Tables" name="Data Explorer">
      <StoreTables />
    </ExplorerFrame>
  );
}

function StoreTables() {
  const [{ isLoading, contextName, tables, deletedTables }, load] = useStoreView();
  const [tableToDelete, setTableToDelete] = useState<string>();
  // Reloads pass here too: the buttons and any dialog unmount and lose their own state, while
  // tableToDelete, held here, survives.
  if (isLoading) return <LoadingIndicator />;
  // A store that has a name but no tables still gets the normal view; the warning needs both to be
  // missing.
  if (!contextName && tables.length === 0) {
    return <StatusAlert tone="warning">Unable to load database information.</StatusAlert>;
  }

  const registered = tables.filter(({ isRegistered }) => isRegistered);
  const unregistered = tables.filter(({ isRegistered }) => !isRegistered);
  // A table of unknown size counts as 0, so 300, undefined and 200 bytes add up to 500.
  const totalBytes = tables.reduce((sum, { bytes = 0 }) => sum + bytes, 0);
  return (
    <>
      <SectionHeading title="Data Explorer">
        <MaintenanceButtons reload={load} />
      </SectionHeading>
      <div className="card card-body flex-row justify-content-between gap-3 mb-3">
        <Figure label="Current Data Context" value={contextName} />
        <Figure label="Total DB Size" value={sizeText(totalBytes)} className="text-end" />
      </div>
      <RegisteredTables tables={registered} onDelete={setTableToDelete} />
      {unregistered.length > 0 && (
        <UnregisteredTables tables={unregistered} onDelete={setTableToDelete} />
      )}
      {deletedTables.length > 0 && <DeletedTables tables={deletedTables} />}
      {tableToDelete !== undefined && (
        <DeleteTableDialog
          tableName={tableToDelete}
          onClose={() => setTableToDelete(undefined)}
          onDeleted={load}
        />
      )}
    </>
  );
}

/** The active store's tables, with a function that loads them again. What came before a failure stays. */
function useStoreView(): [StoreView, () => void] {
  const [view, setView] = useState(FIRST_VIEW);

  const load = useCallback(async () => {
    // Merges into the latest state, so the steps below build on each other and load needs no
    // dependencies.
    const show = (change: Partial<StoreView>) => setView((last) => ({ ...last, ...change }));
    const api = getDataExplorerApi();
    show({ isLoading: true });
    try {
      // The finally block runs even after this return, so the loading flag is cleared.
      if (!api) return console.warn(API_MISSING);
      // The three reads run in turn, and each is stored as it arrives. If getAllTables fails, the
      // new context name stays and both table lists keep their former contents.
      show({ contextName: (await api.getCurrentContext()).contextName });
      show({ tables: (await api.getAllTables()).sort(byName) });
      show({ deletedTables: (await api.getDeletedTables()).sort(byName) });
    } catch (error) {
      console.error('Error loading tables:', error);
    } finally {
      show({ isLoading: false });
    }
  }, []);

  useEffect(() => void load(), [load]);
  return [view, load];
}

function byName(a: { tableName: string }, b: { tableName: string }): number {
  return a.tableName.localeCompare(b.tableName);
}

function Figure({ label, value, className }: { label: string; value: string; className?: string }) {
  return (
    <div className={className}>
      <div className="small text-body-secondary">{label}</div>
      <div className="fs-5 fw-semibold text-break">{value}</div>
    </div>
  );
}
