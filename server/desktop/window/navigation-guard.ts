import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { resultOr } from '../../../sdk/util/errors';
import type { Protocol, Session } from '../browser/devtools-pipe';

// Lacks `allow-popups`, so that the page can open no other window.
const POLICY =
  'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads allow-pointer-lock';

export function isAddressOf(page: string, address: string): boolean {
  // Compared as paths: Node and the browser escape different characters.
  return resultOr(false, () => new URL(address).search === '' && fileURLToPath(address) === page);
}

/** Answers the top frame's request for a document: with the page and its policy, or not at all. */
export async function answerTopFrame(
  session: Session,
  { requestId, request }: Protocol.Fetch.requestPausedPayload,
  page: string,
): Promise<void> {
  const body = isAddressOf(page, request.url) ? await readPage(page) : undefined;
  if (body === undefined) {
    // "Aborted" is the only failure that leaves the present document where it is.
    session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    return;
  }
  session.tell('Fetch.fulfillRequest', {
    requestId,
    responseCode: 200,
    responseHeaders: [
      { name: 'Content-Type', value: 'text/html; charset=utf-8' },
      { name: 'Content-Security-Policy', value: POLICY },
    ],
    body,
  });
}

async function readPage(page: string): Promise<string | undefined> {
  try {
    return await readFile(page, 'base64');
  } catch (error) {
    console.error("The window's page could not be read:", error);
    return undefined;
  }
}
