import { errorMessage } from '../../sdk/util/errors';

/** Plain sentences for failures of calls to the host, whose own words packages rely on. */
const SENTENCES: [RegExp, string][] = [
  [
    /Host connection for \S+ v\d+ was lost or replaced|socket has been disconnected/,
    'The connection to Orvel was lost before it answered. Check whether it was done before you try again.',
  ],
  [
    /Timed out waiting for host contract transport after \d+ms/,
    'There is no connection to Orvel at the moment. Try again shortly.',
  ],
  [
    /Permission denied: Tool requires [^,]+, but the current user has [^(]+\(\d+\)\./,
    'You have no role in this group that allows it.',
  ],
  [
    /Write not authorized: \S+ \S+ isn't a Writer in the group/,
    'You cannot change anything in this group.',
  ],
  [/UNIQUE constraint failed: PersistentVars\.name/, 'There is already a variable with this name.'],
  // An app's own files have names that nobody has given.
  [
    /all of "\S+\.bundle\.js" \(missing chunk \S+\)\. Connect one that has opened it/,
    'all of this app. Connect one that has opened it.',
  ],
];

/** A failure's text as a person at the window should read it. */
export function plainFailure(failure: unknown): string {
  return SENTENCES.reduce(
    (text, [words, sentence]) => text.replace(words, sentence),
    errorMessage(failure),
  );
}
