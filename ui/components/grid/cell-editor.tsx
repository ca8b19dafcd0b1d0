import { useState } from 'react';
import { classNames } from '../../base/class-names';
import { useLiveValue } from '../../base/hooks/use-live-value';
import { Autocomplete } from './autocomplete';
import type { GridCellValue, GridColumn, GridOption } from './grid-types';

export interface CellEditorProps {
  column: Pick<GridColumn<never>, 'type' | 'options' | 'required'>;
  value: unknown;
  label: string;
  disabled?: boolean;
  invalid: boolean;
  onChange(value: GridCellValue): void;
}

/**
 * The control of an editable cell, by the type of its column. What is typed shows until the user leaves the cell: the
 * owner's value comes back only once it is saved, and would undo the newest letters and move the caret to the end.
 */
export function CellEditor(props: CellEditorProps) {
  const { column, value, label, disabled, invalid, onChange } = props;
  const { type, required } = column;
  const [typed, setTyped] = useState<string>();
  if (type === 'select') return <SelectEditor {...props} />;

  const state = { 'aria-label': label, 'aria-invalid': invalid, disabled, required };
  if (type === 'boolean') {
    return (
      <input
        {...state}
        type="checkbox"
        className={classNames('form-check-input', invalid && 'is-invalid')}
        checked={Boolean(value)}
        onChange={(event) => onChange(event.target.checked)}
      />
    );
  }
  return (
    <input
      {...state}
      type={type === 'date' ? 'date' : 'text'}
      inputMode={type === 'number' ? 'decimal' : undefined}
      className={classNames(
        'form-control form-control-sm',
        type === 'number' && 'text-end',
        invalid && 'is-invalid',
      )}
      value={typed ?? String(value ?? '')}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(target.value);
      }}
      onBlur={() => setTyped(undefined)}
    />
  );
}

function SelectEditor({ column, value, onChange, ...state }: CellEditorProps) {
  const options = useLiveValue(column.options ?? []).value;
  const unavailable = value ? { value: String(value), label: `Unavailable (${value})` } : null;
  return (
    <Autocomplete<GridOption>
      {...state}
      required={column.required}
      options={options}
      value={options.find((option) => option.value === value) ?? unavailable}
      getOptionKey={(option) => option.value}
      getOptionLabel={(option) => option.label}
      onChange={(option) => onChange(option?.value ?? '')}
    />
  );
}
