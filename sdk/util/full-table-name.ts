export interface TableNaming {
  readonly name: string;
  readonly packageId?: string;
  readonly tableId?: string;
}

/** The table's name in SQL, which keeps two packages' tables of one name apart. */
export function getFullTableName({ name, packageId, tableId }: TableNaming): string {
  if (packageId) return `${name}_${packageId}`;
  if (name && tableId) return `${name}_${tableId}`;
  return name || tableId || '';
}
