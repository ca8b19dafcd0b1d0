/*
 * Renders a save button that is enabled while a document counts changes, and beside it a menu when
 * there are entries to offer. The entries are put together anew on each render; actions become
 * buttons and other nodes pass through as they are. Discarding and deleting both ask first.
 * Saving, discarding and deleting run inside alertingFailure, and for a delete its result also
 * decides whether the route may change.
 */
import { Children, type ReactNode, type RefObject, useRef } from 'react';
import type { DocMembers } from '../../sdk/orm/table/editable-doc';
import type { Row } from '../../sdk/orm/types';
import { alertingFailure } from '../base/alerting-failure';
import { classNames } from '../base/class-names';
import { useObservable } from '../base/hooks/use-observable';
import { ask } from '../base/message-boxes';
import { isDesktop } from '../base/window-size';
import { mainContentPath } from '../navigation/main-content-path';

export interface MenuAction {
  label: string;
  className?: string;
  onClick(): unknown;
}

export type MenuEntry = MenuAction | ReactNode;

export interface SaveButtonProps<T extends Row> {
  doc: DocMembers<T>;
  /** Runs in place of the record's own save. */
  onClick?(): unknown;
  /** Runs in place of the record's own delete. */
  onDelete?(): unknown;
  deleteLabel?: string;
  addActions?: readonly MenuEntry[];
  /** Leaves out "Discard Changes" and the delete entry. */
  noBuiltInActions?: boolean;
}

/** Saves an edited record, with a menu that discards its changes or deletes it. */
export function SaveButton<T extends Row>(props: SaveButtonProps<T>) {
  const { doc, onClick = () => doc.save() } = props;
  const [changeCount] = useObservable(doc.q);
  const [isWide] = useObservable(isDesktop);
  const isDirty = changeCount !== 0;
  const look = isDirty ? 'btn btn-primary' : 'btn btn-outline-secondary';
  const entries = menuEntries(props, isDirty);
  const toggle = useRef<HTMLButtonElement>(null);

  const saveButton = (
    <button
      type="button"
      className={`${look} text-nowrap`}
      disabled={!isDirty}
      onClick={() => void alertingFailure('Save failed', onClick)}
    >
      {isWide ? 'Save Changes' : 'Save'}
    </button>
  );
  // This happens with noBuiltInActions and no added actions: there is nothing to open, so the
  // toggle is left out too.
  if (entries.length === 0) return saveButton;
  return (
    <div className="btn-group">
      {saveButton}
      {/* The button's class never changes: the menu's script keeps one of its own there while the menu is open. */}
      <button
        ref={toggle}
        type="button"
        className="orvel-save-menu-toggle btn btn-outline-secondary dropdown-toggle dropdown-toggle-split"
        data-bs-toggle="dropdown"
        aria-expanded="false"
      >
        <span className="visually-hidden">Toggle Dropdown</span>
      </button>
      <ul className="dropdown-menu dropdown-menu-end shadow">
        {Children.map(
          entries.map((entry) => entryToContent(entry, toggle)),
          (content) => content && <li>{content}</li>,
        )}
      </ul>
    </div>
  );
}

function menuEntries<T extends Row>(props: SaveButtonProps<T>, isDirty: boolean): MenuEntry[] {
  const { doc, addActions = [], onDelete = () => doc.delete() } = props;
  // A copy, so that the unshift and push below leave the caller's addActions untouched.
  const entries = [...addActions];
  if (props.noBuiltInActions) return entries;
  if (isDirty) {
    entries.unshift({
      label: 'Discard Changes',
      className: 'text-warning-emphasis',
      onClick: () => discardChanges(doc),
    });
  }
  // The divider is needed only when something stands above the delete entry.
  if (entries.length > 0) entries.push(<hr className="dropdown-divider" />);
  // An empty label falls back as well. The same text words the question and the failure: "Revert"
  // asks about "revert this" and reports "Revert failed".
  const label = props.deleteLabel || 'Delete';
  const onClick = () => deleteRecord(label, onDelete);
  return [...entries, { label, className: 'text-danger', onClick }];
}

function entryToContent(entry: MenuEntry, toggle: RefObject<HTMLElement | null>): ReactNode {
  if (!isMenuAction(entry)) return entry;
  return (
    <button
      type="button"
      className={classNames('dropdown-item', entry.className)}
      onClick={() => {
        toggle.current?.focus(); // the entry is about to be hidden, and a question gives the focus back
        entry.onClick();
      }}
    >
      {entry.label}
    </button>
  );
}

function isMenuAction(entry: MenuEntry): entry is MenuAction {
  // React elements are objects too, so the key decides: an element keeps its label, if it has one,
  // under props.
  return typeof entry === 'object' && entry !== null && 'label' in entry;
}

async function discardChanges<T extends Row>(doc: DocMembers<T>): Promise<void> {
  if (!(await ask('Are you sure you want to discard your changes?'))) return;
  await alertingFailure('Discard failed', async () => {
    // A document that was made from a stored row also calls itself new.
    const id = doc.primaryKey();
    // isNew alone cannot tell whether there is a row to go back to, so the table is asked. With
    // neither a stored row nor an old document there is nothing to load, and only the change count
    // is reset.
    const stored = id ? await doc.table.get(id) : undefined;
    if (stored || !doc.isNew) await doc.load();
    else doc.q(0);
  });
}

async function deleteRecord(label: string, remove: () => unknown): Promise<void> {
  if (!(await ask(`Are you sure you want to ${label.toLowerCase()} this?`))) return;
  // Read after the question is answered and before the removal starts, so that a move made while
  // the removal runs shows up in the comparison below.
  const route = mainContentPath();
  if (!(await alertingFailure(`${label} failed`, remove))) return;
  const isStillHere = mainContentPath() === route;
  // Drops the last segment: variables/a becomes variables, and a route of one segment becomes an
  // empty string.
  if (isStillHere) mainContentPath(route.split('/').slice(0, -1).join('/'));
}
