/*
 * Ties a label, an Input and an optional note together through one generated id. The remaining
 * props are spread last, so they win over defaults such as the type or the spelling check.
 */
import { type ReactNode, useId } from 'react';
import { Input, type InputProps } from './input';

export interface TextFieldProps extends Omit<InputProps, 'value'> {
  label: ReactNode;
  note?: string;
  value?: InputProps['value'];
  /** Needed unless `value` is an observable. */
  onText?(text: string): void;
}

export function TextField({ label, note, value, onText, ...inputProps }: TextFieldProps) {
  const id = useId();
  // Without a note this is undefined, and the field gets no aria-describedby.
  const noteId = note && `${id}-note`;
  return (
    <div className="mb-3">
      <label className="form-label small fw-semibold mb-1" htmlFor={id}>
        {label}
      </label>
      <Input
        id={id}
        type="text"
        className="form-control"
        autoComplete="off"
        spellCheck={false}
        aria-describedby={noteId}
        value={value}
        {...(onText && { onChange: ({ target }) => onText(target.value) })}
        {...inputProps}
      />
      {note && (
        <div id={noteId} className="form-text">
          {note}
        </div>
      )}
    </div>
  );
}
