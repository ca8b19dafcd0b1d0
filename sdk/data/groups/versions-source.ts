import type { DataSource, Row } from '../../orm/types';

/** A layer of a table whose rows several people sign. It knows what each of them has said last. */
export interface VersionsSource<T extends Row> {
  getVersions(recordId: string): Promise<T[]>;
  /** Adds a signed one that others have overruled already. The row stays as it is. */
  addEarlierVersion(row: T): Promise<void>;
}

export function hasVersions<T extends Row>(
  layer: DataSource<T>,
): layer is DataSource<T> & VersionsSource<T> {
  return 'getVersions' in layer;
}
