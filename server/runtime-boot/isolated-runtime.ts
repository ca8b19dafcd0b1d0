import { dirname, join } from 'node:path';
import { createIsolatedPackageRuntimeFactory } from '../../orvel-isolate/factory';
import { WORKER_SCRIPT_NAME } from '../../orvel-isolate/process/launcher';
import { setIsolatedPackageRuntimeFactory } from '../../sdk/package-runtime/runtime';
import { getLoginShellPath } from '../base/login-shell-path';
import { getDesktop } from '../desktop/current';

/** Sets what runs packages. The first data context comes after it, or its package loader would have no runtime. */
export function registerDesktopIsolatedPackageRuntime(): void {
  const factory = createIsolatedPackageRuntimeFactory({
    workerScriptPath: join(dirname(getDesktop().app.paths.page), WORKER_SCRIPT_NAME),
    privilegedEnv: {
      // Runs a login shell, so it is read only when a privileged package starts.
      get PATH() {
        return getLoginShellPath();
      },
    },
  });
  setIsolatedPackageRuntimeFactory(factory);
}
