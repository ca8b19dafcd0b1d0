import type { DataSource } from '../types';

/** The layers of a chain, from `top` down to the store. */
export function dataSourceChain<T>(top: DataSource<T>): DataSource<T>[] {
  return top.dataSource ? [top, ...dataSourceChain(top.dataSource)] : [top];
}
