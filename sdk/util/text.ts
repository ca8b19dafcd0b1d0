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
