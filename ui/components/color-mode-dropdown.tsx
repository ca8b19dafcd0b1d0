import { type ColorModePreference, colorModeLoaded, colorModePreference } from '../base/color-mode';
import { useObservable } from '../base/hooks/use-observable';
import { DropdownToggle } from './dropdown-toggle';

const DARK = { preference: 'dark', label: 'Dark', icon: 'bi-moon-stars' } as const;
const CHOICES: readonly { preference: ColorModePreference; label: string; icon: string }[] = [
  { preference: 'auto', label: 'Auto', icon: 'bi-circle-half' },
  { preference: 'light', label: 'Light', icon: 'bi-sun' },
  DARK,
];

export function ColorModeDropdown() {
  const [stored] = useObservable(colorModePreference);
  const current = CHOICES.find(({ preference }) => preference === stored) ?? DARK;
  return (
    <div className="dropdown">
      <DropdownToggle offset="0,6">Color Mode: {current.label}</DropdownToggle>
      <ul className="dropdown-menu shadow">
        {CHOICES.map((choice) => (
          <li key={choice.preference}>
            <button
              type="button"
              className="dropdown-item d-flex gap-2"
              onClick={() => void choose(choice.preference)}
            >
              <i className={`bi ${choice.icon} text-body-secondary`} aria-hidden />
              {choice.label}
              {choice === current && <span className="ms-auto">✓</span>}
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}

async function choose(preference: ColorModePreference): Promise<void> {
  await colorModeLoaded;
  colorModePreference(preference);
}
