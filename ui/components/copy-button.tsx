import { useCopied } from '../base/hooks/use-copied';

export interface CopyButtonProps {
  text: string;
  label?: string;
  className?: string;
}

/** Puts the text on the clipboard, and reads "Copied" for a moment. */
export function CopyButton({
  text,
  label = 'Copy',
  className = 'btn btn-outline-secondary',
}: CopyButtonProps) {
  const [isCopied, copy] = useCopied();
  return (
    <button type="button" className={className} aria-live="polite" onClick={() => copy(text)}>
      {isCopied ? 'Copied' : label}
    </button>
  );
}
