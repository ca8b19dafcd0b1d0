/** JSON with every object's members in key order: equal values give equal texts to hash or sign. */
export function stableStringify(value: unknown): string {
  return write(value, []) ?? 'null';
}

function write(given: unknown, ancestors: object[]): string | undefined {
  const value = hasOwnJSONForm(given) ? given.toJSON() : given;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  if (ancestors.includes(value)) throw new TypeError('Converting circular structure to JSON');
  ancestors.push(value);
  const text = Array.isArray(value) ? writeList(value, ancestors) : writeMembers(value, ancestors);
  ancestors.pop();
  return text;
}

function hasOwnJSONForm(value: unknown): value is { toJSON(): unknown } {
  return (
    typeof value === 'object' &&
    value !== null &&
    'toJSON' in value &&
    typeof value.toJSON === 'function'
  );
}

function writeList(list: unknown[], ancestors: object[]): string {
  return `[${Array.from(list, (element) => write(element, ancestors) ?? 'null').join(',')}]`;
}

// Written by hand: a sorted copy would not do, as objects list keys like "9" and "10" by number.
function writeMembers(members: object, ancestors: object[]): string {
  const texts: string[] = [];
  for (const key of Object.keys(members).sort()) {
    const text = write(Reflect.get(members, key), ancestors);
    if (text !== undefined) texts.push(`${JSON.stringify(key)}:${text}`);
  }
  return `{${texts.join(',')}}`;
}
