/*
 * Mounts UI controls as small React scenes, each holding just enough state for a browser test to
 * work the control as a user would. What a control reports goes through `tell`, and the tests
 * compare the list that builds up in `probe.told`. Scenes that need a push from outside put a
 * function on `probe.act`, which is one shared slot and belongs to the scene that assigned it
 * last. Four fruits and a number generator serve as loaded data, with delays and failures that
 * certain inputs set off.
 */
import encodeQR from 'qr';
import { useRef, useState } from 'react';
import { type PeerType, PeerTypes } from '../../sdk/data/peer-types';
import { sleep } from '../../sdk/util/timers';
import { useObservableState } from '../../ui/base/hooks/use-observable';
import { usePromise } from '../../ui/base/hooks/use-promise';
import { Checkbox } from '../../ui/components/checkbox';
import { Autocomplete, DataGrid, type GridColumn } from '../../ui/components/grid/index';
import { Input } from '../../ui/components/input';
import { InverseLazyList } from '../../ui/components/lists/inverse-lazy-list';
import { LazyList } from '../../ui/components/lists/lazy-list';
import { ListScreen } from '../../ui/components/lists/list-screen';
import { SortableList } from '../../ui/components/lists/sortable-list';
import {
  type LocalNetworkAccessState,
  localNetworkAccess,
  setLocalNetworkConnectHandler,
} from '../../ui/components/local-network/local-network';
import {
  LocalNetworkHomeCards,
  LocalNetworkRow,
} from '../../ui/components/local-network/local-network-cards';
import { QrScanner } from '../../ui/components/qr/qr-scanner';
import { ResponsiveSectionNav } from '../../ui/components/responsive-section-nav';
import { SaveButton } from '../../ui/components/save-button';
import { ScreenTabBody, Tabs } from '../../ui/components/tabs';
import { TrustLevelBadge, TrustLevelDropdown } from '../../ui/components/trust-level';
import { Typeahead } from '../../ui/components/typeahead/typeahead';
import { Tooltip } from '../../ui/mentions/tooltip';
import { probe, tell } from './probe';

const FRUITS = ['Apple', 'Apricot', 'Banana', 'Grape'].map((name) => ({
  id: name.toLowerCase(),
  name,
}));

/**
 * The query is told before any wait or failure, so a test can see that a search has begun.
 * Matching is on the lower-case ids: `ap` finds Apple, Apricot and Grape, while `x` gives an empty
 * array.
 */
async function searchFruits(query: string) {
  tell(query);
  if (query === 'a') await sleep(300); // answers after a later search
  if (query.endsWith('!')) throw new Error('The orchard is closed');
  return FRUITS.filter(({ id }) => id.includes(query));
}

export function Widgets({ userId }: { userId: string }) {
  const [isUrgent, count] = [useObservableState(false), useObservableState(3)];
  // The input has no `value`, so what is typed lives in its DOM node alone. Text that survives a
  // change of tabs therefore shows that the pane stayed mounted.
  const body = (text: string) => (
    <ScreenTabBody>
      <input aria-label={text} className="form-control" />
    </ScreenTabBody>
  );
  return (
    <div className="vstack gap-3">
      <div className="hstack gap-2">
        <Checkbox checked={isUrgent} className="form-check-input m-0" aria-label="Urgent" />
        <Input value={count} className="form-control w-25" aria-label="Count" />
        <output>{JSON.stringify([isUrgent(), count()])}</output>
        <Tooltip markdownContent="A **count** of the things that are still to be done today." />
      </div>
      <div className="hstack gap-2 flex-wrap">
        {[100, 40, 25, 0, -20, -30].map((level) => (
          <TrustLevelBadge key={level} level={level} />
        ))}
        <TrustLevelDropdown userId={userId} onChange={tell} />
      </div>
      <div>
        <Tabs
          tabs={[
            { name: 'Info', content: body('Note') },
            { name: 'Versions', content: body('Version'), lazy: true },
          ]}
        />
      </div>
    </div>
  );
}

/**
 * Nothing is shown until `initDoc` has resolved. The field and the save button then share one
 * `doc`, so an edited name is a change that the button can save or discard.
 */
export function Record({ row }: { row: PeerType }) {
  const doc = usePromise(async () => PeerTypes().initDoc(row));
  if (!doc) return null;
  return (
    <div className="hstack gap-2">
      <Input value={doc.qs.name} className="form-control" aria-label="Name" />
      <SaveButton
        doc={doc}
        deleteLabel="Remove"
        addActions={[{ label: 'Copy', onClick: () => tell('copied') }]}
      />
    </div>
  );
}

export function Types() {
  return (
    <ListScreen
      table={PeerTypes()}
      sortBy={['name']}
      placeholderName="types"
      newRecord={tell}
      renderItem={({ name }) => (
        <a href="#top" className="d-block py-2">
          {name}
        </a>
      )}
    />
  );
}

