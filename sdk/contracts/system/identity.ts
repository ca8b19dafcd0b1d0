/*
 * Builds the run-time definition of the identity contract: 25 tools in five groups and one
 * read-only observable. Field maps that several tools share are constants at the top, and each
 * group has a function that returns its tools, which the definition joins into one flat list. The
 * matching TypeScript signatures are in identity-shape, which is not imported here, so the
 * compiler does not notice in this module when the two drift apart. Several tools work only in
 * sequence, a start call followed by a finish or verify call.
 */
import { identityContractId } from '../../system/ids';
import type { ContractTool } from '../types';
import { declareSystemContract, type Fields, readOnly, tool } from './declare';

export const IDENTITY_CONTRACT_VERSION = 1;

/**
 * The output of all five pairing tools. Only phase is required, so an idle device can answer with
 * the phase alone, and readers have to expect any other field to be absent. Because the map is
 * shared, a field added here shows up in all five tools at once.
 */
const pairingState = {
  'sessionId?: id': 'The active ceremony.',
  'role?: string': '"source" (hands over the credentials) or "destination" (shows a code).',
  'phase: string':
    'One of "idle", "showing-code", "connecting", "authenticating", "waiting-for-approval", "transferring", "complete", "rejected", "error".',
  'expiresAt?: number': 'When the ceremony expires, in milliseconds since the epoch.',
  'remoteDevice?: object': 'The name, user and type that the other device presents.',
  'code?: string': 'The pairing code that the destination shows.',
  'notice?: string': 'A message that is not fatal, shown beside the phase.',
  'error?: string': 'The failure message when the phase is "error".',
};

/**
 * Serves two separate flows, binding an e-mail (bindEmailVerify) and opening a recovery session
 * (confirmAnchorSession). A code from one is described only for its own flow.
 */
const mailedCode = { 'code: string': 'The mailed code.' };

/**
 * Taken by both steps of the mailed-code session and both steps of the passkey sign-in. A
 * signed-out host has no current user to fall back on, so a caller there passes the same id to the
 * start and to the finish call.
 */
const signedOutUser = { 'userId?: id': 'The user to recover when nobody is signed in.' };

/**
 * A duration in seconds, whereas expiresAt in the pairing state is a point in time in
 * milliseconds. A value of 600 means ten minutes from the answer; adding it to Date.now() needs a
 * factor of 1000 first.
 */
const expiresIn = { 'expiresIn: number': 'Seconds during which the session can publish a key.' };

/**
 * Optional because rotateKey and recoverKey return a document only when someone has to place it by
 * hand.
 */
const manualDocument = { 'manualDocument?: object': 'The document to place at an anchor.' };

/**
 * Tools such as signIn, startDestination and recoverKey are meant for a host where nobody is
 * signed in, which is why requiresUserContext has to be false for the contract as a whole. The
 * groups disappear in the flat list, so a tool name must be unique across all five: the plain name
 * cancel already belongs to pairing.
 */
export const getIdentityContractDefinition = declareSystemContract(
  identityContractId,
  IDENTITY_CONTRACT_VERSION,
  () => ({
    name: 'System Identity',
    description: 'The device pairing ceremony and the local signed-in session.',
    requiresUserContext: false,
    tools: [
      ...pairingTools(),
      ...sessionTools(),
      ...signingKeyTools(),
      ...recoveryTools(),
      ...anchorTools(),
    ],
    observables: [readOnly('state', 'object', 'The live state of the device pairing ceremony.')],
  }),
);

/**
 * Covers both sides of the ceremony. The signed-out device calls startDestination and shows a
 * code, the signed-in device passes that code to startSource, and approve then sends the
 * credentials. The code and the credentials thus travel in opposite directions, which is easy to
 * mix up when reading "source" and "destination".
 */
function pairingTools(): ContractTool[] {
  const outputs = pairingState;
  // One object serves approve, reject and cancel, whose fields are the same. A field meant for
  // just one of them needs a separate object.
  const ceremony = { inputs: { 'sessionId: id': 'The active ceremony.' }, outputs };
  return [
    tool('startSource', 'Join a pairing room from the code shown on a new device.', {
      inputs: { 'code: string': 'The code that the new device shows.' },
      outputs,
    }),
    tool('startDestination', 'Show a pairing code on this signed-out device.', {
      inputs: {
        'deviceName?: string': 'The name under which this device presents itself.',
        'deviceType?: string': 'A kind of device, such as browser or desktop.',
      },
      outputs,
    }),
    tool('approve', 'Approve the active ceremony and send the credentials.', ceremony),
    tool('reject', 'Reject the active ceremony.', ceremony),
    tool('cancel', 'Cancel the active ceremony.', ceremony),
  ];
}

