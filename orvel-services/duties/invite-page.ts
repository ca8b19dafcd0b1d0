/*
 * Builds one fixed HTML page at load and serves the same text and headers to everybody. The work
 * happens in the browser, where the script reads the token from the fragment, checks that it
 * decodes to JSON, and shows either the invite or the notice about a broken link. Style and script
 * are inline, and the policy header admits them by their hashes.
 */
import { hash } from 'node:crypto';
import type { Service } from '../service';
import type { Route } from '../web-server';

const STYLE = `
:root { color-scheme: light dark; font: 1rem/1.5 system-ui, sans-serif; }
main { max-width: 30rem; margin: 15vh auto; padding: 0 1rem; }
a, button { display: inline-block; padding: .5rem 1rem; border: 0; border-radius: .4rem;
  font: inherit; color: #fff; background: #0b5ed7; text-decoration: none; cursor: pointer; }
textarea { box-sizing: border-box; width: 100%; font-family: monospace; word-break: break-all; }
`;

/**
 * Without a match the token is undefined, so replaceAll throws and the catch treats it like a
 * token whose JSON is cut. Only word characters and hyphens can get into the orvel link. The
 * doubled backslash leaves a single one in the page.
 */
const SCRIPT = `
const byId = (id) => document.getElementById(id);
function show() {
  let token = /^#(?:invite=)?([\\w-]{16,})/.exec(location.hash)?.[1];
  try {
    JSON.parse(atob(token.replaceAll('-', '+').replaceAll('_', '/')));
  } catch {
    token = undefined; // a mail program has cut the link, say
  }
  byId('invite').hidden = !token;
  byId('broken').hidden = Boolean(token);
  byId('copied').textContent = '';
  if (token) byId('open').href = byId('link').value = 'orvel://i#' + token;
}
byId('copy').onclick = async () => {
  byId('link').select();
  try {
    await navigator.clipboard.writeText(byId('link').value);
    byId('copied').textContent = 'Copied';
  } catch {
    byId('copied').textContent = 'Copy the selected text';
  }
};
onhashchange = show;
show();
`;

const PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>An invite to Orvel</title>
<style>${STYLE}</style>
<main>
  <h1>An invite to Orvel</h1>
  <noscript>Copy this page's address, and paste it into Orvel.</noscript>
  <p id="broken" hidden>This link is incomplete. Copy all of it from the message, and paste it into Orvel.</p>
  <div id="invite" hidden>
    <p><a id="open">Open in Orvel</a></p>
    <p><label for="link">If nothing opens, copy the invite and paste it into Orvel.</label></p>
    <textarea id="link" rows="4" readonly></textarea>
    <p><button id="copy">Copy invite</button> <span id="copied" role="status"></span></p>
  </div>
</main>
<script>${SCRIPT}</script>
`;

/**
 * A browser hashes exactly what stands between the tags, so both strings must go into the page
 * without even a space added around them.
 */
const allow = (source: string) => `'sha256-${hash('sha256', source, 'base64')}'`;
/**
 * What has no directive of its own falls under default-src 'none', so an image or a request added
 * to the page would need one here.
 */
const HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy': `default-src 'none'; script-src ${allow(SCRIPT)}; style-src ${allow(STYLE)}; frame-ancestors 'none'`,
  'Referrer-Policy': 'no-referrer',
};

/** Serves the page to which web links to invites lead. The invite is the link's fragment, which never reaches us. */
export function serveInvitePage({ web }: Service): void {
  const route: Route = (response) => response.writeHead(200, HEADERS).end(PAGE);
  web.get('/i', route);
  web.get('/i/', route);
}
