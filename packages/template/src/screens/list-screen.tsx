import { useRows, useTool } from '@orvel-app/orvel-sdk/ui';
import { type SubmitEvent, useState } from 'react';
import { client } from '../client';
import { packageName } from '../consts';
import type { Item } from '../tables/items';

const { Items } = client.tables;

/** A list may grow to any length, and the window draws every row that it gets. */
const PAGE_SIZE = 200;

/** A source of one row, the number of open items. The table counts them, shown or not. */
const openCounter = {
  list: async () => [await Items.count({ isDone: false })],
  dataChanged: Items.dataChanged,
};

// The window brings Bootstrap's classes and icons, which follow its light and dark theme.
export function ListScreen() {
  const [shownCount, setShownCount] = useState(PAGE_SIZE);
  // Live: the rows are read again whenever anybody changes them. Ids sort by age, here the newest first.
  const options = { sortBy: ['-itemId'], pageSize: shownCount + 1 };
  const { rows, loading, error } = useRows(Items, {}, options);
  const { rows: counts } = useRows(openCounter);
  const [openCount = 0] = counts;
  const items = rows.slice(0, shownCount);

  // An item goes for everybody at one click, which may have been meant for its neighbour.
  const [deleted, setDeleted] = useState<Item>();
  const remove = useTool((item: Item) => Items.delete(item.itemId), {
    onSuccess: (_result, item) => setDeleted(item),
  });
  const undo = useTool((item: Item) => Items.save(item, { restoreIfDeleted: true }), {
    onSuccess: () => setDeleted(undefined),
  });

  return (
    <div className="container py-4" style={{ maxWidth: '40rem' }}>
      <header className="d-flex align-items-baseline justify-content-between gap-3 mb-3">
        <h1 className="h3 mb-0 text-truncate">{packageName}</h1>
        {/* A screen reader says so when somebody else adds or ticks an item. */}
        <span className="text-body-secondary text-nowrap" role="status">
          {items.length > 0 && (openCount === 0 ? 'All done' : `${openCount} to go`)}
        </span>
      </header>
      <AddItemForm />
      <Failure error={error ?? remove.error ?? undo.error} />
      {items.length > 0 ? (
        <>
          <ul className="list-group">
            {items.map((item) => (
              <ItemRow key={item.itemId} item={item} onDelete={() => void remove.run(item)} />
            ))}
          </ul>
          {rows.length > items.length && (
            <button
              type="button"
              className="btn btn-link w-100 my-2"
              onClick={() => setShownCount(shownCount + PAGE_SIZE)}
            >
              Show more
            </button>
          )}
        </>
      ) : (
        !loading && !error && <EmptyList />
      )}
      {/* Below the list, which would else move under the next click. */}
      {deleted && (
        <div className="sticky-bottom d-flex gap-2 py-2 bg-body small" role="status">
          <span className="text-truncate">Deleted “{deleted.title}”.</span>
          <button
            type="button"
            className="btn btn-sm btn-link py-0"
            onClick={() => void undo.run(deleted)}
          >
            Undo
          </button>
        </div>
      )}
    </div>
  );
}

function AddItemForm() {
  const [title, setTitle] = useState('');
  const add = useTool(client.tools['add-item'], {
    onError: (_error, unsaved) => setTitle((typed) => typed || unsaved.title),
  });

  function submit(event: SubmitEvent) {
    event.preventDefault();
    setTitle(''); // at once, so that the next item can be typed meanwhile
    void add.run({ title });
  }

  return (
    <form className="mb-3" onSubmit={submit}>
      <div className="input-group">
        <input
          className="form-control"
          aria-label="New item"
          placeholder="Add an item…"
          value={title}
          onChange={(event) => setTitle(event.target.value)}
        />
        <button type="submit" className="btn btn-primary" disabled={!title.trim()}>
          Add
        </button>
      </div>
      <Failure error={add.error} />
    </form>
  );
}

function ItemRow({ item, onDelete }: { item: Item; onDelete(): void }) {
  // Somebody may have changed the title since: only what is named here is saved.
  const toggle = useTool(() =>
    Items.save({ ...item, isDone: !item.isDone }, { editedFields: ['isDone'] }),
  );

  return (
    <li className="list-group-item py-1 pe-1">
      <div className="d-flex align-items-center gap-2">
        <label className="d-flex flex-grow-1 gap-3 py-2 text-break">
          <input
            type="checkbox"
            className="form-check-input flex-shrink-0"
            checked={item.isDone}
            onChange={() => void toggle.run()}
          />
          <span className={item.isDone ? 'text-body-secondary text-decoration-line-through' : ''}>
            {item.title}
          </span>
        </label>
        <button
          type="button"
          className="btn btn-link link-secondary"
          aria-label={`Delete ${item.title}`}
          onClick={onDelete}
        >
          <i className="bi bi-trash3" aria-hidden="true" />
        </button>
      </div>
      <Failure error={toggle.error} />
    </li>
  );
}

function EmptyList() {
  return (
    <div className="py-5 text-center text-body-secondary">
      <i className="bi bi-list-check display-5" aria-hidden="true" />
      <p className="mt-2 mb-0">Nothing here yet. Add the first item above.</p>
    </div>
  );
}

function Failure({ error }: { error?: Error }) {
  if (!error) return null;
  return (
    <div className="alert alert-danger my-2 py-2 text-break" role="alert">
      <i className="bi bi-exclamation-circle me-2" aria-hidden="true" />
      {failureText(error)}
    </div>
  );
}

function failureText({ message }: Error): string {
  // The refusals of a tool, by its access level, and of a table.
  if (/^(Permission denied|Write not authorized)/.test(message)) {
    return 'You cannot change anything in this group';
  }
  // The window has lost its host, and finds it again by itself.
  if (/^(Host connection|Timed out waiting for host)/.test(message)) {
    return 'The connection to Orvel was lost. Check what was saved before you try again.';
  }
  // Until a new version has started, the old one may no longer write, or has ended.
  if (/schema downgrade|No contract provider registered/.test(message)) {
    return 'This app is being updated or was removed. Try again in a moment. If that fails too, copy what you have typed, and open the app anew.';
  }
  return message.replace(/^(Error: )+/, ''); // a handler's own words
}
