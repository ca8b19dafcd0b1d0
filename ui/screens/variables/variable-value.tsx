/*
 * Shows the value of a persistent variable and lets it be edited or copied. The kind of field
 * follows the document: a password input for a secret, a text area for other text and a read-only
 * view for the rest. Edits go into the document's observable, whereas copying sends only ids to
 * the host and leaves the document as it is.
 */
import { type ChangeEvent, useEffect, useId, useState } from 'react';
import type { PersistentVarRow } from '../../../sdk/data/settings/persistent-vars-table';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import { useObservable } from '../../base/hooks/use-observable';
import { hostShellContract } from '../../clients/host-shell';
import { ActionButton } from '../../components/action-button';
import { SCROLLABLE } from '../../components/scrollable';

interface VariableProps {
  doc: EditableDoc<PersistentVarRow>;
}

const HINT = 'Variable value';
const OUTCOME_SHOWN_MS = 1500;

export function VariableValue({ doc }: VariableProps) {
  const id = useId();
  return (
    <div>
      <div className="d-flex align-items-end justify-content-between mb-1">
        <label className="small fw-semibold" htmlFor={id}>
          Value:
        </label>
        <CopyValueButton doc={doc} />
      </div>
      <ValueField id={id} doc={doc} />
    </div>
  );
}

function ValueField({ id, doc }: VariableProps & { id: string }) {
  // The row stores its value wrapped in an object, so a change has to set a new wrapper and not
  // the bare text.
  const [{ value }, setValue] = useObservable(doc.qs.value);
  const [isSecret] = useObservable(doc.qs.isSecret);
  const editing = {
    id,
    title: HINT,
    placeholder: HINT,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setValue({ value: target.value }),
  };

  // Secrecy is tested before the type, so a secret that isn't text is masked too: an object with
  // `a` set to 1 is put into the password input as {"a":1}. `JSON.stringify` returns undefined for
  // undefined, and the fallback keeps the input's value a string, as a controlled input needs.
  if (isSecret) {
    return (
      <input
        {...editing}
        type="password"
        className="form-control"
        autoComplete="off"
        value={typeof value === 'string' ? value : (JSON.stringify(value) ?? '')}
        // The stored text is encrypted: typing must replace it, since adding to it would spoil it.
        onFocus={({ target }) => target.select()}
      />
    );
  }
  // Typing yields a string whatever was there before, so a number, boolean or object is not
  // offered for editing and keeps its type.
  if (typeof value !== 'string') return <ReadOnlyValue id={id} value={value} />;
  // A plain field: the markdown editor would store a key such as "a_b" as "a\_b".
  return (
    <textarea
      {...editing}
      className="orvel-growing-text form-control"
      spellCheck={false}
      value={value}
    />
  );
}

/**
 * Objects and arrays are printed as indented JSON, other values in an input. The test for a truthy
 * value is needed because `typeof null` is `object` as well. `String` keeps falsy values visible:
 * 0 is shown as 0 and false as false.
 */
function ReadOnlyValue({ id, value }: { id: string; value: unknown }) {
  return (
    <>
      {value && typeof value === 'object' ? (
        <pre className="orvel-code-block" {...SCROLLABLE}>
          {JSON.stringify(value, null, 2)}
        </pre>
      ) : (
        <input id={id} className="form-control" title={HINT} value={String(value ?? '')} readOnly />
      )}
      <div className="form-text">
        This {typeof (value ?? null)} value is read-only here — use Copy Value to copy it.
      </div>
    </>
  );
}

/** The host copies the saved value, so that a secret never passes through the window. */
function CopyValueButton({ doc }: VariableProps) {
  // Undefined means that no outcome is on show, and the button then has its clipboard icon.
  const [outcome, setOutcome] = useState<{ copied: boolean }>();
  // A new outcome reruns the effect. The cleanup first stops the timer of the former one, so the
  // newer icon stays for its full 1500 ms instead of vanishing early. The cleanup also stops the
  // timer when the button is removed.
  useEffect(() => {
    if (!outcome) return;
    const timer = setTimeout(() => setOutcome(undefined), OUTCOME_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [outcome]);

  async function copy(): Promise<void> {
    try {
      const variable = { persistentVarId: doc.persistentVarId, groupId: doc.table.groupId };
      setOutcome(await hostShellContract.tools.copyVariableToClipboard(variable));
    } catch (error) {
      // A call that fails ends in the same warning icon as an answer with `copied` false; the
      // reason is found in the console alone.
      console.error('Failed to copy variable value', error);
      setOutcome({ copied: false });
    }
  }

  const outcomeIcon = outcome?.copied
    ? 'bi-check-lg text-success'
    : 'bi-exclamation-triangle-fill text-danger';
  return (
    <ActionButton
      label="Copy Value"
      icon={outcome ? outcomeIcon : 'bi-clipboard'}
      title="Copy value to clipboard"
      onClick={copy}
    />
  );
}
