import { useRef } from 'react';
import { Icon } from './icon';

export interface MenuChoice<Id> {
  id: Id;
  name: string;
  iconClassName?: string;
  description?: string;
}

export interface ChoiceMenuProps<Id> {
  /** The button's text, which tells what is chosen now. */
  text: string;
  choices: readonly MenuChoice<Id>[];
  chosenId: string;
  onChoose(id: Id): unknown;
}

/** A setting's small button, with a menu of what it can be. */
export function ChoiceMenu<Id extends string>(props: ChoiceMenuProps<Id>) {
  const { text, choices, chosenId, onChoose } = props;
  const toggle = useRef<HTMLButtonElement>(null);

  function choose(id: Id): void {
    toggle.current?.focus(); // or it would go with the menu
    onChoose(id);
  }

  return (
    <div className="dropdown">
      <button
        ref={toggle}
        type="button"
        className="btn btn-sm orvel-apps-ghost dropdown-toggle"
        data-bs-toggle="dropdown"
        data-bs-offset="0,6"
        aria-expanded="false"
      >
        {text}
      </button>
      <ul className="dropdown-menu shadow" style={{ maxWidth: 'min(22rem, 100vw - 3rem)' }}>
        {choices.map(({ id, name, iconClassName, description }) => (
          <li key={id}>
            <button
              type="button"
              className="dropdown-item d-flex gap-2 text-wrap"
              onClick={() => choose(id)}
            >
              <Icon name={iconClassName} className="text-body-secondary" />
              <span>
                {name} {id === chosenId && '✓'}
                {description && (
                  <small className="d-block text-body-secondary">{description}</small>
                )}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
