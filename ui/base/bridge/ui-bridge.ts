/*
 * Puts one object with a single function, run, on window. A call names an operation; run looks it
 * up in the table, hands the input to its handler, awaits the result and turns it into JSON. A
 * handler that throws gives an ok: false answer, not a rejected promise.
 */
import { errorMessage } from '../../../sdk/util/errors';
import { toJSON } from '../../../sdk/util/serial-json';
import {
  UI_BRIDGE_GLOBAL,
  type UIBridge,
  type UIBridgeOperation,
  type UIBridgeResponse,
} from '../../../shared/ui-bridge';
import { doClick, doScroll, doSet } from './actions';
import { getUIState } from './inspection';

type Input = Readonly<Record<string, unknown>>;

const OPERATIONS: Readonly<Record<UIBridgeOperation, (input: Input) => unknown>> = {
  inspect: ({ includeRects }) => getUIState({ includeRects: includeRects === true }),
  click: ({ selector }) => doClick(String(selector ?? '')),
  setText: ({ selector, text, clear, pressEnter }) =>
    doSet(String(selector ?? ''), String(text ?? ''), {
      clear: clear === true,
      pressEnter: pressEnter === true,
    }),
  scroll: doScroll,
};

/** Lets the host inspect and drive this page. No script of the page can replace the bridge. */
export function installUIBridge(): void {
  Object.defineProperty(window, UI_BRIDGE_GLOBAL, { value: Object.freeze<UIBridge>({ run }) });
}

async function run(operation: string, input?: unknown): Promise<UIBridgeResponse> {
  if (!isOperation(operation)) return { ok: false, error: `Unknown UI operation: ${operation}` };
  try {
    // Missing or null input becomes an empty object and a primitive is boxed, so that the handlers
    // can destructure what they get.
    return { ok: true, value: toJSON(await OPERATIONS[operation](Object(input ?? {}))) };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

/**
 * Looks at own keys only, so an inherited name such as toString is refused.
 */
function isOperation(name: string): name is UIBridgeOperation {
  return Object.hasOwn(OPERATIONS, name);
}
