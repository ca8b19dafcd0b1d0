import bootstrap from './bootstrap.ts?script';

// Taken once, as parameters: a package can delete its own globals, and inside a compartment every
// look-up of one is slow enough to show in the codec.
const BUILT_INS =
  'Array, Boolean, Date, Error, JSON, Map, Math, Number, Object, Promise, Set, TypeError, WeakMap, WeakSet';

export const GUEST_BOOTSTRAP_SOURCE = `((${BUILT_INS}) => {\n${bootstrap}})(${BUILT_INS});`;
