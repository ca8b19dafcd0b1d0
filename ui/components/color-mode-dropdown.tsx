/*
 * Shows the stored color mode in a menu button and writes the user's choice back to the same
 * observable, which then updates the button.
 */
import {
  type ColorModePreference,
  colorModePreference,
} from '../../sdk/data/settings/app-settings';
import { colorModeLoaded } from '../base/color-mode';
import { useObservable } from '../base/hooks/use-observable';
import { ChoiceMenu } from './choice-menu';

const DARK = { id: 'dark', name: 'Dark', iconClassName: 'bi-moon-stars' } as const;
const CHOICES = [
  { id: 'auto', name: 'Auto', iconClassName: 'bi-circle-half' },
  { id: 'light', name: 'Light', iconClassName: 'bi-sun' },
  DARK,
] as const;

export function ColorModeDropdown() {
  const [stored] = useObservable(colorModePreference);
  // A stored value that matches no choice shows as Dark.
  const { id, name } = CHOICES.find((choice) => choice.id === stored) ?? DARK;
  return (
    <ChoiceMenu text={`Color Mode: ${name}`} choices={CHOICES} chosenId={id} onChoose={choose} />
  );
}

async function choose(preference: ColorModePreference): Promise<void> {
  // Nothing is written until this resolves, nor if it rejects.
  await colorModeLoaded;
  colorModePreference(preference);
}
