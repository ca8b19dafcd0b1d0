import { verifyAnchorChange, verifyKeyClaim } from '../../sdk/identity/account-statements';
import { type AnchorRef, normalizeAnchorList } from '../../sdk/identity/anchors';
import {
  CONTEST_CALL,
  PUBLISH_ANCHORS_CALL,
  PUBLISH_KEY_CALL,
  REGISTRY_PATH,
} from '../../sdk/services/registry';
import { errorMessage, Refusal } from '../../sdk/util/errors';
import { rateLimit } from '../rate-limit';
import { servePasskeys } from '../registry/passkeys';
import { isInUse, recordToView, withContest, withKey } from '../registry/record';
import { serveRecoveryEmail } from '../registry/recovery-email';
import type { Service } from '../service';
import { answerNotFound } from '../web-server';

const MAX_URL_LENGTH = 2048;

/** Tells anybody which key is a user's. An open session or the hand-overs of the key on record change that. */
export function serveAnchorRegistry(service: Service): void {
  const { web, links, registry } = service;
  // A write waits for the disk.
  const limitWrites = rateLimit(120, 'hour');
  // A record remembers only so many keys. Pushing one out to publish it anew must outlast the wait.
  const limitRecoveries = rateLimit(3, 'day');
  serveRecoveryEmail(service, registry);
  servePasskeys(service, registry);

  web.get(REGISTRY_PATH, (response, userId) => {
    const record = registry.find(userId);
    if (!record || !isInUse(record)) return answerNotFound(response);
    const headers = { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' };
    response.writeHead(200, headers).end(JSON.stringify(recordToView(record)));
  });

  links.answer(PUBLISH_KEY_CALL, async (request, { address }) => {
    await limitWrites(address);
    const { userId, entry, signed } = request;
    const changed = () => withKey(registry.inSession(request), entry);
    const { recovery } = changed();
    // The new key signs too: a stranger who took an id first could hand it to its owner unnoticed, and keep a passkey to it.
    if (!verifyKeyClaim({ signed, userId, recordPublicKey: entry.publicKey })) {
      throw new Refusal('The request is not signed by the new key');
    }
    if (recovery) await limitRecoveries(userId);
    registry.save(changed());
    return {};
  });

  links.answer(PUBLISH_ANCHORS_CALL, async (request, { address }) => {
    await limitWrites(address);
    const record = registry.inSession(request);
    // A new list has no waiting time: with the mailbox alone, a thief could name a site of his own.
    registry.signedFor(request, (check) => verifyAnchorChange(check, request.anchors));
    const anchors = checkedAnchors(request.anchors);
    registry.save({ ...record, anchors, updatedAt: new Date().toISOString() });
    return {};
  });

  links.answer(CONTEST_CALL, async (signed, { address }) => {
    await limitWrites(address);
    const record = registry.find(signed.contents.userId);
    if (!record) throw new Refusal('The registry has no record of this account');
    registry.save(withContest(record, signed));
    return {};
  });
}

function checkedAnchors(anchors: AnchorRef[]): AnchorRef[] {
  if (anchors.some(({ url }) => url.length > MAX_URL_LENGTH)) {
    throw new Refusal('An anchor URL is too long');
  }
  try {
    return normalizeAnchorList(anchors);
  } catch (error) {
    throw new Refusal(errorMessage(error));
  }
}
