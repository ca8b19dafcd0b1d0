import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import type { DataContext } from '../../sdk/context/data-context';
import { setChunkStore } from '../../sdk/data/files/chunk-registry';
import { MemoryChunkStore } from '../../sdk/data/files/memory-chunk-store';
import { setIsolatedPackageRuntimeFactory } from '../../sdk/package-runtime/runtime';
import { captureConsole } from './console';
import { openPerson } from './people';
import { loaderOf } from './providers';
import { ScriptedRuntime } from './scripted-runtime';

setChunkStore(new MemoryChunkStore());

/** For `followPackageChanges`: nobody is connected. */
export const NO_LINKS = {
  connectionManager: {
    getLinks: () => [],
    onLinkOpened: () => () => {},
    onSharingChanged: () => () => {},
  },
};

/** Someone whose stores load packages into a `ScriptedRuntime`, or, if so told, have no runtime. */
export async function openLoadingPerson(
  t: TestContext,
  { hasRuntime = true } = {},
  ...who: Parameters<typeof openPerson>
) {
  setIsolatedPackageRuntimeFactory(hasRuntime ? (given) => new ScriptedRuntime(given) : undefined);
  const logged = captureConsole(t);
  const person = await openPerson(...who);
  t.after(() => person.close());
  return { person, logged, ...loadingIn(person.personal) };
}

export function loadingIn(store: DataContext) {
  const loader = loaderOf(store);
  return {
    store,
    loader,
    runtime() {
      assert.ok(loader.isolatedRuntime instanceof ScriptedRuntime);
      return loader.isolatedRuntime;
    },
    /** The status, then the running version, then the reason or the error: "failed 1.0.0: …". */
    stateOf({ packageId }: { packageId: string }): string {
      const { status, running, reason, lastError } = loader.getPackageRuntimeState(packageId) ?? {};
      const headline = [status, running?.version].filter(Boolean).join(' ');
      return [headline, reason ?? lastError?.message].filter(Boolean).join(': ');
    },
  };
}
