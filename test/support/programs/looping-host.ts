// A host with one package, whose worker is in an endless loop.
import assert from 'node:assert/strict';
import { createIsolatedPackageRuntimeFactory } from '../../../orvel-isolate';
import { deferred } from '../../../sdk/util/deferred';
import { serveCommands } from '../commands';
import { eventually } from '../eventually';
import { guestPackage } from '../guest-packages';
import { installOptions, storelessRuntimeOptions } from '../isolate';

export const commands = {
  /** Answers the worker's process id once it spins. */
  async startLoop(workerScriptPath: string): Promise<number> {
    const runtime = createIsolatedPackageRuntimeFactory({ workerScriptPath })({
      ...storelessRuntimeOptions(),
      onWorkerOutput: () => spinning.resolve(),
    });
    const spinning = deferred();
    const { artifact, packageId } = guestPackage({
      main: (guest) =>
        guest.onWorkerStart((ctx) => {
          void ctx.connectToDevice('').then(() =>
            setTimeout(() => {
              console.log('spinning');
              for (;;);
            }),
          );
        }),
    });
    await runtime.install(artifact, installOptions());
    await spinning.promise;
    // What it printed can overtake the news that it has started.
    return eventually(() => runtime.getPackageHealth(packageId)?.processId ?? assert.fail());
  },
};

serveCommands(commands);
