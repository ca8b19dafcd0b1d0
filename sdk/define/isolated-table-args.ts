import { isTextList } from '../util/is-text-list';

const OPEN_SAVE_OPTIONS = [
  'weakInsert',
  'insertOnly',
  'saveAsSnapshot',
  'restoreIfDeleted',
] as const;

export type IsolatedSaveOptions = { [Name in (typeof OPEN_SAVE_OPTIONS)[number]]?: boolean } & {
  /** What was edited, such as `['title']`: the other fields keep what others have saved meanwhile. */
  editedFields?: string[];
};

/** The arguments of a table call from outside the host, without the options that are the host's. */
export function isolatedTableArgs(operation: string, args: unknown[]): unknown[] {
  if (operation === 'insert' || operation === 'update') return [args[0]];
  if (operation !== 'save') return args;
  const options = isolatedSaveOptions(args[1]);
  return options ? [args[0], options] : [args[0]];
}

/** The open save options that are exactly true, and the edited fields; nothing when there is none. */
export function isolatedSaveOptions(options: unknown): IsolatedSaveOptions | undefined {
  if (typeof options !== 'object' || options === null) return undefined;
  const open: IsolatedSaveOptions = {};
  for (const name of OPEN_SAVE_OPTIONS) if (Reflect.get(options, name) === true) open[name] = true;
  const editedFields: unknown = Reflect.get(options, 'editedFields');
  if (isTextList(editedFields)) open.editedFields = editedFields;
  return Object.keys(open).length > 0 ? open : undefined;
}
