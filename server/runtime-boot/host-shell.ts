/*
 * Supplies the hooks through which the Host Shell contract reaches this desktop's window,
 * clipboard and application. Window actions go through the UI bridge, while opening and quitting
 * go to the desktop or its helpers. The desktop and the window are looked up at each call, so
 * configuring needs neither of them yet. Copying a variable reads it by ID in the caller's context
 * and decrypts it only when it is marked secret.
 */
import { configureHostShell, type HostShellHooks } from '../../orvel-device/contracts/host-shell';
import { PersistentVars } from '../../sdk/data/settings/persistent-vars-table';
import { getDesktop } from '../desktop/current';
import { resolveDocument } from '../desktop/documents';
import { openFolderInEditor } from '../desktop/open-in-editor';
import { openWithOS } from '../desktop/open-with-os';
import { quitApp } from '../lifecycle/exit-path';
import { copySecretToClipboard, SECRET_CLIPBOARD_CLEAR_MS } from '../lifecycle/secret-clipboard';
import { captureUIWindow, requireUIWindow, runInUIWindow } from '../window/ui-bridge';

type Decrypt = (stored: string, groupId?: string) => Promise<unknown>;

/** Puts the window and the desktop behind the Host Shell contract. */
export function configureDesktopHostShell(deps: { decryptDataForGroup: Decrypt }): void {
  configureHostShell({
    name: 'desktop',
    ui: {
      inspect: (input) => runInUIWindow('inspect', input),
      click: (input) => runInUIWindow('click', input),
      setText: (input) => runInUIWindow('setText', input),
      scroll: (input) => runInUIWindow('scroll', input),
      reload: async (input) => requireUIWindow().reload(input),
    },
    screenshot: captureUIWindow,
    quit: () => getDesktop().app.quit(),
    restart: () => quitApp({ relaunch: true }),
    openUrl: (url) => getDesktop().shell.openUrl(url),
    openPath: openWithOS,
    resolveDocument,
    openInEditor: openFolderInEditor,
    copyVariableToClipboard: createClipboardCopy(deps.decryptDataForGroup),
  });
}

/** A decrypted secret goes to the clipboard and nowhere else. */
export function createClipboardCopy(decrypt: Decrypt): HostShellHooks['copyVariableToClipboard'] {
  // The returned delay tells the caller when the clipboard is cleared; plain values return none,
  // as they stay.
  return async (dataContext, persistentVarId) => {
    const variable = await PersistentVars(dataContext).get(persistentVarId);
    if (!variable) throw new Error('Variable not found');
    const stored = variable.value.value;
    if (!variable.isSecret) {
      await getDesktop().clipboard.write(valueToText(stored));
      return {};
    }
    // Tests for null and undefined alone, so a stored empty text is still decrypted, and an unset
    // secret never reaches decrypt as the word "null".
    const isSet = stored !== undefined && stored !== null;
    await copySecretToClipboard(
      isSet ? valueToText(await decrypt(String(stored), dataContext.groupId)) : '',
    );
    return { clearsAfterMs: SECRET_CLIPBOARD_CLEAR_MS };
  };
}

/**
 * Objects become JSON indented by two spaces, while 0 and false become "0" and "false".
 */
function valueToText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value);
}
