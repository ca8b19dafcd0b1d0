// Runs before the script of a sandboxed worker. That script hands a package the platform's own
// objects, as it could in a browser, but Node's carry doors to its internals. These are shut here.
const { inspect, types } = process.getBuiltinModule('node:util');
const { Serializer, Deserializer } = process.getBuiltinModule('node:v8');
const platformClone = structuredClone;

globalThis.structuredClone = cloneData;

// An object that describes itself is lent the inspector, which looks into proxies and weak maps.
inspect.defaultOptions.customInspect = false;

const classes = [URL, URLSearchParams, AbortController, AbortSignal, Event, EventTarget];
const searchParamsIterator = Object.getPrototypeOf(new URLSearchParams().entries());
for (const owner of [...classes.flatMap((each) => [each, each.prototype]), searchParamsIterator]) {
  for (const key of Object.getOwnPropertySymbols(owner)) {
    if (/inspect|transfer|messaging/i.test(key.description ?? '')) delete owner[key];
  }
}

// The time zone is read from files at the first use of local time. Later the worker can open none.
new Date().getTimezoneOffset();

// A package has no blobs, and Node takes any object for one and hands its members to native code.
Reflect.deleteProperty(URL, 'createObjectURL');
Reflect.deleteProperty(URL, 'revokeObjectURL');

// No global leads to these, so the sandbox's freeze misses them, but a package's objects do.
Object.freeze(searchParamsIterator);
Object.freeze(CustomEvent.prototype);
Object.freeze(WeakRef.prototype);
Object.freeze(listenerPrototype());

/** The prototype of the records in which every event target of the process keeps its listeners. */
function listenerPrototype(): object | undefined {
  const target = new EventTarget();
  target.addEventListener('sample', () => {});
  const key = Object.getOwnPropertySymbols(target).find((each) => each.description === 'kEvents');
  return key && Object.getPrototypeOf(Reflect.get(target, key).get('sample').next);
}

/**
 * Node's own clone lets an object name the internal class that its copy is to be, such as a file
 * handle, and from that a package gets to every file. This one knows only the language's types.
 */
function cloneData<Value>(value: Value, options?: { transfer?: Iterable<unknown> }): Value {
  const buffers = [...(options?.transfer ?? [])];
  if (!buffers.every(types.isArrayBuffer))
    throw cloneError('Only an ArrayBuffer can be transferred');
  const serializer = Object.assign(new Serializer(), { _getDataCloneError: cloneError });
  serializer.writeHeader();
  serializer.writeValue(value);
  const deserializer = new Deserializer(serializer.releaseBuffer());
  deserializer.readHeader();
  if (buffers.length > 0) platformClone(null, { transfer: buffers }); // detaches them
  return deserializer.readValue();
}

function cloneError(message: string): Error {
  return new DOMException(message, 'DataCloneError');
}
