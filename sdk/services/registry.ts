/*
 * Describes what a device and the anchor registry say to each other about a user's keys and
 * recovery anchors. The calls for a session come in pairs: the start call leads to an emailed code
 * or to passkey options, and the finish call hands back the code or the passkey's response and
 * gets a token with its lifetime. That token then goes into the two publishing calls, which carry
 * a signed object as well. Email status, unbinding and contests take no token and carry signed
 * data instead.
 */
import { z } from 'zod';
import { signedObjectSchema } from '../crypto/signed-object-schema';
import { anchorKeyEntrySchema, fetchedDocumentSchema } from '../identity/anchor-document';
import { anchorListSchema } from '../identity/anchors';
import { keyContestSignedSchema } from '../identity/key-contest';
import { zodPeerId } from '../orm/schema/id-schema';
import { boundedArray } from '../util/bounded-array';
import { defineServiceCall } from './service-call';

/** Followed by a user id. Plain HTTP, since every contact of that user must be able to ask. */
export const REGISTRY_PATH = '/registry/';

// Well above what a registry keeps for one user.
const MAX_VIEW_ENTRIES = 512;

/** What the anchor registry tells anybody about a user. */
export const registryViewSchema = z.object({
  document: fetchedDocumentSchema,
  keys: boundedArray(z.object({ publicKey: z.string(), status: z.string() }), MAX_VIEW_ENTRIES),
  contests: boundedArray(keyContestSignedSchema, MAX_VIEW_ENTRIES),
});
export type RegistryView = z.infer<typeof registryViewSchema>;

/** The right to publish a key or an anchor list, for `expiresIn` seconds. */
const anchorSessionSchema = z.object({ token: z.string().max(64), expiresIn: z.number() });
export type AnchorSession = z.infer<typeof anchorSessionSchema>;

export const recoveryEmailSchema = z.string().email().max(254);

/**
 * An answer without content: zod strips unknown fields from a plain object, so whatever else was
 * sent is gone after parsing.
 */
const done = z.object({});
const user = z.object({ userId: zodPeerId });
const signedByUser = user.extend({ signed: signedObjectSchema });
/**
 * Frees `signed` alone and leaves `userId` required, so an email session can also be asked for
 * without a signature.
 */
const maybeSignedByUser = signedByUser.partial({ signed: true });
const inSession = user.extend({ token: z.string() });
const email = recoveryEmailSchema;
const code = z.string().max(64);
const origin = z.string().max(256);
const options = z.object({ options: z.record(z.unknown()) });
/**
 * A plain `z.object({})` would strip the passkey's response down to `{}`. `passthrough` hands its
 * fields on unchecked, so whoever verifies the response must check them.
 */
const response = z.object({}).passthrough();

export const EMAIL_STATUS_CALL = defineServiceCall(
  'registry:email-status',
  signedByUser,
  z.object({ email: email.optional() }),
);
export const EMAIL_BIND_START_CALL = defineServiceCall(
  'registry:email-bind-start',
  signedByUser.extend({ email }),
  done,
);
/**
 * Names the address again beside the code, and answers a session at once, so that binding needs no
 * separate session call before publishing.
 */
export const EMAIL_BIND_FINISH_CALL = defineServiceCall(
  'registry:email-bind-finish',
  signedByUser.extend({ email, code }),
  anchorSessionSchema,
);
export const EMAIL_UNBIND_CALL = defineServiceCall('registry:email-unbind', signedByUser, done);
export const EMAIL_SESSION_START_CALL = defineServiceCall(
  'registry:email-session-start',
  maybeSignedByUser,
  done,
);
/**
 * `code` is added after `partial`, so it stays required although `signed` may be absent.
 */
export const EMAIL_SESSION_FINISH_CALL = defineServiceCall(
  'registry:email-session-finish',
  maybeSignedByUser.extend({ code }),
  anchorSessionSchema,
);

export const PASSKEY_BIND_START_CALL = defineServiceCall(
  'registry:passkey-bind-start',
  signedByUser.extend({ origin }),
  options,
);
export const PASSKEY_BIND_FINISH_CALL = defineServiceCall(
  'registry:passkey-bind-finish',
  user.extend({ response }),
  anchorSessionSchema,
);
export const PASSKEY_SESSION_START_CALL = defineServiceCall(
  'registry:passkey-session-start',
  user.extend({ origin }),
  options,
);
export const PASSKEY_SESSION_FINISH_CALL = defineServiceCall(
  'registry:passkey-session-finish',
  user.extend({ response }),
  anchorSessionSchema,
);

/**
 * The schema shows only that `token` is a string. Whether the session still runs is for the
 * receiver to decide.
 */
export const PUBLISH_KEY_CALL = defineServiceCall(
  'registry:publish-key',
  inSession.extend({ entry: anchorKeyEntrySchema, signed: signedObjectSchema }),
  done,
);
export const PUBLISH_ANCHORS_CALL = defineServiceCall(
  'registry:publish-anchors',
  inSession.extend({ anchors: anchorListSchema, signed: signedObjectSchema }),
  done,
);
export const CONTEST_CALL = defineServiceCall('registry:contest', keyContestSignedSchema, done);

export const NO_SESSION_MESSAGE =
  'Open a session first, with a code from the recovery email or with a passkey';