/**
 * Counts on from the number of items loaded: none give 0 to 9, ten give 10 to 19. From 70 items on
 * the page is empty.
 */
const pageAfter = ({ length }: number[]) =>
  Array.from({ length: length < 70 ? 10 : 0 }, (_, index) => length + index);
const renderNumbers = (items: number[]) => items.map((item) => <p key={item}>{item}</p>);

/** The page after `failsAt` items fails once. */
export function Numbers({ failsAt }: { failsAt: number }) {
  async function loadMore(items: number[]) {
    // Must be read before `tell` adds the same length, or a first try would look like a second.
    // With `failsAt` 20 the first call for 20 throws, and the next one returns 20 to 29.
    const isFirstTry = !probe.told.includes(items.length);
    tell(items.length);
    if (items.length === failsAt && isFirstTry) throw new Error('No numbers');
    return pageAfter(items);
  }
  return (
    <LazyList
      loadMore={loadMore}
      renderItems={renderNumbers}
      lazyListStyle={{ height: 300, overflow: 'auto' }}
    />
  );
}

export function History() {
  const prepend = useRef<(item: number) => void>(null);
  // The ref is read when `act` is called, so it may be filled after this render. -1 is a number
  // that `pageAfter` cannot produce, which keeps the keys unique.
  probe.act = () => prepend.current?.(-1);
  return (
    <InverseLazyList
      scrollableId="history"
      style={{ height: 300 }}
      prependRef={prepend}
      loadMore={async (items: number[]) => pageAfter(items)}
      renderItems={renderNumbers}
    />
  );
}

/** People who were apart have dropped the last two at one place. It stores only the item that each call names. */
export function Board() {
  // Higher numbers stand first. Banana and Grape share 100, so no number fits between them, and
  // putting an item there means renumbering a second one.
  const [items, setItems] = useState(() =>
    FRUITS.map((fruit, index) => ({
      ...fruit,
      sortOrder: [300, 220, 100, 100][index],
      column: 'Left',
    })),
  );
  probe.act = (deletedId) => setItems(items.filter(({ id }) => id !== deletedId));
  return (
    <div className="hstack gap-2 align-items-start">
      {['Left', 'Right'].map((column) => (
        <SortableList
          key={column}
          items={items.filter((item) => item.column === column).map((item) => ({ ...item }))}
          listsGroup="board"
          minHeight={200}
          containerProps={{ role: 'list', 'aria-label': column, className: 'w-50 border rounded' }}
          onUpdate={({ items, ixMoved }) => {
            const moved = items[ixMoved[0]!]!;
            // Starts from the stored items, not from the list's array, so an item deleted during a
            // drag stays deleted.
            setItems((stored) => stored.map((item) => (item.id === moved.id ? moved : item)));
            tell([moved.name, moved.sortOrder]);
          }}
          onAdd={
            column === 'Left'
              ? undefined
              : (id, sortOrder) =>
                  setItems(
                    items.map((item) => (item.id === id ? { ...item, column, sortOrder } : item)),
                  )
          }
          renderItem={({ item, sortHandle }) => (
            <li id={item.id} className="d-block p-2">
              <button
                type="button"
                className={`btn btn-sm bi bi-grip-vertical ${sortHandle}`}
                aria-label={`Move ${item.name}`}
              />
              {item.name}
            </li>
          )}
        />
      ))}
    </div>
  );
}

type Order = {
  id: string;
  name: string;
  count: string;
  fruit?: string;
  due?: string;
  isPaid?: boolean;
};

/**
 * `more` is spread last, so a column can replace any of these defaults.
 */
const editable = (id: keyof Order, label: string, more?: Partial<GridColumn<Order>>) => ({
  ...{ id, label, editable: true, getValue: (order: Order) => order[id] },
  ...more,
});

const ORDER_COLUMNS: GridColumn<Order>[] = [
  { id: 'id', label: 'No.', width: 60, sortable: false, getValue: ({ id }) => id },
  editable('name', 'Name'),
  editable('count', 'Count', {
    type: 'number',
    // The counts are texts, which `+` would join without `Number`. The first rows give 2 + 2 + 1 =
    // 5.
    footer: (orders) => orders.reduce((sum, { count }) => sum + Number(count), 0),
  }),
  editable('fruit', 'Fruit', {
    type: 'select',
    width: 200,
    options: FRUITS.map(({ id, name }) => ({ value: id, label: name })),
  }),
  editable('due', 'Due', { type: 'date', width: 150 }),
  editable('isPaid', 'Paid', { type: 'boolean', width: 70 }),
];