/**
 * signIn and signOut declare no outputs, in line with the unknown results in IdentityTools. In
 * getSession, userId is absent when nobody is signed in, while registered speaks of
 * orvel-services, so a user can be signed in with registered false.
 */
function sessionTools(): ContractTool[] {
  return [
    tool('getSession', 'The signed-in user, if any, and the registration state.', {
      outputs: {
        'userId?: id': 'The signed-in user.',
        'registered: boolean': 'Whether registration with orvel-services completed.',
      },
    }),
    tool('signIn', 'Store a user id and secret key and start the local runtime.', {
      inputs: {
        'userId: id': 'The user to sign in as.',
        'secretKey: string': "That user's secret key.",
      },
    }),
    tool(
      'signOut',
      'Clear the local credentials and leave the signed-in session. Without a copy of the secret key or another device, that ends the account.',
    ),
    tool('registerWithOrvelServices', 'Register or authenticate this user with orvel-services.', {
      outputs: { 'token: string': "The service's JWT." },
    }),
  ];
}

/**
 * Rotation may take two calls. Suppose one anchor needs manual placement: the first rotateKey,
 * without confirm, returns committed false and the document. After someone has placed it, a second
 * call with confirm true waits until the anchors list the new key, and only then changes the local
 * key. The order matters, since a key changed earlier would be one that the anchors do not list
 * yet. After a committed rotation the host restarts, so callers should expect to lose their
 * running state.
 */
function signingKeyTools(): ContractTool[] {
  return [
    tool(
      'getKeyInfo',
      "The signed-in user's current key, previous keys, anchors on record and registry status.",
      {
        outputs: {
          'userId: id': 'The signed-in user.',
          'publicKey: string': 'The current Ed25519 public key.',
          'publicBoxKey: string': 'The current X25519 box public key.',
          'previousPublicKeys: object[]': 'The keys retired on this host.',
          'canRotate: boolean': 'False on a host whose identity cannot be changed there.',
          'anchors?: object': 'The anchors on record and what each one lists now.',
          'registry?: object': "The key registry's view of this user's keys.",
        },
      },
    ),
    tool(
      'rotateKey',
      'Replace the signing key once every anchor on record lists the new one. A call that meets an anchor needing manual placement returns the document with committed false; a second call with confirm true waits for the anchors. The host restarts after a committed rotation.',
      {
        inputs: {
          'reason?: string':
            '"rotation" (the default) retires the old key; "compromised" or "lost" revokes it.',
          'publish?: string':
            '"anchors" (the default) writes through the installed anchor writers and polls the other anchors; "manual" writes nowhere and polls every anchor.',
          'confirm?: boolean':
            'When an anchor needs the document placed by hand: false returns the document, true waits for every anchor and then rotates.',
        },
        outputs: {
          'oldPublicKey: string': 'The key this device holds, or the retired key.',
          'newPublicKey: string': 'The key that replaces it.',
          'reason: string': 'The reason recorded with the new key.',
          'committed: boolean': 'True once the local key has changed.',
          'restartRequired: boolean': 'True when the host will restart.',
          'rewrappedSecrets: number': 'Personal secrets encrypted under the new key.',
          'anchors: object[]': 'The result of publishing, for each anchor.',
          ...manualDocument,
          'warnings: string[]': 'Problems that are not fatal.',
        },
      },
    ),
  ];
}

/**
 * Three flows meet here. To bind, bindEmailStart mails a code and bindEmailVerify stores the
 * address. To recover, startAnchorSession mails a code, confirmAnchorSession turns it into a
 * session, and recoverKey with publish "anchors" has to run before that session expires. To
 * object, someone with the key on record calls contestRecovery, and other devices then hold the
 * new key back until acceptRecovery. Binding needs the current key's signature, so it has to
 * happen before that key is lost.
 */
