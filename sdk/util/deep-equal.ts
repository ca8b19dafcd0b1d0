/** Equality by content. The order of members does not count; an absent member that has a key does. */
export function deepEqual(left: unknown, right: unknown): boolean {
  return isEqual(left, right, []);
}

/** The pairs being compared above this one. Meeting one of them again is a cycle on both sides. */
type Ancestors = [object, object][];

function isEqual(left: unknown, right: unknown, ancestors: Ancestors): boolean {
  // `Object.is` adds NaN, which `===` finds unequal to itself; `===` in turn lets 0 equal -0.
  if (left === right || Object.is(left, right)) return true;
  if (typeof left !== 'object' || typeof right !== 'object' || !left || !right) return false;
  // Taking the pair as equal ends the cycle. A real difference still turns up in the comparison of
  // the same pair further up, which is not finished.
  if (ancestors.some((pair) => pair[0] === left && pair[1] === right)) return true;
  ancestors.push([left, right]);
  const result = hasEqualContents(left, right, ancestors);
  ancestors.pop();
  return result;
}

function hasEqualContents(left: object, right: object, ancestors: Ancestors): boolean {
  if (Array.isArray(left) && Array.isArray(right)) {
    if (left.length !== right.length) return false;
    // `every` would skip the holes of a sparse list. `findIndex` visits them as undefined, so a
    // hole differs from a 2 in the same place.
    return left.findIndex((element, index) => !isEqual(element, right[index], ancestors)) === -1;
  }
  if (left instanceof Date && right instanceof Date) {
    return Object.is(left.getTime(), right.getTime());
  }
  if (left instanceof Uint8Array && right instanceof Uint8Array) {
    return left.length === right.length && left.every((byte, index) => byte === right[index]);
  }
  // Keeps `[1]` apart from `{ 0: 1 }`, whose keys and values agree.
  if (kindOf(left) !== kindOf(right)) return false;
  if (left instanceof RegExp || left instanceof Error) return String(left) === String(right);
  // As lists, these are compared in insertion order: a set of 1 and 2 differs from one of 2 and 1.
  // A map gives pairs of key and value.
  if (isCollection(left) && isCollection(right)) return isEqual([...left], [...right], ancestors);

  // With equal counts, finding each left key on the right is enough; no second pass is needed.
  const keys = Object.keys(left);
  return (
    keys.length === Object.keys(right).length &&
    keys.every(
      (key) =>
        Object.hasOwn(right, key) &&
        isEqual(Reflect.get(left, key), Reflect.get(right, key), ancestors),
    )
  );
}

function kindOf(value: object): string {
  return Object.prototype.toString.call(value);
}

function isCollection(value: object): value is Iterable<unknown> {
  return value instanceof Map || value instanceof Set;
}
