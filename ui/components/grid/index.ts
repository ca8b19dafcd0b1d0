export { Autocomplete, type AutocompleteProps } from './autocomplete';
export { DataGrid, type DataGridProps } from './data-grid';
export type * from './grid-types';
