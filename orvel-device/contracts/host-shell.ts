/*
 * Lets a caller drive the host's window and desktop: its interface, screenshots, quitting, opening
 * things and the clipboard. The host passes in its hooks once through configureHostShell, and each
 * tool fetches them at the time of the call. A host without a window sets none; it can still be
 * asked for its capabilities, while the other tools fail with an error. What a package asks to
 * open takes a stricter path than the same request without a package id.
 */
import type { DataContext } from '../../sdk/context/data-context';
import {
  ownerTool,
  provideSystemContract,
  selfTool,
} from '../../sdk/contracts/provider/system-provider';
import { chooseDataContext } from '../../sdk/contracts/router/data-context';
import {
  classifyHostOpenTarget,
  getHostShellContractDefinition,
} from '../../sdk/contracts/system/host-shell';
import type {
  HostShellContract,
  Screenshot,
  ScreenshotInput,
  UIScrollInput,
  UITextInput,
} from '../../sdk/contracts/system/host-shell-shape';
import { fromJSON } from '../../sdk/util/serial-json';

/** What only the host can do with its window and the desktop. */
export interface HostShellHooks {
  name: string;
  /** All but `reload` answer in serial JSON, as the page gave it. */
  ui: {
    inspect(input: { includeRects?: boolean }): Promise<unknown>;
    click(input: { selector: string }): Promise<unknown>;
    setText(input: UITextInput): Promise<unknown>;
    scroll(input: UIScrollInput): Promise<unknown>;
    reload(input: { ignoreCache: boolean }): Promise<void>;
  };
  screenshot(input: ScreenshotInput): Promise<Screenshot>;
  quit(): void;
  restart(): void;
  /** Opens web and mail links only. */
  openUrl(url: string): Promise<void>;
  /**
   * Opens the path as given, without a check of its own; openDocument has it resolved first.
   */
  openPath(path: string): Promise<void>;
  /** The real path of a folder or document. Refuses what the system could run. */
  resolveDocument(path: string): Promise<string>;
  openInEditor(path: string): Promise<'code' | 'os'>;
  copyVariableToClipboard(
    dataContext: DataContext,
    persistentVarId: string,
  ): Promise<{ clearsAfterMs?: number }>;
}

/** Time for the answer to leave before its connection is closed. */
export const EXIT_DELAY_MS = 200;

/**
 * Stays undefined on a host without a window. It is shared by the whole process, whatever the data
 * context.
 */
let hooks: HostShellHooks | undefined;

export function configureHostShell(given: HostShellHooks): void {
  hooks = given;
}

export function provideHostShell(): void {
  provideSystemContract<HostShellContract>(getHostShellContractDefinition, ({ userContext }) => ({
    tools: {
      getCapabilities: ownerTool(() => {
        // Looked up at each call, so hooks that are set after the contract was provided still
        // show. The groups stand or fall together.
        const has = hooks !== undefined;
        const groups = { ui: has, screenshot: has, lifecycle: has, open: has, clipboard: has };
        return { capabilities: { ...(hooks && { name: hooks.name }), ...groups } };
      }),
      inspectUI: ownerTool((input) => decoded(shell().ui.inspect(input))),
      clickUI: ownerTool((input) => decoded(shell().ui.click(input))),
      setUIText: ownerTool((input) => decoded(shell().ui.setText(input))),
      scrollUI: ownerTool((input) => decoded(shell().ui.scroll(input))),
      reloadUI: ownerTool(async ({ ignoreCache = false }) => {
        await shell().ui.reload({ ignoreCache });
        return { reloaded: true };
      }),
      screenshot: ownerTool((input) => shell().screenshot(input)),
      quitApp: selfTool(() => {
        // The call to shell() runs at once, so a missing host is reported to the caller and not
        // thrown later inside the timer. The hook is passed without its object, so it must not
        // rely on this.
        setTimeout(shell().quit, EXIT_DELAY_MS);
        return { quitting: true };
      }),
      restartApp: selfTool(() => {
        setTimeout(shell().restart, EXIT_DELAY_MS);
        return { restarting: true };
      }),
      open: ownerTool(async (input, { callerPackageId }) => {
        // Web targets go to openUrl for every caller. A path goes to the system as it stands
        // unless a package asks; then it must first pass resolveDocument.
        const target = classifyHostOpenTarget(input.target);
        if (target.kind === 'browser') await shell().openUrl(target.url);
        else if (callerPackageId) await openDocument(target.path);
        else await shell().openPath(target.path);
        return { opened: target.kind };
      }),
      openInEditor: ownerTool(async ({ path }, { callerPackageId }) => {
        // Refuses an empty path or one of spaces only, before any hook sees it.
        if (!path.trim()) throw new Error('openInEditor requires a path');
        if (callerPackageId) {
          // An editor may run the tasks that it finds in a folder.
          await openDocument(path);
          return { editor: 'os' };
        }
        return { editor: await shell().openInEditor(path) };
      }),
      copyVariableToClipboard: ownerTool(async ({ persistentVarId, groupId }) => {
        // The variable is looked up in the context that groupId selects, which may differ from the
        // one that the contract was opened in.
        const holder = chooseDataContext(userContext, groupId);
        return {
          copied: true,
          ...(await shell().copyVariableToClipboard(holder, persistentVarId)),
        };
      }),
    },
  }));
}

/**
 * Fails when a tool is called and not when the contract is provided, which keeps getCapabilities
 * usable without a window.
 */
function shell(): HostShellHooks {
  if (!hooks)
    throw new Error('System Host Shell is not available locally: this host has no window');
  return hooks;
}

async function openDocument(path: string): Promise<void> {
  // Opens the path that resolveDocument returns, not the one given, so that what was checked is
  // what gets opened. A refusal throws before anything is opened.
  await shell().openPath(await shell().resolveDocument(path));
}

/** Decodes an answer of the host, since the link to the caller encodes it again. */
async function decoded<Value>(answer: Promise<unknown>): Promise<Value> {
  return fromJSON(await answer) as Value;
}