/** Changes its rows in place, and only notifies: at once, or after `saveMs`. `act` changes the first row from outside. */
export function Orders({ saveMs }: { saveMs?: number }) {
  const orders = useObservableState<Order[]>(
    [
      { id: 'A', name: 'Crate 10', count: '2', fruit: 'apple', due: '2030-01-02' },
      { id: 'B', name: 'Crate 2', count: '2', fruit: 'quince' },
      { id: 'C', name: 'Box', count: '1', isPaid: true },
    ],
    true,
  );
  function change(order: Order | undefined, changes: unknown): void {
    // The row and the array keep their identity, so it takes the notification below to announce
    // the change. If there is no row, the assignment goes to a throwaway object.
    Object.assign(order ?? {}, changes);
    orders.notifySubscribers();
  }
  probe.act = (changes) => change(orders()[0], changes);
  return (
    <>
      <DataGrid
        label="Orders"
        rows={orders}
        columns={ORDER_COLUMNS}
        rowKey={({ id }) => id}
        getRowError={({ name }) => (name ? undefined : 'It needs a name')}
        onCellChange={(order, columnId, value) => {
          tell(value);
          // Holds the row object itself, so a late save still reaches that row, and overwrites
          // what was written to the same field meanwhile.
          const save = () => change(order, { [columnId]: value });
          if (saveMs) setTimeout(save, saveMs);
          else save();
        }}
        onAddRow={() => orders([...orders(), { id: 'D', name: '', count: '0' }])}
      />
      <input aria-label="Elsewhere" className="form-control mt-2" />
    </>
  );
}

export function Combobox({ top }: { top?: number }) {
  const [fruit, setFruit] = useState<(typeof FRUITS)[number] | null>(null);
  return (
    <div style={{ marginTop: top }}>
      <Autocomplete
        label="Fruit"
        value={fruit}
        onChange={setFruit}
        loadOptions={searchFruits}
        minLength={1}
        debounceMs={20}
        getOptionKey={({ id }) => id}
        getOptionLabel={({ name }) => name}
      />
    </div>
  );
}

export function Picker(props: { multiSelect?: boolean; maxSelections?: number }) {
  const [picked, setPicked] = useState<typeof FRUITS>([]);
  return (
    <Typeahead
      {...props}
      debounceMs={20}
      searchFn={searchFruits}
      selectedItems={picked}
      onSelectionChange={setPicked}
      renderItem={({ name }) => name}
    />
  );
}

export function Sections() {
  const [id, setId] = useState('people');
  // The ids are the labels in lower case, which is why the state starts as `people`. People and
  // Invites get a badge, the other three none.
  const sections = ['Profile', 'People', 'Groups', 'Devices', 'Invites'].map((label) => ({
    ...{ id: label.toLowerCase(), label, iconClassName: 'bi bi-people' },
    badge: /^(People|Invites)/.test(label) ? 2 : undefined,
  }));
  return (
    <div style={{ height: 400 }}>
      <ResponsiveSectionNav
        label="Sections"
        sections={sections}
        activeSectionId={id}
        onSelect={setId}
        toolbar={<h1 className="h5 m-3">{id}</h1>}
      >
        <a href="#top" className="d-block m-3" style={{ height: 900 }}>
          Content
        </a>
      </ResponsiveSectionNav>
    </div>
  );
}

/**
 * A camera can deliver the same code frame after frame, so a text is told as seen just once, while
 * the answer is given each time.
 */
const isOurCode = (text: string) => {
  if (!probe.told.includes(`saw ${text}`)) tell(`saw ${text}`);
  return text.startsWith('orvel:');
};

/** Its camera films a canvas. `act` holds a code before it, and answers whether it still films. */
export function Scanner({ failure }: { failure?: string }) {
  // The initializer runs during the first render, so the camera is replaced before `QrScanner` is
  // mounted. An effect here would come too late, as React runs a child's effects before its
  // parent's.
  useState(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 320 });
    const context = canvas.getContext('2d')!;
    const stream = canvas.captureStream();
    function draw(text: unknown): void {
      // The raw form is rows of booleans. With 6 border modules on each side, a code of 21 modules
      // takes (21 + 12) * 8 = 264 of the 320 pixels; one of 29 would need 328 and be cut off.
      for (const [y, line] of encodeQR(String(text), 'raw', { border: 6 }).entries()) {
        for (const [x, isDark] of line.entries()) {
          context.fillStyle = isDark ? '#000' : '#fff';
          context.fillRect(8 * x, 8 * y, 8, 8);
        }
      }
    }
    probe.act = (text) => {
      draw(text);
      // A stream turns inactive when all its tracks have ended, so `false` means that the camera
      // has been stopped.
      return stream.active;
    };
    navigator.mediaDevices.getUserMedia = async () => {
      if (failure) throw new DOMException('No', failure);
      return stream;
    };
  });
  return <QrScanner onScan={tell} onError={tell} accept={isOurCode} />;
}

export function LocalNetwork({ state }: { state?: LocalNetworkAccessState }) {
  // The access state and the handler are set outside React, so this is done before the two
  // components below render for the first time.
  useState(() => {
    localNetworkAccess(state);
    setLocalNetworkConnectHandler(() => tell('connect'));
  });
  return (
    <>
      <LocalNetworkHomeCards />
      <LocalNetworkRow />
    </>
  );
}
