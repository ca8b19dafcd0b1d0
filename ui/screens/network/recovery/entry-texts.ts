/*
 * Holds the wording for the recovery queue and picks from it. statusTextOf chooses a label and an
 * explanation by an entry's status and parked reason. shortError and detailedError give two forms
 * of the same error, one line for the table and a readable block for the opened details. The
 * functions are pure, and the texts are constants.
 */
import type { RecoveryEntryView } from '../../../../sdk/contracts/system/network-shape';
import { cutText } from '../../../../sdk/util/text';

export interface StatusText {
  label: string;
  explanation: string;
}

/**
 * The waits and counts in this text are plain words, not read from the code that does the
 * retrying. A change to that schedule has to be repeated here.
 */
const RETRYING: StatusText = {
  label: 'Retrying',
  explanation:
    'This device is still asking others for a copy it can write. The wait starts at one minute and doubles after each try, up to one hour. It is marked as needing attention after 5 tries spanning at least 10 minutes.',
};

/**
 * Used for a parked entry that carries no reason.
 */
const PARKED: StatusText = {
  label: 'Parked',
  explanation:
    'This entry is waiting and is not being sent to other devices. Retry tries it again. The other actions clear it.',
};

/**
 * The keys are the values of parkedReason. A reason without a key would give undefined, and the
 * table's status cell takes the result apart without a check, so a new reason needs its text here.
 */
const TEXTS_BY_PARKED_REASON = {
  schema: {
    label: 'Parked, schema',
    explanation:
      "The saved change does not match this device's rules for the table — a missing field, an empty id, or an id in the wrong format. Every device has the same change, so asking them again will not help. It is tried again from history once each time this device starts, when a newer change arrives, and when you press Retry. After an upgrade that accepts the row, the next startup or Retry can write it.",
  },
  'unique-conflict': {
    label: 'Parked, conflict',
    explanation:
      'Two records want the same unique value, such as one variable name. This table has no automatic way to choose a winner, so nothing is deleted until you pick an action.',
  },
  unresolvable: {
    label: 'Parked, needs a decision',
    explanation:
      'An automatic fix could not be applied safely — the other record was missing, more than one row matched, or the write failed. The rows were left as they are. Choose an action when you know which version should remain.',
  },
  authorization: {
    label: 'Parked, not authorized',
    explanation:
      "The change isn't signed by someone allowed to make it — for example, a membership or package release that needs an Admin. This device kept its current row. It checks again on its own whenever the group's members or roles change, so a change that was only waiting for its signer's membership to arrive is written then.",
  },
};

/**
 * The keys are shown as the names in the help on the actions, in this order. The buttons have
 * their labels written out separately in the table, so a renamed button must be renamed here too.
 */
export const EXPLANATIONS_BY_ACTION = {
  Retry:
    "writes the record again from this device's history, then asks another device once. If a schema or unique-key entry is still queued after that, it is parked again. Use it after an upgrade that might accept a row this device rejected before.",
  "Keep this device's version":
    'snapshots the row this device will keep. That is the queued row when it is already stored here, and otherwise the other row that holds the same unique value. When both rows are stored, the other record is deleted everywhere. When only the other row is stored, that row is kept and this queued id is tombstoned. Disabled when this device has no row to keep.',
  'Delete everywhere':
    'deletes this record on every device, including devices that already have it.',
  'Ignore on this device':
    'removes the entry here only. Other devices keep their own copy of the problem.',
};

/**
 * Any status other than 'retrying' is treated as parked. A reason on an entry that is still
 * retrying is ignored.
 */
export function statusTextOf({ status, parkedReason }: RecoveryEntryView): StatusText {
  if (status === 'retrying') return RETRYING;
  return parkedReason ? TEXTS_BY_PARKED_REASON[parkedReason] : PARKED;
}

/**
 * Only the first line counts, whether it ends in \n or \r\n. A line of 80 characters stays whole;
 * one of 81 is cut with a limit of 77 and gets an ellipsis.
 */
export function shortError(error: string): string {
  const [line = ''] = error.split(/\r?\n/, 1);
  return line.length > 80 ? `${cutText(line, 77)}…` : line;
}

/** An error that ends in a JSON value gets that value indented, on lines of its own. */
export function detailedError(error: string): string {
  // The first bracket of either kind is taken as the start of the JSON. In 'Bad row: {"a":1}' that
  // is index 9, so 'Bad row:' stays on the first line and the object follows, indented.
  const start = error.search(/[[{]/);
  if (start < 0) return error;
  try {
    const value = JSON.parse(error.slice(start));
    return `${error.slice(0, start).trimEnd()}\n${JSON.stringify(value, null, 2)}`;
  } catch {
    // Reached when the rest is not one whole JSON value, for example when words follow it or an
    // earlier bracket belongs to the prose. The text is then shown unchanged.
    return error;
  }
}
