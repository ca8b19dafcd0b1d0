// What the editors of value types and of variables share.
import { type ComponentProps, type ReactNode, useId } from 'react';
import type { Observable } from '../../../sdk/events/observable';
import { Input } from '../../components/input';
import { MarkdownEditorInline } from '../../editor/markdown-editor';

export interface NameProps {
  name: Observable<string>;
  /** What the name is of, as in "Variable name". */
  hint: string;
}

export function RecordHeader({
  icon,
  name,
  hint,
  children,
}: NameProps & { icon: string; children: ReactNode }) {
  return (
    <div className="d-flex align-items-center gap-2 mb-3">
      <i className={`${icon} fs-4`} aria-hidden />
      <NameInput
        value={name}
        className="form-control fs-4 border-0 bg-transparent px-1 py-0"
        aria-label={hint}
      />
      {children}
    </div>
  );
}

export function NameField({ name, hint }: NameProps) {
  const id = useId();
  return (
    <div>
      <label className="form-label small fw-semibold mb-1" htmlFor={id}>
        Name:
      </label>
      <NameInput id={id} value={name} className="form-control" placeholder={hint} title={hint} />
    </div>
  );
}

export function DescriptionField({ description }: { description: Observable<string | undefined> }) {
  return (
    <div>
      <div className="small fw-semibold mb-1">Description:</div>
      <MarkdownEditorInline value={description} label="Description" />
    </div>
  );
}

/** Rewrites what is typed into letters, digits, "_" and "-". */
function NameInput({
  value,
  ...inputProps
}: Omit<ComponentProps<'input'>, 'value'> & { value: Observable<string> }) {
  function rewrite(input: HTMLInputElement): void {
    // Written into the field at once, since the render would send the caret to the end.
    const caret = toName(input.value.slice(0, input.selectionStart ?? undefined)).length;
    input.value = toName(input.value);
    input.setSelectionRange(caret, caret);
    value(input.value);
  }
  return (
    <Input
      value={value}
      spellCheck={false}
      onChange={({ target }) => rewrite(target)}
      {...inputProps}
    />
  );
}

function toName(text: string): string {
  return text.replace(/\s/g, '_').replace(/[^\w-]/g, '');
}
