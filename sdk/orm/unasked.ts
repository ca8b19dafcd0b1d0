import type { SaveOptions } from './types';

// Says who decided a write to a synchronised row. In the host, one of these goes with every save and every delete:
// mostly `ASKED` or `UNASKED`. The last two are for rare cases of `UNASKED`.

/** A person, an app or an agent has just decided it. It is dated now, and overrules what was there. */
export const ASKED: Readonly<SaveOptions> = {};

/**
 * The program writes it by itself. Dated just after the version that it replaces, it yields to every
 * decision of a person that has not reached this device yet.
 */
export const UNASKED: Readonly<SaveOptions> = { writtenAt: 1 };

/**
 * The program notes something that other devices may have noted before, such as a person whom it meets. A
 * new row yields to theirs; one that is here already is brought up to date, as by `UNASKED`.
 */
export const AS_FIRST_NOTE: Readonly<SaveOptions> = {
  ...UNASKED,
  restoreIfDeleted: true,
  weakInsert: true,
};

/**
 * The program stores the same content in another form, such as a secret that is encrypted anew. A row that
 * yielded to those of other devices still does.
 */
export const SAME_VERSION: Readonly<SaveOptions> = { writtenAt: 0 };

/** Whether a person, an app or an agent has decided it. */
export function isAsked({ writtenAt }: SaveOptions): boolean {
  return writtenAt === undefined;
}
