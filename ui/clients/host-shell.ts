import { hostContractConsumer } from '../../sdk/contracts/host-client/host-consumer';
import { getHostShellContractDefinition } from '../../sdk/contracts/system/host-shell';
import type { HostShellContract } from '../../sdk/contracts/system/host-shell-shape';
import { errorMessage } from '../../sdk/util/errors';

const LINK_SCHEMES = ['http:', 'https:', 'mailto:'];

export const hostShellContract = hostContractConsumer<HostShellContract>(
  getHostShellContractDefinition(),
);

/** Ask at the moment of each action: tools that are kept die with their link. */
export async function hostShellTools() {
  return (await hostShellContract.get()).tools;
}

/**
 * Opens a web or mail link outside the window. It never fails: the user is told instead.
 *
 * @example
 * <button onClick={() => openLink('https://example.org')}>Read more</button>
 */
export async function openLink(url: string): Promise<void> {
  if (LINK_SCHEMES.includes(schemeOf(url))) await openOnHost(url);
  else reportFailure(url, new Error('only http, https, and mailto links can be opened'));
}

/** Opens a link or a local path, so the target must never be another person's text. */
export async function openOnHost(target: string): Promise<void> {
  try {
    await (await hostShellTools()).open({ target });
  } catch (error) {
    reportFailure(target, error);
  }
}

export async function openInEditorOnHost(path: string): Promise<void> {
  try {
    await (await hostShellTools()).openInEditor({ path });
  } catch (error) {
    reportFailure(path, error);
  }
}

/** In lower case and with its colon. Empty for a text that is no absolute URL. */
export function schemeOf(url: string): string {
  return URL.canParse(url) ? new URL(url).protocol : '';
}

function reportFailure(target: string, error: unknown): void {
  const text = `Could not open ${target}`;
  console.error(`${text}:`, error);
  const reason = errorMessage(error);
  window.alert?.(reason.startsWith(text) ? reason : `${text}: ${reason}`); // the host may have said it
}
