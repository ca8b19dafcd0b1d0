import { useState } from 'react';
import { copyToClipboard } from '../../../sdk/util/copy-to-clipboard';

/** Copies a text, and says for a moment that it did. A copy that fails changes nothing. */
export function useCopied(shownMs = 1500): [isCopied: boolean, copy: (text: string) => void] {
  const [isCopied, setIsCopied] = useState(false);
  async function copy(text: string): Promise<void> {
    if (!(await copyToClipboard(text))) return;
    setIsCopied(true);
    setTimeout(() => setIsCopied(false), shownMs);
  }
  return [isCopied, (text) => void copy(text)];
}
