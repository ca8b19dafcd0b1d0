import { join } from 'node:path';
import * as device from '../../orvel-device/packages/installer-deps';
import { resolvePath } from '../base/host-paths';
import { getLoginShellPath } from '../base/login-shell-path';
import { getDesktop } from '../desktop/current';

export function buildPackageInstallerDeps(): device.IPackageInstallerDeps {
  return device.buildPackageInstallerDeps({
    shellPath: getLoginShellPath,
    resolvePath,
    // Git takes a bundle's path as an address, so the template needs no network.
    defaultTemplateRepo: join(getDesktop().app.paths.resources, 'package-template.bundle'),
  });
}
