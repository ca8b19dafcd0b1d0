import type { DataSource, SaveOptions } from '../types';

/** A bulk save where no transaction can be had: what was saved before a failure stays saved. */
export async function saveInTurn<T>(
  target: Pick<DataSource<T>, 'save'>,
  records: T[],
  options?: SaveOptions,
): Promise<T[]> {
  const saved: T[] = [];
  for (const record of records) saved.push(await target.save(record, options));
  return saved;
}
