/*
 * Gives the desktop a function that builds a context menu from what was clicked. Text, image and
 * link each contribute a group of items, which is empty where it does not apply. One target can
 * fill several groups, as an image inside a link does.
 */
import { getDesktop } from '../desktop/current';
import type { ContextTarget, DesktopWindow, MenuItem } from '../desktop/types';
import { showFailure } from './boxes';

export function setupContextMenu(): void {
  // Empty groups are dropped before the separators are added, so none stands at an end or beside
  // another. Selected text in a link gives Copy, a separator and Copy Link.
  getDesktop().menu.setContextMenu((target) =>
    [textItems(target), imageItems(target), linkItems(target)]
      .filter((group) => group.length > 0)
      .flatMap((group, index): MenuItem[] => (index > 0 ? ['separator', ...group] : group)),
  );
}

function textItems({ isEditable, hasSelection }: ContextTarget): MenuItem[] {
  // Plain text offers Copy only for a selection. An editable field keeps its four items in place
  // and disables Cut and Copy instead.
  if (!isEditable) return hasSelection ? [{ role: 'copy' }] : [];
  return [
    { role: 'cut', isDisabled: !hasSelection },
    { role: 'copy', isDisabled: !hasSelection },
    { role: 'paste' },
    { role: 'selectAll' },
  ];
}

function imageItems({ imageUrl }: ContextTarget): MenuItem[] {
  if (!imageUrl) return [];
  return [{ label: 'Save Image', click: (_item, window) => saveImage(window, imageUrl) }];
}

function linkItems({ linkUrl }: ContextTarget): MenuItem[] {
  if (!linkUrl) return [];
  return [{ label: 'Copy Link', click: () => getDesktop().clipboard.write(linkUrl) }];
}

async function saveImage(window: DesktopWindow, url: string): Promise<void> {
  try {
    // The window's answer is shown as the detail; a rejection becomes an error box.
    const detail = await window.saveImage(url);
    const message = 'The image has been saved';
    await getDesktop().dialog.message({ type: 'info', title: 'Image Saved', message, detail });
  } catch (error) {
    await showFailure('Failed to save the image', error);
  }
}
