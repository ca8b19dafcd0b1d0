import { Fragment, type KeyboardEvent, type ReactNode, useMemo } from 'react';
import type { Row } from '../../../sdk/orm/types';
import { useObservableState } from '../../base/hooks/use-observable';
import { isDesktop } from '../../base/window-size';
import { Input } from '../input';
import { EmptyList } from './empty-list';
import { LazyList } from './lazy-list';
import { type TableSearch, tablePages } from './table-pages';
import { tallFoot } from './tall-foot';

export interface ListScreenProps<T extends Row> extends Omit<TableSearch<T>, 'searchText'> {
  renderItem(row: T): ReactNode;
  /** Creates a record from the search text, on Enter. It tells its own failures, and answers `false` then. */
  newRecord?(text: string): unknown;
  /** The name of the records in the search field. Without it, the table's. */
  placeholderName?: string;
  /** A change loads the rows again. */
  revision?: number;
}

/** A whole screen over one table: a search field above the rows that it finds. */
export function ListScreen<T extends Row>(props: ListScreenProps<T>) {
  const { table, sortBy, getFilter, renderItem, newRecord, placeholderName, revision } = props;
  const search = useObservableState('');
  const searchText = search();
  const resetTrigger = useMemo(
    () => ({ table, searchText, revision }),
    [table, searchText, revision],
  );
  const loadMore = useMemo(
    () => tablePages({ ...resetTrigger, sortBy, getFilter }),
    [resetTrigger, sortBy, getFilter],
  );
  const prompt = `${newRecord ? 'Search or create' : 'Search'} ${placeholderName || table.metaData.name}`;

  // Acts on the press of Enter: the release may be that of one which closed a dialog over this field.
  async function createOnEnter({ key, nativeEvent }: KeyboardEvent): Promise<void> {
    const text = search().trim();
    if (key !== 'Enter' || nativeEvent.isComposing || !newRecord || !text) return;
    search('');
    if ((await newRecord(text)) === false && !search()) search(text);
  }

  return (
    <div className="container-fluid pt-3">
      <Input
        value={search}
        className="form-control mb-2"
        placeholder={prompt}
        aria-label={prompt}
        autoFocus={isDesktop()}
        onKeyDown={(event) => void createOnEnter(event)}
      />
      <div className="orvel-list-container pe-2">
        <LazyList
          loadMore={loadMore}
          resetTrigger={resetTrigger}
          scrollThreshold={0.6}
          renderItems={(rows) =>
            rows.map((row) => <Fragment key={table.getRecordId(row)}>{renderItem(row)}</Fragment>)
          }
          {...tallFoot}
          emptyList={<EmptyList isSearch={searchText.trim() !== ''} canCreate={!!newRecord} />}
        />
      </div>
    </div>
  );
}
