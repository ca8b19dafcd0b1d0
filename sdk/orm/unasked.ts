import type { SaveOptions } from './types';

// Whoever writes a synchronised row in the host says who decided it: one of these goes with every save
// and every delete.

/** For what carries out a decision that somebody has just made: a person, an app or an agent. */
export const ASKED: Readonly<SaveOptions> = {};

/**
 * For what the program writes by itself. Dated just after the version that it replaces, it yields to
 * every decision of a person that has not reached this device yet.
 */
export const UNASKED: Readonly<SaveOptions> = { writtenAt: 1 };

/**
 * The same for what this device notes in case nobody knows it. Of two such new rows the older stands; one that is
 * there already is brought up to date.
 */
export const AS_FIRST_NOTE: Readonly<SaveOptions> = {
  ...UNASKED,
  restoreIfDeleted: true,
  weakInsert: true,
};

/** The same for a version that only takes another form. Over a weak row it stays weak. */
export const SAME_VERSION: Readonly<SaveOptions> = { writtenAt: 0 };
