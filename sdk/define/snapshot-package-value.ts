export interface SnapshotOptions {
  /** Writes a property whose value is missing as null, instead of leaving it out. */
  undefinedFieldsAsNull?: boolean;
}

/** A deep copy of what can leave a package, or a type error that names the path of what can't. */
export function snapshotPackageValue(value: unknown, options: SnapshotOptions = {}): unknown {
  const ancestors = new Set<object>();
  return copy(value, 'value');

  function copy(item: unknown, path: string): unknown {
    if (item === undefined || item === null) return null;
    if (typeof item === 'string' || typeof item === 'boolean') return item;
    if (typeof item === 'number') {
      if (Number.isFinite(item)) return item;
      throw new TypeError(`${path} is ${item}; only finite numbers can be sent`);
    }
    if (typeof item !== 'object') throw unsendable(path, `a ${typeof item}`);
    if (isDate(item)) {
      if (Number.isNaN(item.getTime())) throw unsendable(path, 'an invalid Date');
      return new Date(item.getTime());
    }
    if (isBytes(item)) return new Uint8Array(item);

    if (ancestors.has(item)) throw new TypeError(`${path} contains itself; cycles can't be sent`);
    ancestors.add(item);
    const container = Array.isArray(item)
      ? Array.from(item, (element, index) => copy(element, `${path}[${index}]`))
      : copyRecord(item, path);
    ancestors.delete(item);
    return container;
  }

  function copyRecord(record: object, path: string): object {
    if (kindOf(record) !== 'Object') throw unsendable(path, `a ${kindOf(record)}`);
    // `fromEntries` defines each property, so "__proto__" stays an ordinary key.
    return Object.fromEntries(
      Object.entries(record)
        .filter(([, member]) => member !== undefined || options.undefinedFieldsAsNull)
        .map(([key, member]) => [key, copy(member, `${path}.${key}`)]),
    );
  }
}

/** Copies an argument that may be left out: a missing one stays missing. */
export function snapshotUnlessMissing(value: unknown): unknown {
  return value === undefined ? undefined : snapshotPackageValue(value);
}

function isDate(value: object): value is Date {
  return kindOf(value) === 'Date';
}

function isBytes(value: object): value is Uint8Array {
  return kindOf(value) === 'Uint8Array';
}

function kindOf(value: object): string {
  return Object.prototype.toString.call(value).slice('[object '.length, -1);
}

function unsendable(path: string, what: string): TypeError {
  return new TypeError(`${path} is ${what}, which can't be sent`);
}
