/*
 * Declares the tools that drive the application's window and shell, and decides what the `open`
 * tool may be given. The definition joins three helper lists: capabilities, window tools and
 * system tools. `classifyHostOpenTarget` stands apart from them and opens nothing itself; it
 * returns a link or a path, or throws, so it has to run before a target reaches the operating
 * system. The list of schemes drives both its check and its error message.
 */
import { hostShellContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, tool } from './declare';

export const HOST_SHELL_CONTRACT_VERSION = 1;
/** The schemes that may be opened. Others could start a program of the caller's choosing. */
export const HOST_OPEN_URL_SCHEMES: readonly string[] = ['http', 'https', 'mailto'];

/**
 * No `freshCopies` here: each call returns the one kept definition, so a caller that changed it
 * would change it for everyone.
 */
export const getHostShellContractDefinition = declareSystemContract(
  hostShellContractId,
  HOST_SHELL_CONTRACT_VERSION,
  () => ({
    name: 'System Host Shell',
    description:
      "The application's window and shell: inspect, drive and screenshot the UI; quit and restart; open links, folders and the editor; copy to the clipboard.",
    tools: [capabilitiesTool(), ...windowTools(), ...systemTools()],
  }),
);

/**
 * `kind` decides which field exists, so the compiler makes callers check it before they read `url`
 * or `path`. Its two values are also the ones that the `open` tool reports as `opened`.
 */
export type HostOpenTarget = { kind: 'browser'; url: string } | { kind: 'path'; path: string };

/**
 * Takes `unknown` because tool arguments arrive unchecked at run time. Paths are only recognised,
 * not resolved: "~/a" comes back with its tilde, and a path that doesn't exist passes as well.
 */
export function classifyHostOpenTarget(target: unknown): HostOpenTarget {
  // Anything but a string becomes empty text, so 7, null and "  " all end in the same error.
  const text = typeof target === 'string' ? target.trim() : '';
  if (!text) throw new Error('open requires a target');
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(text)?.[1]?.toLowerCase();
  // A drive letter looks like a one-letter scheme, so the slash after the colon has to tell them
  // apart. "C:\Users" and "c:/tmp" are paths; "C:tmp" has no slash and is refused below as a "c:"
  // link.
  const isDrivePath = /^[a-z]:[\\/]/i.test(text);
  // Must come before the scheme check, or every path with a drive letter would be refused.
  if (!scheme || isDrivePath) return { kind: 'path', path: text };
  // Schemes are allowed by name and the rest refused, so "file:" and "javascript:" fail without
  // being listed, as would a scheme that the system learns of later.
  if (!HOST_OPEN_URL_SCHEMES.includes(scheme)) {
    const allowed = HOST_OPEN_URL_SCHEMES.join(', ');
    throw new Error(`open refuses ${scheme}: links; only ${allowed} links or local paths`);
  }
  // Returns the trimmed text rather than a rebuilt link, which keeps the case of the host and path
  // as the caller wrote it.
  return { kind: 'browser', url: text };
}

function capabilitiesTool(): ContractTool {
  return tool('getCapabilities', 'Which Host Shell tools this host supports.', {
    outputs: { 'capabilities: object': 'The supported tool groups.' },
  });
}

/**
 * The selector input and the success and error outputs are shared among the acting tools, so an
 * edit to either reaches several of them. `scrollUI` declares its own selector because there it is
 * optional, and the "?" is part of the key.
 */
function windowTools(): ContractTool[] {
  const selector = { 'selector: string': 'A CSS selector, as inspectUI lists it.' };
  const outputs = {
    'success: boolean': 'Whether the action was performed.',
    'error?: string': 'Why it was not.',
  };
  return [
    tool(
      'inspectUI',
      "The window's URL, route, visible text and interactive elements with their selectors.",
      {
        inputs: { 'includeRects?: boolean': 'Include element positions and sizes.' },
        outputs: {
          'url: string': 'The page URL.',
          'title: string': 'The document title.',
          'route?: string': 'The in-app route.',
          'text: string': 'The visible text.',
          'elements: object[]': 'The interactive elements.',
        },
      },
    ),
    tool('clickUI', 'Click the element that matches the selector.', {
      inputs: selector,
      outputs,
    }),
    tool('setUIText', 'Type text into the input that matches the selector.', {
      inputs: {
        ...selector,
        'text: string': 'The text to type.',
        'clear?: boolean': 'Clear the input first.',
        'pressEnter?: boolean': 'Press Enter afterwards.',
      },
      outputs,
    }),
    tool('scrollUI', 'Scroll an element, or the page, by a direction or by offsets.', {
      inputs: {
        'selector?: string': 'The element; the page when absent.',
        'x?: number': 'The horizontal offset in pixels.',
        'y?: number': 'The vertical offset in pixels.',
        'direction?: string': '"up", "down", "left" or "right".',
        'amount?: number': 'Pixels to scroll in the direction; 300 by default.',
      },
      outputs,
    }),
    tool('reloadUI', 'Reload the window.', {
      inputs: { 'ignoreCache?: boolean': 'Bypass the HTTP cache.' },
      outputs: { 'reloaded: boolean': 'Whether a reload started.' },
    }),
    tool('screenshot', 'Capture the window as a PNG or JPEG image.', {
      inputs: {
        'format?: string': '"png" (the default) or "jpeg".',
        'maxWidth?: number': 'Scale down to at most this many pixels wide.',
      },
      outputs: {
        'mimeType: string': '"image/png" or "image/jpeg".',
        'width: number': 'In pixels.',
        'height: number': 'In pixels.',
        'data: string': 'The image in base64.',
      },
    }),
  ];
}

/**
 * These tools act outside the page. For `open`, the allowed schemes are also spelled out in its
 * description, which doesn't follow `HOST_OPEN_URL_SCHEMES`; change both together.
 */
function systemTools(): ContractTool[] {
  return [
    tool('quitApp', 'Quit the application.', {
      outputs: { 'quitting: boolean': 'Whether the application is quitting.' },
    }),
    tool('restartApp', 'Restart the application.', {
      outputs: { 'restarting: boolean': 'Whether the application is restarting.' },
    }),
    tool(
      'open',
      'Open an http, https or mailto link in the browser, or a local file or folder with the operating system.',
      {
        inputs: { 'target: string': 'A link or a local path; "~" is allowed.' },
        outputs: { 'opened: string': '"browser" or "path".' },
      },
    ),
    tool(
      'openInEditor',
      'Open a folder in a code editor, or with the operating system when no editor is found.',
      {
        inputs: { 'path: string': 'A folder or a file; "~" is allowed.' },
        outputs: { 'editor: string': 'What opened it.' },
      },
    ),
    tool(
      'copyVariableToClipboard',
      "Copy a persistent variable's value to the system clipboard. A secret value is cleared again shortly afterwards.",
      {
        inputs: {
          'persistentVarId: id': 'The variable.',
          'groupId?: id': 'The group that holds it; the personal store when absent.',
        },
        outputs: {
          'copied: boolean': 'Whether the value was copied.',
          'clearsAfterMs?: number': 'When a secret value is cleared again.',
        },
      },
    ),
  ];
}
