const OPEN_SAVE_OPTIONS = [
  'weakInsert',
  'insertOnly',
  'saveAsSnapshot',
  'restoreIfDeleted',
] as const;

export type IsolatedSaveOptions = { [Name in (typeof OPEN_SAVE_OPTIONS)[number]]?: boolean };

/** The arguments of a table call from outside the host, without the options that are the host's. */
export function isolatedTableArgs(operation: string, args: unknown[]): unknown[] {
  if (operation === 'insert' || operation === 'update') return [args[0]];
  if (operation !== 'save') return args;
  const options = isolatedSaveOptions(args[1]);
  return options ? [args[0], options] : [args[0]];
}

/** The open save options that are exactly true; nothing when none is. */
export function isolatedSaveOptions(options: unknown): IsolatedSaveOptions | undefined {
  if (typeof options !== 'object' || options === null) return undefined;
  const names = OPEN_SAVE_OPTIONS.filter((name) => Reflect.get(options, name) === true);
  return names.length > 0 ? Object.fromEntries(names.map((name) => [name, true])) : undefined;
}
