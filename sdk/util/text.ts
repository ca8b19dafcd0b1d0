export function camelCaseToSpaces(text?: string | null): string {
  const spaced = (text ?? '').replace(/([a-z])([A-Z])/g, '$1 $2').replace('_', ' ');
  return spaced.charAt(0).toUpperCase() + spaced.slice(1);
}

export function camelCaseToHyphens(text?: string | null): string {
  return camelCaseToSpaces(text).replaceAll(' ', '-').toLowerCase();
}

export function joinNames(names: readonly string[]): string {
  if (names.length <= 1) return names[0] ?? '';
  return `${names.slice(0, -1).join(', ')} and ${names.at(-1)}`;
}

/** At most `maxLength` characters, and never half of a surrogate pair, which a store would alter. */
export function cutText(text: string, maxLength: number): string {
  return text.slice(0, maxLength).replace(/\p{Surrogate}$/u, '');
}

/** Drops the marks of direction, by which a program can pass itself off as "Invoice exe.pdf". */
export function withoutDirectionMarks(text: string): string {
  return text.replace(/\p{Bidi_Control}/gu, '');
}

/** A text with more in it than blanks. */
export function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** Counts in words: "1 record" and "2 records", or "1 device has" and "2 devices have". */
export function countOf(count: number, singular: string, plural = `${singular}s`): string {
  return `${count} ${count === 1 ? singular : plural}`;
}

/** Writes the digits of every script as "0" to "9": a Persian keyboard types "۷". */
export function withPlainDigits(text: string): string {
  const isDigit = (codePoint: number) => /\p{Nd}/u.test(String.fromCodePoint(codePoint));
  return text.replace(/\p{Nd}/gu, (digit) => {
    let value = 0; // a script's ten digits follow each other
    while (isDigit(Number(digit.codePointAt(0)) - value - 1)) value += 1;
    return String(value % 10);
  });
}
