/** A round badge for a person. It is decoration: the name stands beside it. */
export function Initials({ name, sizePx }: { name: string | undefined; sizePx?: number }) {
  const style = sizePx ? { width: sizePx, height: sizePx, fontSize: sizePx * 0.38 } : undefined;
  return (
    <span className="orvel-initials" style={style} aria-hidden>
      {initialsOf(name)}
    </span>
  );
}

function initialsOf(name = ''): string {
  // Whole code points: a name that begins with an emoji would show half of it.
  const letters = name
    .trim()
    .split(/\s+/, 2)
    .map((word) => [...word][0] ?? '');
  return letters.join('').toLocaleUpperCase() || '?';
}
