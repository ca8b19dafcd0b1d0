import { useState } from 'react';
import { copyToClipboard } from '../../sdk/util/copy-to-clipboard';

export interface CopyButtonProps {
  text: string;
  label?: string;
  className?: string;
}

const COPIED_MS = 1500;

/** Puts the text on the clipboard, and reads "Copied" for a moment. */
export function CopyButton({
  text,
  label = 'Copy',
  className = 'btn btn-outline-secondary',
}: CopyButtonProps) {
  const [isCopied, setIsCopied] = useState(false);

  async function copy(): Promise<void> {
    await copyToClipboard(text);
    setIsCopied(true);
    setTimeout(() => setIsCopied(false), COPIED_MS);
  }

  return (
    <button type="button" className={className} aria-live="polite" onClick={() => void copy()}>
      {isCopied ? 'Copied' : label}
    </button>
  );
}
