// A page that shows one control at a time, linked to a host as the window is. It is not shipped.
import { waitForHostContractTransport } from '../../sdk/contracts/host-client/host-transport';
import * as OrvelSDK from '../../sdk/index';
import '../../ui/styles/window.css';
import 'bootstrap';
import type { ComponentType } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { setDefaultClientUserContext } from '../../sdk/context/client-user-context';
import { getUserContext } from '../../sdk/context/current';
import { colorModeLoaded } from '../../ui/base/color-mode';
import '../../ui/base/host-link';
import { ask, tell } from '../../ui/base/message-boxes';
import { identityContract } from '../../ui/clients/identity';
import { mainContentPath } from '../../ui/navigation/main-content-path';
import { activeTabs } from '../../ui/navigation/tabs/tab-state';
import * as controlScenes from './control-scenes';
import { probe } from './probe';
import * as textScenes from './text-scenes';

/**
 * If both modules export the same name, the text scene wins.
 */
const scenes = { ...controlScenes, ...textScenes };
export type Scenes = typeof scenes;

const root = createRoot(document.getElementById('appContainer')!);
/**
 * Begun once, at load. Each call of show awaits this same promise, so a scene that is asked for
 * early waits for the session.
 */
const started = start();
/**
 * Goes into the key of the shown element: the first scene gets 1, the next 2, so the same scene
 * shown twice starts with fresh state.
 */
let showCount = 0;

async function start(): Promise<void> {
  await waitForHostContractTransport(); // a call would give up before a busy machine has the link
  const { userId } = await identityContract.tools.getSession();
  setDefaultClientUserContext(userId!);
  await Promise.all([getUserContext(), activeTabs.loadingPromise, colorModeLoaded]);
  document.getElementById('appLoadingDiv')?.remove();
}

async function show(name: keyof Scenes, props: object): Promise<void> {
  await started;
  const Scene = scenes[name] as ComponentType;
  // The last scene goes before told is emptied, so what it tells while unmounting is not counted
  // for the next one. flushSync has both renders done before show resolves.
  flushSync(() => root.render(null));
  probe.told = [];
  flushSync(() =>
    root.render(
      <main key={++showCount} className="p-3">
        <Scene {...props} />
      </main>,
    ),
  );
}

// A string given to page.evaluate runs in the global scope, which cannot see a module's bindings.
Object.assign(window, { OrvelSDK, show, probe, mainContentPath, ask, tell });