function recoveryTools(): ContractTool[] {
  return [
    tool('getRecoveryEmail', 'The recovery e-mail bound for this user, if any.', {
      outputs: { 'email?: string': 'The verified recovery e-mail.' },
    }),
    tool(
      'bindEmailStart',
      'Mail a code to bind a recovery e-mail. The current key signs the request.',
      {
        inputs: { 'email: string': 'The mailbox to bind.' },
        outputs: { 'status: string': '"sent" when the code was mailed.' },
      },
    ),
    tool('bindEmailVerify', 'Confirm the mailed code and store the recovery e-mail.', {
      inputs: { 'email: string': 'The mailbox that the code went to.', ...mailedCode },
      outputs: { 'email: string': 'The verified e-mail.' },
    }),
    tool(
      'unbindEmail',
      'Remove the recovery e-mail. orvel-services then accepts no new key until another is bound.',
      { outputs: statusField('unbound') },
    ),
    tool('startAnchorSession', 'Mail a code to the recovery e-mail. Needs no signing key.', {
      inputs: signedOutUser,
      outputs: statusField('sent'),
    }),
    tool(
      'confirmAnchorSession',
      'Exchange the mailed code for a short session that can publish a key to orvel-services.',
      {
        inputs: { ...mailedCode, ...signedOutUser },
        outputs: expiresIn,
      },
    ),
    tool(
      'contestRecovery',
      'Object to a recovery with the key on record. Other devices hold the new key back until someone accepts it.',
      {
        inputs: { 'pendingKey: string': 'The public key being recovered.' },
        outputs: statusField('contested'),
      },
    ),
    tool(
      'acceptRecovery',
      'Adopt a recovered key that the anchors confirmed, before or after a contest.',
      {
        inputs: {
          'userId: id': 'The user whose key was recovered.',
          'pendingKey: string': 'The key to adopt.',
        },
        outputs: statusField('accepted'),
      },
    ),
    tool(
      'recoverKey',
      "On a signed-out host, publish a new key without the old key's signature and sign in. Groups need a new invite, and secrets wrapped under the lost key stay unreadable.",
      {
        inputs: {
          'userId: id': 'The user to recover.',
          'publish?: string':
            '"anchors" uses an open recovery-e-mail session; "manual" stages a document.',
          'confirm?: boolean':
            'With "manual": false returns the document, true waits and then signs in.',
        },
        outputs: {
          'publicKey: string': 'The new key.',
          'committed: boolean': 'True once this host has signed in with the new key.',
          ...manualDocument,
          'warnings: string[]': 'What a recovery cannot restore.',
        },
      },
    ),
  ];
}

/**
 * Each passkey flow has two calls: the options from the start call go to the browser, and the
 * browser's response goes to the finish call. Registration is signed by the current key, so it has
 * to precede any loss of that key. Authentication ends in the same expiresIn as
 * confirmAnchorSession. setAnchors takes the full list, not a change to it: to add a third anchor,
 * pass all three.
 */
function anchorTools(): ContractTool[] {
  // Used by the two start calls only; the finish calls take the browser's response and no origin.
  const origin = { 'origin: string': 'The origin of the page that the passkey belongs to.' };
  return [
    tool(
      'setAnchors',
      "Publish a new anchor list at the anchors already on record, then store it on this user's profile.",
      {
        inputs: { 'anchors: object[]': 'The full list to publish, each with its type and url.' },
        outputs: { 'anchors: object[]': 'The list now on record.' },
      },
    ),
    tool(
      'passkeyRegisterStart',
      'Start binding a passkey. The current key must sign. Returns WebAuthn options.',
      {
        inputs: origin,
        outputs: { 'options: object': "The options for the browser's credential creation." },
      },
    ),
    tool('passkeyRegisterFinish', 'Store a passkey after the browser created it.', {
      inputs: { 'response: object': "The browser's registration response." },
      outputs: statusField('registered'),
    }),
    tool('passkeyAuthStart', 'Start a passkey sign-in that can publish a key.', {
      inputs: { ...origin, ...signedOutUser },
      outputs: { 'options: object': "The options for the browser's credential request." },
    }),
    tool(
      'passkeyAuthFinish',
      'Open an anchor-write session after the browser returned a passkey assertion.',
      {
        inputs: {
          'response: object': "The browser's authentication response.",
          ...signedOutUser,
        },
        outputs: expiresIn,
      },
    ),
  ];
}

/**
 * For tools with a single possible status: statusField('sent') returns { 'status: string':
 * '"sent"' }. The literal goes into the description only, so the field's declared type remains a
 * plain string.
 */
function statusField(status: string): Fields {
  return { 'status: string': `"${status}"` };
}
