// Names that are never members: the map would be taken for a promise, or turned into text.
const NEVER_MEMBERS = new Set(['then', 'toJSON', 'toString', 'valueOf', 'constructor']);

/** A read-only map in which every name gives a member, made on first use and kept. */
export function lazyMembers<Member>(
  createMember: (name: string) => Member,
): Readonly<Record<string, Member>> {
  const membersByName = new Map<string, Member>();
  return new Proxy(
    {},
    {
      get(_target, name) {
        if (typeof name !== 'string' || NEVER_MEMBERS.has(name)) return undefined;
        if (!membersByName.has(name)) membersByName.set(name, createMember(name));
        return membersByName.get(name);
      },
      set: () => false,
      defineProperty: () => false,
      deleteProperty: () => false,
    },
  );
}
