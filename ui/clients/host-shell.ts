import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import type { HostShellContract } from '../../sdk/contracts/system/host-shell-shape';
import { hostShellContractId } from '../../sdk/system/ids';
import { alertingFailure } from '../base/alerting-failure';
import { NO_STORE } from './target-store';

const LINK_SCHEMES = ['http:', 'https:', 'mailto:'];

export const hostShellContract = hostContract<HostShellContract>(hostShellContractId, 1, NO_STORE);

/**
 * Opens a web or mail link outside the window. It never fails: the user is told instead.
 *
 * @example
 * <button onClick={() => openLink('https://example.org')}>Read more</button>
 */
export function openLink(url: string): Promise<void> {
  return tellingFailure(url, async () => {
    if (!LINK_SCHEMES.includes(schemeOf(url))) {
      throw new Error('only http, https, and mailto links can be opened');
    }
    await hostShellContract.tools.open({ target: url });
  });
}

/** Opens a link or a local path, so the target must never be another person's text. */
export function openOnHost(target: string): Promise<void> {
  return tellingFailure(target, () => hostShellContract.tools.open({ target }));
}

export function openInEditorOnHost(path: string): Promise<void> {
  return tellingFailure(path, () => hostShellContract.tools.openInEditor({ path }));
}

/** A link's scheme, in lower case and with its colon. Empty for a text that is no absolute URL. */
export function schemeOf(url: string): string {
  return URL.canParse(url) ? new URL(url).protocol : '';
}

async function tellingFailure(target: string, open: () => Promise<unknown>): Promise<void> {
  const heading = `Could not open ${target}`;
  await alertingFailure(heading, open, `${heading}:`);
}
