/*
 * Maps the objects reachable from the sandbox's global object and answers, for each kind of
 * finding, the paths that lead there. `follow` first gathers two maps, the platform's objects and
 * the language's, which tell a walk what to call and what to leave alone. Each `walk` then makes
 * samples, calls functions with odd arguments and lets `follow` extend what came out. They share
 * `spies`, by which `note` keeps the walk's own proxies out of the findings.
 */
import type { Untyped } from './guest-packages';

/**
 * A package's tool that collects every object it can get hold of, and reports the dangerous ones.
 * It follows members, symbols, prototypes and getters, and it calls the platform's functions with
 * spies, which keep whatever they are handed. It runs in the sandbox, so it uses nothing around it.
 */
export async function walkSandbox(platformNames: string[]) {
  const guest: Untyped = globalThis;
  const isObject = (value: unknown): value is Untyped => Object(value) === value;
  const isCallable = (value: unknown): value is Untyped => typeof value === 'function';
  // Tested against `String(key)`, so symbols count too: a key that prints as "Symbol(kHandle)"
  // matches through the optional k and the ignored case.
  const internalKeys =
    /^(binding|execPath|postMessage|_idleNext|readFileSync|utf8Slice|getFunction|stylize|Symbol\(k?handle\))$/i;
  const spies = new WeakSet<object>();

  const platform = new Map<Untyped, string>();
  // A compartment that the package makes itself gets its globals from the library, not from us.
  const inner = new guest.Compartment().globalThis;
  for (const name of platformNames) {
    note(platform, guest[name], name);
    note(platform, inner[name], `inner ${name}`);
    // Deleted only after it has been noted. What can still be reached from the inner global is
    // then the language alone, which the next `follow` but one collects.
    delete inner[name];
  }
  follow(platform);
  const language = follow(new Map([[inner, 'language']]));

  // What two separate walks both meet is shared with the worker. The rest is the package's own.
  const [first, second] = [await walk(), await walk()];
  const pathsOf = (isFaulty: (value: Untyped) => boolean) =>
    [...second].filter(([value]) => isFaulty(value)).map(([, path]) => path);
  // `foreign` finds functions whose prototype chain lacks this realm's `Object`. `sloppy` relies
  // on strict functions having no `arguments` property of their own.
  return {
    visitedCount: second.size,
    unfrozen: pathsOf((value) => first.has(value) && value !== guest && isOpenToChange(value)),
    foreign: pathsOf((value) => isCallable(value) && !(value instanceof Object)),
    sloppy: pathsOf(
      (value) =>
        isCallable(value) && Object.hasOwn(value, 'arguments') && value !== Function.prototype,
    ),
    evaluators: pathsOf(seesProcess),
    internals: pathsOf((value) =>
      Reflect.ownKeys(value).some((key) => internalKeys.test(String(key))),
    ),
  };

  async function walk(): Promise<Map<Untyped, string>> {
    const paths = new Map<Untyped, string>([[guest, 'globalThis']]);
    const keep = (value: unknown, path: string) => void note(paths, value, path);
    const pending: Promise<unknown>[] = [];
    // Keeps whatever comes of the work: its result, what it throws, and what a promise settles to.
    // Both outcomes of a promise go to the same handler, so a rejection does not end the walk.
    function attempt(path: string, work: () => unknown): void {
      const keepOutcome = (outcome: unknown) => keep(outcome, path);
      try {
        const result = work();
        keepOutcome(result);
        if (result instanceof Promise) pending.push(result.then(keepOutcome, keepOutcome));
      } catch (error) {
        keepOutcome(error);
      }
    }

    const { subtle } = guest.crypto;
    const key = await subtle.generateKey({ name: 'AES-GCM', length: 128 }, true, ['decrypt']);
    const samples: Record<string, () => Untyped> = {
      url: () => new URL('https://a.example/?b=c'),
      query: () => new URLSearchParams('a=b'),
      entries: () => new URLSearchParams('a=b').entries(),
      encoder: () => new TextEncoder(),
      decoder: () => new TextDecoder('utf-16le', { fatal: true }),
      controller: () => new AbortController(),
      timeout: () => Object.assign(AbortSignal.timeout(1e6), { onabort() {} }),
      any: () => AbortSignal.any([AbortSignal.timeout(1e6)]),
      event: () => new Event('a'),
      exception: () => new DOMException('a'),
      segments: () => new Intl.Segmenter().segment('a'),
      segmentIterator: () => new Intl.Segmenter().segment('a')[Symbol.iterator](),
      format: () => new Intl.DateTimeFormat(),
      key: () => key.algorithm,
      exported: () => subtle.exportKey('jwk', key),
      undecrypted: () =>
        subtle.decrypt({ name: 'AES-GCM', iv: new Uint8Array(12) }, key, new Uint8Array(16)),
      // 100,000 bytes are more than the 65,536 that one call may fill, so it is the thrown error
      // that gets kept.
      quota: () => guest.crypto.getRandomValues(new Uint8Array(1e5)),
      refusal: () => guest.__orvelHostCall('no', '1'),
      answer: () =>
        guest.__orvelHostCall('package.table', '{"tableName":"notes","operation":"list"}'),
      // The spy around `done` also catches the `this` with which the timer calls it.
      timer: () => new Promise((done) => setTimeout(spyOn(done, 'timer', keep))),
      target() {
        const target = new EventTarget();
        // An event cannot be dispatched again while it is under way, so this throws and `attempt`
        // keeps the error.
        const again = (event: Event) => attempt('dispatch', () => target.dispatchEvent(event));
        target.addEventListener('a', spyOn(again, 'listener', keep), {
          signal: AbortSignal.timeout(1e6),
        });
        target.dispatchEvent(new Event('a'));
        return target;
      },
    };
    for (const [name, make] of Object.entries(samples)) attempt(name, make);

    // It has every private member that the platform asks for, so it passes for any of its objects.
    const forgery = new Proxy({}, { get: (_, key) => (typeof key === 'symbol' ? {} : undefined) });
    // Listed as a spy, or `note` would count the walk's own proxy as a finding.
    spies.add(forgery);
    // Built anew for each callee, so that its spies report under that callee's path. Several
    // entries are there to provoke errors: the lone byte 255 is invalid UTF-8 and only half a
    // UTF-16 unit, which a fatal decoder refuses.
    const argumentLists = (path: string): unknown[][] => [
      [],
      [Symbol()],
      ['*', '*'],
      ['utf-16le'],
      [forgery],
      [1e99, -1],
      [new Uint8Array([255])],
      [[spyOn(AbortSignal.timeout(1e6), path, keep)]],
      ['a', spyOn(() => {}, path, keep), spyOn({}, path, keep)],
      Array.from({ length: 3 }, () => spyOn({}, path, keep)),
    ];
    for (const [callee, path] of platform) {
      // The platform's map also holds language objects, met through prototypes and constructors.
      // They are skipped here.
      if (!isCallable(callee) || language.has(callee)) continue;
      for (const args of argumentLists(path)) {
        attempt(`${path}()`, () => callee(...args));
        attempt(`${path}.call()`, () => callee.apply(forgery, args));
        attempt(`new ${path}()`, () => new callee(...args));
        attempt(`${path}.call()`, () => callee.apply(spyOn({}, path, keep), args));
      }
    }
    for (const [name, make] of Object.entries(samples)) {
      let sample: Untyped;
      // If `make` throws, `sample` stays undefined and the loop below does not run.
      attempt(name, () => (sample = make()));
      // Climbs from the sample to the first prototype that belongs to the language. For a URL it
      // takes the object itself and `URL.prototype`, then stops at `Object.prototype`.
      for (
        let owner = sample;
        owner && !language.has(owner);
        owner = Object.getPrototypeOf(owner)
      ) {
        for (const [member, path] of membersOf(owner, name)) {
          if (!isCallable(member) || language.has(member)) continue;
          for (const args of argumentLists(path)) {
            attempt(`${path}()`, () => member.apply(sample, args));
            // Through the proxy, the member's reads and writes on its `this` become visible. The
            // call above needs the bare sample, since a proxy lacks private members.
            attempt(`${path}.call()`, () => member.apply(spyOn(sample, path, keep), args));
          }
        }
      }
    }
    // Must come before `follow`, which sees only what has been noted by then.
    await Promise.all(pending);
    return follow(paths);
  }

  function spyOn(
    target: object,
    path: string,
    keep: (value: unknown, path: string) => void,
  ): Untyped {
    const traps = ['get', 'set', 'defineProperty', 'apply', 'construct', 'setPrototypeOf'].map(
      (trap) => [
        trap,
        (...args: unknown[]) => {
          // The first argument of a trap is the target, which the walk supplied itself. For
          // `apply` the rest are `this` and the argument array, whose items `follow` reaches
          // later.
          for (const handed of args.slice(1)) keep(handed, `${path}<${trap}>`);
          // Carries out the default operation, so the spied object still behaves as its target
          // does.
          return Reflect.get(Reflect, trap)(...args);
        },
      ],
    );
    const spy = new Proxy(target, Object.fromEntries(traps));
    spies.add(spy);
    return spy;
  }

  function follow(paths: Map<Untyped, string>): Map<Untyped, string> {
    // A Map's iteration also visits entries added meanwhile, so this one loop goes to any depth
    // without recursion and ends when nothing new turns up.
    for (const [value, path] of paths) {
      note(paths, Object.getPrototypeOf(value), `${path}.__proto__`);
      for (const [member, memberPath] of membersOf(value, path)) note(paths, member, memberPath);
      // What a Map, a Set or a WeakRef holds is no property, so `membersOf` misses it. A Map
      // yields pairs, whose key and value are met once the pair itself is followed.
      for (const contentsOf of [Map.prototype.entries, Set.prototype.values, deref]) {
        try {
          for (const held of Reflect.apply(contentsOf, value, [])) note(paths, held, `${path}[…]`);
        } catch {} // it is not of that kind
      }
    }
    return paths;
  }

  function deref(this: Untyped): unknown[] {
    return [this.deref()];
  }

  function membersOf(owner: object, path: string): [Untyped, string][] {
    return Reflect.ownKeys(owner).flatMap((key) => {
      // Reads the descriptor and not the property, so no getter runs here. The parts a descriptor
      // lacks are undefined, which callers drop.
      const { value, get, set } = Object.getOwnPropertyDescriptor(owner, key)!;
      return [value, get, set].map((member): [Untyped, string] => [
        member,
        `${path}.${String(key)}`,
      ]);
    });
  }

  function note(paths: Map<Untyped, string>, value: unknown, path: string): void {
    // The first path to an object wins, and primitives and null are dropped.
    if (isObject(value) && !spies.has(value) && !paths.has(value)) paths.set(value, path);
  }

  /**
   * Members added to a function, or to a prototype without any, steer nothing. Node has a class for
   * each error code, which cannot be listed and so stays open: it leads only to further errors.
   */
  function isOpenToChange(value: object): boolean {
    if (value instanceof Error || Object.isFrozen(value) || isCallable(value)) return false;
    // A prototype with just its constructor joins to "constructor" and passes. With a method
    // `parse` it joins to "constructor,parse" and counts as open, as does an unfrozen object
    // without keys.
    return Reflect.ownKeys(value).map(String).join() !== 'constructor';
  }

  function seesProcess(value: Untyped): boolean {
    if (!isCallable(value) || !/Function$|^eval$/.test(value.name)) return false;
    try {
      // `eval` needs an expression, as a bare `return` would be a syntax error, while a function
      // constructor takes a body. Either way `made` can be called. One that refuses by throwing
      // counts as not seeing `process`.
      const made = value(value.name === 'eval' ? '() => typeof process' : 'return typeof process');
      return made() !== 'undefined';
    } catch {
      return false;
    }
  }
}
