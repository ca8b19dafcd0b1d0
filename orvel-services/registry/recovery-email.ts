/*
 * Answers the calls that show, bind and unbind a recovery email, and those that open a session
 * with a code mailed to it. Binding takes a signed request both times, first to have a code mailed
 * and then to hand it in. A session needs no signature, but one by the key on record selects a
 * separate kind of code. The record is saved only after the code has been redeemed.
 */
import {
  verifyEmailBind,
  verifyEmailStatus,
  verifyEmailUnbind,
  verifySessionRequest,
} from '../../sdk/identity/account-statements';
import {
  EMAIL_BIND_FINISH_CALL,
  EMAIL_BIND_START_CALL,
  EMAIL_SESSION_FINISH_CALL,
  EMAIL_SESSION_START_CALL,
  EMAIL_STATUS_CALL,
  EMAIL_UNBIND_CALL,
} from '../../sdk/services/registry';
import { Refusal } from '../../sdk/util/errors';
import type { Service } from '../service';
import { type CodeSubject, MailedCodes } from './mailed-codes';
import { keyOnRecord } from './record';
import type { Registry, SignedRequest } from './registry';

/** The user's key binds a mailbox. A code mailed there opens a session without that key. */
export function serveRecoveryEmail(service: Service, registry: Registry): void {
  const { links, environment, settings } = service;
  const codes = new MailedCodes(environment, settings);
  // The address is taken out of the request and given to the verifier, so that the statement is
  // checked for this very address.
  const recordToBind = ({ email, ...request }: SignedRequest & { email: string }) =>
    registry.signedFor(request, (check) => verifyEmailBind({ ...check, email }));

  /** The key on record has codes of its own: a stranger can spoil the others, and use them up. */
  function boundRecord({ userId, signed }: Pick<SignedRequest, 'userId'> & Partial<SignedRequest>) {
    const record = registry.find(userId);
    if (!record?.email) throw new Refusal('No recovery email is bound to this account');
    // Any other signature is ignored rather than refused, and the request is treated as a
    // stranger's.
    const isOwner = signed?.publicKey === keyOnRecord(record);
    if (isOwner) registry.signedFor({ userId, signed }, verifySessionRequest);
    const purpose = isOwner ? 'rotation' : 'recovery';
    return { record, subject: { purpose, userId, email: record.email } satisfies CodeSubject };
  }

  links.answer(EMAIL_STATUS_CALL, (request) => {
    const { email } = registry.signedFor(request, verifyEmailStatus, { isRead: true });
    return email ? { email } : {};
  });

  links.answer(EMAIL_BIND_START_CALL, async (request, { address }) => {
    const { userId } = recordToBind(request);
    await codes.send({ purpose: 'bind', userId, email: request.email }, address);
    return {};
  });

  links.answer(EMAIL_BIND_FINISH_CALL, (request) => {
    const { userId, email, code } = request;
    // The signature is checked before the code is redeemed, so a badly signed request does not use
    // the code up.
    const record = { ...recordToBind(request), email };
    codes.redeem({ purpose: 'bind', userId, email }, code);
    registry.save(record);
    return registry.openSession(record);
  });

  links.answer(EMAIL_UNBIND_CALL, (request) => {
    // Taking the email out leaves the record to save without one. If none was bound, nothing is
    // written.
    const { email, ...record } = registry.signedFor(request, verifyEmailUnbind);
    if (email) registry.save(record);
    return {};
  });

  links.answer(EMAIL_SESSION_START_CALL, async (request, { address }) => {
    await codes.send(boundRecord(request).subject, address);
    return {};
  });

  links.answer(EMAIL_SESSION_FINISH_CALL, (request) => {
    // The purpose is worked out afresh, so a code asked for with the owner's signature needs that
    // signature here too: without it a "recovery" code is looked for, not the "rotation" one.
    const { record, subject } = boundRecord(request);
    codes.redeem(subject, request.code);
    return registry.openSession(record);
  });
}
