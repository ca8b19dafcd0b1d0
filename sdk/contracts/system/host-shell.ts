import { hostShellContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, field, list, optional, tool } from './declare';

export const HOST_SHELL_CONTRACT_VERSION = 1;
/** Any other scheme could start a program of the caller's choosing. */
export const HOST_OPEN_URL_SCHEMES: readonly string[] = ['http', 'https', 'mailto'];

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

export type HostOpenTarget = { kind: 'browser'; url: string } | { kind: 'path'; path: string };

/** What `open` does with its target. */
export function classifyHostOpenTarget(target: unknown): HostOpenTarget {
  const text = typeof target === 'string' ? target.trim() : '';
  if (!text) throw new Error('open requires a target');
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(text)?.[1]?.toLowerCase();
  const isDrivePath = /^[a-z]:[\\/]/i.test(text);
  if (!scheme || isDrivePath) return { kind: 'path', path: text };
  if (!HOST_OPEN_URL_SCHEMES.includes(scheme)) {
    const allowed = HOST_OPEN_URL_SCHEMES.join(', ');
    throw new Error(`open refuses ${scheme}: links; only ${allowed} links or local paths`);
  }
  return { kind: 'browser', url: text };
}

function capabilitiesTool(): ContractTool {
  return tool('getCapabilities', 'Which Host Shell tools this host supports.', {
    outputs: [field('capabilities', 'object', 'The supported tool groups.')],
  });
}

function windowTools(): ContractTool[] {
  const selector = field('selector', 'string', 'A CSS selector, as inspectUI lists it.');
  const outputs = [
    field('success', 'boolean', 'Whether the action was performed.'),
    optional('error', 'string', 'Why it was not.'),
  ];
  return [
    tool(
      'inspectUI',
      "The window's URL, route, visible text and interactive elements with their selectors.",
      {
        inputs: [optional('includeRects', 'boolean', 'Include element positions and sizes.')],
        outputs: [
          field('url', 'string', 'The page URL.'),
          field('title', 'string', 'The document title.'),
          optional('route', 'string', 'The in-app route.'),
          field('text', 'string', 'The visible text.'),
          list('elements', 'object', 'The interactive elements.'),
        ],
      },
    ),
    tool('clickUI', 'Click the element that matches the selector.', {
      inputs: [selector],
      outputs,
    }),
    tool('setUIText', 'Type text into the input that matches the selector.', {
      inputs: [
        selector,
        field('text', 'string', 'The text to type.'),
        optional('clear', 'boolean', 'Clear the input first.'),
        optional('pressEnter', 'boolean', 'Press Enter afterwards.'),
      ],
      outputs,
    }),
    tool('scrollUI', 'Scroll an element, or the page, by a direction or by offsets.', {
      inputs: [
        optional('selector', 'string', 'The element; the page when absent.'),
        optional('x', 'number', 'The horizontal offset in pixels.'),
        optional('y', 'number', 'The vertical offset in pixels.'),
        optional('direction', 'string', '"up", "down", "left" or "right".'),
        optional('amount', 'number', 'Pixels to scroll in the direction; 300 by default.'),
      ],
      outputs,
    }),
    tool('reloadUI', 'Reload the window.', {
      inputs: [optional('ignoreCache', 'boolean', 'Bypass the HTTP cache.')],
      outputs: [field('reloaded', 'boolean', 'Whether a reload started.')],
    }),
    tool('screenshot', 'Capture the window as a PNG or JPEG image.', {
      inputs: [
        optional('format', 'string', '"png" (the default) or "jpeg".'),
        optional('maxWidth', 'number', 'Scale down to at most this many pixels wide.'),
      ],
      outputs: [
        field('mimeType', 'string', '"image/png" or "image/jpeg".'),
        field('width', 'number', 'In pixels.'),
        field('height', 'number', 'In pixels.'),
        field('data', 'string', 'The image in base64.'),
      ],
    }),
  ];
}

function systemTools(): ContractTool[] {
  return [
    tool('quitApp', 'Quit the application.', {
      outputs: [field('quitting', 'boolean', 'Whether the application is quitting.')],
    }),
    tool('restartApp', 'Restart the application.', {
      outputs: [field('restarting', 'boolean', 'Whether the application is restarting.')],
    }),
    tool(
      'open',
      'Open an http, https or mailto link in the browser, or a local file or folder with the operating system.',
      {
        inputs: [field('target', 'string', 'A link or a local path; "~" is allowed.')],
        outputs: [field('opened', 'string', '"browser" or "path".')],
      },
    ),
    tool(
      'openInEditor',
      'Open a folder in a code editor, or with the operating system when no editor is found.',
      {
        inputs: [field('path', 'string', 'A folder or a file; "~" is allowed.')],
        outputs: [field('editor', 'string', 'What opened it.')],
      },
    ),
    tool(
      'copyVariableToClipboard',
      "Copy a persistent variable's value to the system clipboard. A secret value is cleared again shortly afterwards.",
      {
        inputs: [
          field('persistentVarId', 'id', 'The variable.'),
          optional('groupId', 'id', 'The group that holds it; the personal store when absent.'),
        ],
        outputs: [
          field('copied', 'boolean', 'Whether the value was copied.'),
          optional('clearsAfterMs', 'number', 'When a secret value is cleared again.'),
        ],
      },
    ),
  ];
}
