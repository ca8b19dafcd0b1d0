// The global of the page that the host's scripts call for an agent. Its answer is never an exception.

export const UI_BRIDGE_GLOBAL = 'orvelUIBridge';

export type UIBridgeOperation = 'inspect' | 'click' | 'setText' | 'scroll';

/** `value` is in serial JSON. */
export type UIBridgeResponse = { ok: true; value: unknown } | { ok: false; error: string };

export interface UIBridge {
  run(operation: string, input?: unknown): Promise<UIBridgeResponse>;
}

/** Everything enters the script as a JSON literal, so the page evaluates data and never a caller's code. */
export function uiBridgeScript(operation: UIBridgeOperation, input?: unknown): string {
  const stillLoading: UIBridgeResponse = { ok: false, error: 'The Orvel window is still loading' };
  return `(() => {
  const bridge = window[${JSON.stringify(UI_BRIDGE_GLOBAL)}];
  if (!bridge) return ${JSON.stringify(stillLoading)};
  return bridge.run(${JSON.stringify(operation)}, ${JSON.stringify(input ?? {})});
})()`;
}
