import { usePromise } from '../../base/hooks/use-promise';

export interface QrCodeProps {
  text: string;
  label: string;
  /** The side of the square, in pixels. */
  size?: number;
}

/** A QR code, black on white in both themes, as cameras expect. A text that none can hold shows nothing. */
export function QrCode({ text, label, size = 200 }: QrCodeProps) {
  const drawing = usePromise(() => draw(text).catch(() => null), undefined, [text]);
  if (drawing === null) return null;
  const side = drawing?.side ?? 1;
  return (
    <svg
      role="img"
      aria-label={label}
      className="bg-white rounded flex-shrink-0"
      width={size}
      height={size}
      viewBox={`0 0 ${side} ${side}`}
    >
      <path d={drawing?.path} fill="#000" />
    </svg>
  );
}

async function draw(text: string): Promise<{ side: number; path: string }> {
  const { encodeQR } = await import('qr');
  // A screen is neither torn nor stained, and less correction makes the squares larger.
  const rows = encodeQR(text, 'raw', { ecc: 'low', border: 3 });
  const squares = rows.flatMap((row, y) =>
    row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : '')),
  );
  return { side: rows.length, path: squares.join('') };
}
