import { type ComponentProps, useId } from 'react';

export interface TextFieldProps extends ComponentProps<'input'> {
  label: string;
  note?: string;
  onText(text: string): void;
}

export function TextField({ label, note, onText, ...inputProps }: TextFieldProps) {
  const id = useId();
  const noteId = note && `${id}-note`;
  return (
    <div className="mb-3">
      <label className="form-label small fw-semibold mb-1" htmlFor={id}>
        {label}
      </label>
      <input
        id={id}
        type="text"
        className="form-control"
        autoComplete="off"
        spellCheck={false}
        aria-describedby={noteId}
        onChange={(event) => onText(event.target.value)}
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
