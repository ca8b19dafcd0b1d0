import type { SaveOptions } from './types';

/**
 * For what the program writes by itself. Dated just after the version that it replaces, it yields to
 * every decision of a person that has not reached this device yet.
 */
export const UNASKED: Readonly<SaveOptions> = { writtenAt: 1 };

/** The same for a version that only takes another form. Over a weak row it stays weak. */
export const SAME_VERSION: Readonly<SaveOptions> = { writtenAt: 0 };
