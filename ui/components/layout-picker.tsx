/*
 * A menu for choosing the root layout, which follows the stored choice and writes a new one
 * through `setRootLayout`.
 */
import { useObservable } from '../base/hooks/use-observable';
import { LAYOUT_CHOICES, selectedRootLayoutId, setRootLayout } from '../shell-state/layout-choice';
import { ChoiceMenu } from './choice-menu';

export function LayoutPicker() {
  const [chosenId] = useObservable(selectedRootLayoutId);
  // An id that matches no choice is shown itself.
  const name = LAYOUT_CHOICES.find(({ id }) => id === chosenId)?.name ?? chosenId;
  return (
    <ChoiceMenu
      text={`Layout: ${name}`}
      choices={LAYOUT_CHOICES}
      chosenId={chosenId}
      onChoose={setRootLayout}
    />
  );
}
