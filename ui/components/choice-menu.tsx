import { useRef } from 'react';
import { Icon } from './icon';

export interface MenuChoice<Id> {
  id: Id;
  name: string;
  iconClassName?: string;
  description?: string;
  isDisabled?: boolean;
}

export interface ChoiceMenuProps<Id> {
  /** What is chosen, such as "Role:". Needed by assistive technology where only a text beside the button tells it. */
  label?: string;
  /** The button's text, which tells what is chosen now. */
  text: string;
  choices: readonly MenuChoice<Id>[];
  chosenId: string | number;
  disabled?: boolean;
  onChoose(id: Id): unknown;
}

/**
 * A setting's small button, with a menu of what it can be. For what is saved at once, take this and no `<select>`: there,
 * each arrow key chooses, also for somebody who only listens to the choices.
 */
export function ChoiceMenu<Id extends string | number>(props: ChoiceMenuProps<Id>) {
  const { label, text, choices, chosenId, disabled, onChoose } = props;
  const toggle = useRef<HTMLButtonElement>(null);

  function choose(id: Id): void {
    toggle.current?.focus(); // or it would go with the menu
    if (id !== chosenId) onChoose(id);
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
        aria-label={label && `${label} ${text}`}
        disabled={disabled}
      >
        {text}
      </button>
      <ul className="dropdown-menu shadow" style={{ maxWidth: 'min(22rem, 100vw - 3rem)' }}>
        {choices.map(({ id, name, iconClassName, description, isDisabled }) => (
          <li key={id}>
            <button
              type="button"
              className="dropdown-item d-flex gap-2 text-wrap"
              disabled={isDisabled}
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
