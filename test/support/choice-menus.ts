import type { Locator } from 'playwright-core';

/** Opens the `ChoiceMenu` of this button, and chooses what has that name. */
export async function chooseFrom(menuButton: Locator, name: string): Promise<void> {
  await menuButton.click();
  await openChoice(menuButton, name).click();
}

/** A choice in the open menu. The one that is chosen already has a tick behind its name. */
export function openChoice(menuButton: Locator, name: string): Locator {
  const choices = menuButton.page().locator('.dropdown-menu.show');
  const choice = (text: string) => choices.getByRole('button', { name: text, exact: true });
  return choice(name).or(choice(`${name} ✓`));
}
