import { useObservable } from '../base/hooks/use-observable';
import { LAYOUT_CHOICES, selectedRootLayoutId, setRootLayout } from '../shell-state/layout-choice';
import { DropdownToggle } from './dropdown-toggle';
import { Icon } from './icon';

export function LayoutPicker() {
  const [chosenId] = useObservable(selectedRootLayoutId);
  const chosen = LAYOUT_CHOICES.find(({ id }) => id === chosenId);
  return (
    <div className="dropdown">
      <DropdownToggle offset="0,6">Layout: {chosen?.name ?? String(chosenId)}</DropdownToggle>
      <ul className="dropdown-menu shadow" style={{ width: 'min(22rem, 100vw - 3rem)' }}>
        {LAYOUT_CHOICES.map(({ id, name, description, iconClassName }) => (
          <li key={id}>
            <button
              type="button"
              className="dropdown-item d-flex gap-2 py-2 text-wrap"
              onClick={() => setRootLayout(id)}
            >
              <Icon name={iconClassName} className="text-body-secondary" />
              <span>
                {name} {id === chosenId && '✓'}
                <small className="d-block text-body-secondary">{description}</small>
              </span>
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
