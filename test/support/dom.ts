// A page for components in this process. Import it before a module that reads `window` as it loads.
import { after, afterEach } from 'node:test';
import { Window } from 'happy-dom';
import { act, createElement, type ReactNode } from 'react';

export const page = new Window({ width: 1280, height: 800 });
const { document, HTMLElement, navigator } = page;
Object.assign(globalThis, { window: page, document, HTMLElement, IS_REACT_ACT_ENVIRONMENT: true });
Object.defineProperty(globalThis, 'navigator', { value: navigator, configurable: true });

// A static import would run before the lines above.
const { createRoot } = await import('react-dom/client');

const unmounts = new Set<() => Promise<void>>();
afterEach(async () => {
  for (const unmount of unmounts) await unmount();
});
after(() => page.happyDOM.close());

/** Shows the content until the test ends. */
export async function render(content: ReactNode) {
  const container = globalThis.document.createElement('div');
  globalThis.document.body.append(container);
  const root = createRoot(container);
  const show = (next: ReactNode) => settle(() => root.render(next));
  async function unmount(): Promise<void> {
    if (unmounts.delete(unmount)) await settle(() => root.unmount());
    container.remove();
  }
  unmounts.add(unmount);
  await show(content);
  return { container, show, unmount };
}

export async function renderHook<Args extends unknown[], Result>(
  useHook: (...args: Args) => Result,
  ...firstArgs: NoInfer<Args>
) {
  const results: Result[] = [];
  const probe = (args: Args) => createElement(Probe, { use: () => results.push(useHook(...args)) });
  const { show, unmount } = await render(probe(firstArgs));
  return {
    /** One for each render. */
    results,
    get current() {
      return results.at(-1)!;
    },
    rerender: (...args: Args) => show(probe(args)),
    unmount,
  };
}

function Probe({ use }: { use(): unknown }) {
  use();
  return null;
}

/** Runs `action`, without waiting for what it answers, and draws what follows at once. */
export async function settle(action: () => unknown = () => {}): Promise<void> {
  await act(async () => void action());
}
