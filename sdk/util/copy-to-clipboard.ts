import { platform } from './platform';

/** Whether the text reached the system clipboard. Never fails. */
export async function copyToClipboard(text: string): Promise<boolean> {
  try {
    const clipboard = platform.navigator?.clipboard;
    if (!clipboard?.writeText) return copyThroughSelection(text);
    await clipboard.writeText(text);
    return true;
  } catch (error) {
    console.error('Failed to copy to clipboard:', error);
    return false;
  }
}

/** A page that is no secure context has no clipboard, but may still copy what is selected. */
function copyThroughSelection(text: string): boolean {
  const { document } = platform;
  if (!document) return false;
  const field = document.createElement('textarea');
  field.value = text;
  field.style.position = 'fixed';
  field.style.opacity = '0';
  document.body.append(field);
  try {
    field.select();
    return document.execCommand('copy');
  } finally {
    field.remove();
  }
}
