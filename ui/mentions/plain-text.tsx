import { useMemo } from 'react';
import { useGrowingItems } from '../components/lists/growing-list';

/** A part of a long text, as it is drawn. An abridged text with its note fits: nobody would find that further down. */
const PART = /.{1,21000}/gs;

/** A text as it is written, of any length: it draws more as the user nears the end. */
export function PlainText({ text }: { text: string }) {
  const parts = useMemo(() => text.match(PART) ?? [], [text]);
  const { shown, end } = useGrowingItems(parts, 1);
  return (
    <div>
      <div style={{ whiteSpace: 'pre-wrap' }}>{shown.join('')}</div>
      {end}
    </div>
  );
}
