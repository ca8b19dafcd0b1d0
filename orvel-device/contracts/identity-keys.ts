/*
 * Builds the tools around a user's key: showing, rotating and recovering it, and managing the
 * anchors, e-mail and passkeys used for recovery. A tool first asks the host's session who is
 * signed in, mostly through runningAccount or signedInOrGiven, and then hands the work to a
 * function of the identity folder. Changes that build on the present key or anchors wait in one
 * queue shared by the whole module. Rotation and recovery also need the host's KeyCustody, to
 * which they add their own step for putting the new key to use.
 */
import { z } from 'zod';
import { getUserContext } from '../../sdk/context/current';
import { type SystemTools, toolFor } from '../../sdk/contracts/provider/system-provider';
import type { IdentityTools } from '../../sdk/contracts/system/identity-shape';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { KEY_ROTATION_REASONS, type PreviousPublicKey } from '../../sdk/identity/credential-record';
import { acceptRecovery } from '../../sdk/key-resolution/accept-recovery';
import { parseInput } from '../../sdk/orm/schema/parse-input';
import type { AccessLevel } from '../../sdk/system/levels';
import { KeyedQueue } from '../../sdk/util/keyed-queue';
import type { Account, KeyCustody } from '../identity/account';
import { setAnchors } from '../identity/anchor-list';
import { contestRecovery } from '../identity/contest-recovery';
import { getKeyInfo } from '../identity/key-info';
import { recoverKey } from '../identity/recover-key';
import * as factors from '../identity/recovery-factors';
import { rotateKey } from '../identity/rotate-key';
import type { ConnectionManager } from '../net/connection-manager';
import { getDeviceRuntime } from '../runtime/device-runtime';
import { installSigners } from '../runtime/signers';

/** What the tools of keys and recovery need of the host. */
export interface KeySession {
  /**
   * Undefined means that nobody is signed in.
   */
  getUserId(): Promise<string | undefined>;
  /** Stores the credentials and, unless a runtime is running, boots one for them. The profile is stored when it ends. */
  setUserIdAndSecretKey(userId: string, secretKey: string): Promise<void>;
  /**
   * Where a host leaves this out, runningAccount cannot compare keys and goes by the user id
   * alone.
   */
  getSecretKey?(): Promise<string>;
  /**
   * A host without it shows an empty list of previous keys in getKeyInfo.
   */
  getPreviousPublicKeys?(): Promise<PreviousPublicKey[]>;
  /** Nothing on a host whose identity is fixed at its start. */
  getKeyCustody?(): Promise<KeyCustody | undefined>;
}

type PairingTool = 'startSource' | 'startDestination' | 'approve' | 'reject' | 'cancel';
type SessionTool = 'getSession' | 'signIn' | 'signOut' | 'registerWithOrvelServices';
/**
 * Leaving out the pairing and session names makes the compiler demand every other Identity tool
 * from keyTools, and none of those.
 */
type KeyTools = Omit<IdentityTools, PairingTool | SessionTool>;

/**
 * Adds the connection manager that holds the account's keys. Contesting a recovery works through
 * it, and a rotation disposes of it.
 */
interface RunningAccount extends Account {
  connectionManager: ConnectionManager;
}

const publicationSchema = z.object({
  publish: z.enum(['anchors', 'manual']).optional(),
  confirm: z.boolean().optional(),
});
/**
 * A reason outside KEY_ROTATION_REASONS fails in parsing, before custody or account are asked for.
 */
const rotationSchema = publicationSchema.extend({
  reason: z.enum(KEY_ROTATION_REASONS).optional(),
});

/** Two cards may act at the same moment, and each change builds on the key and anchors before it. */
const changes = new KeyedQueue();
/**
 * All changes use the one key 'identity', so they wait for each other even when they come from
 * separate calls of keyTools. Read the account inside the callback, not before it: the change
 * ahead in the queue may have replaced the key.
 */
const inTurn = <Result>(change: () => Promise<Result>) => changes.run('identity', change);

export function keyTools(session: KeySession, accessLevel: AccessLevel): SystemTools<KeyTools> {
  const tool = toolFor(accessLevel);
  const account = () => runningAccount(session);
  const userIdOr = (given?: string) => signedInOrGiven(session, given);
  // Gives the running account when somebody is signed in and the bare user id otherwise, so that a
  // person without a key can still open an anchor session. With nobody signed in, 'u1' gives 'u1'.
  // Signed in as 'u1' with nothing given, it gives the account. Signed in as 'u1' with 'u2' given,
  // signedInOrGiven throws.
  const accountOr = async (given?: string) => {
    const userId = await userIdOr(given);
    return (await session.getUserId()) ? account() : userId;
  };

  return {
    getKeyInfo: tool(async () => ({
      ...(await getKeyInfo(await account(), await session.getKeyCustody?.())),
      previousPublicKeys: (await session.getPreviousPublicKeys?.()) ?? [],
    })),
    rotateKey: tool((input) => inTurn(() => rotate(session, input))),
    recoverKey: tool((input) => inTurn(() => recover(session, input))),
    setAnchors: tool(({ anchors }) =>
      inTurn(async () => ({ anchors: await setAnchors(await account(), anchors) })),
    ),

    contestRecovery: tool(async ({ pendingKey }) => {
      const running = await account();
      await contestRecovery(running, running.connectionManager, pendingKey);
      return { status: 'contested' };
    }),
    acceptRecovery: tool(async ({ userId, pendingKey }) => {
      await acceptRecovery((await account()).userContext.userDataContext, userId, pendingKey);
      return { status: 'accepted' };
    }),

    getRecoveryEmail: tool(async () => factors.getRecoveryEmail(await account())),
    bindEmailStart: tool(async ({ email }) => {
      await factors.bindEmailStart(await account(), email);
      return { status: 'sent' };
    }),
    bindEmailVerify: tool(async ({ email, code }) => {
      // The account is fetched within the turn. If a rotation went first and the stored key is now
      // ahead, runningAccount throws here and nothing is bound with the old key.
      await inTurn(async () => factors.bindEmailVerify(await account(), email, code));
      return { email };
    }),
    unbindEmail: tool(async () => {
      await factors.unbindEmail(await account());
      return { status: 'unbound' };
    }),
    startAnchorSession: tool(async ({ userId }) => {
      await factors.startAnchorSession(await accountOr(userId));
      return { status: 'sent' };
    }),
    confirmAnchorSession: tool(async ({ userId, code }) =>
      factors.confirmAnchorSession(await accountOr(userId), code),
    ),

    passkeyRegisterStart: tool(async ({ origin }) =>
      factors.passkeyRegisterStart(await account(), origin),
    ),
    passkeyRegisterFinish: tool(async ({ response }) => {
      await inTurn(async () => factors.passkeyRegisterFinish(await account(), response));
      return { status: 'registered' };
    }),
    passkeyAuthStart: tool(async ({ userId, origin }) =>
      factors.passkeyAuthStart(await userIdOr(userId), origin),
    ),
    passkeyAuthFinish: tool(async ({ userId, response }) =>
      factors.passkeyAuthFinish(await userIdOr(userId), response),
    ),
  };
}

/**
 * Input, custody and account are all checked before rotateKey is called, so a refusal at any of
 * them leaves the key as it was.
 */
async function rotate(session: KeySession, input: unknown) {
  const request = parseInput(rotationSchema, input, 'Invalid rotation');
  const custody = await custodyOf(session);
  const account = await runningAccount(session);
  // Handed to rotateKey, to be called with the new key. The signers change over before the
  // connections are closed. Nothing here replaces the keys in localDevice, so runningAccount
  // refuses further work once the stored key differs from them.
  async function switchToKey(secretKey: string): Promise<void> {
    installSigners(() => secretKey);
    await account.connectionManager.dispose();
  }
  return rotateKey(account, { ...custody, switchToKey }, request);
}

async function recover(session: KeySession, input: { userId: string }) {
  const publication = parseInput(publicationSchema, input, 'Invalid recovery');
  const custody = await custodyOf(session);
  // Refuses early, before the long wait. The same question is asked again in signIn, as the answer
  // may have changed by then.
  if (await session.getUserId()) throw new Error('Sign out before recovering a key');
  async function signIn(userId: string, secretKey: string): Promise<void> {
    // The wait for the anchors is long, and the record of whoever signed in meanwhile would be lost.
    if (await session.getUserId()) throw new Error('Somebody has signed in meanwhile');
    await session.setUserIdAndSecretKey(userId, secretKey);
  }
  // The userId is added from the input because publicationSchema does not cover it.
  return recoverKey({ ...custody, signIn }, { ...publication, userId: input.userId });
}

/**
 * A host without the method and one whose method gives nothing end in the same error, so callers
 * can count on having a custody.
 */
async function custodyOf(session: KeySession): Promise<KeyCustody> {
  const custody = await session.getKeyCustody?.();
  if (custody) return custody;
  throw new Error("This host's identity is fixed at startup and cannot be rotated here.");
}

/**
 * Hands out the keys of this process only while they match what the host has stored. Suppose the
 * process started as u1 with key A and a rotation stored key B: the user ids still agree, but the
 * public key of B is not that of A, so isAhead is true and the call throws until the next start.
 */
async function runningAccount(session: KeySession): Promise<RunningAccount> {
  const userId = await session.getUserId();
  if (!userId) throw new Error('Nobody is signed in');
  const userContext = await getUserContext();
  const { connectionManager } = getDeviceRuntime(userContext);
  // The keys of this process: after a rotation, or a sign-in over a running account, the keychain is ahead of them.
  const { keys } = connectionManager.localDevice;
  const storedKey = await session.getSecretKey?.();
  // The public key is derived from the stored secret for the comparison. Without a stored key this
  // is false, and just the user ids are compared.
  const isAhead = storedKey !== undefined && hydrateKeys(storedKey).publicKey !== keys.publicKey;
  if (userContext.userId !== userId || isAhead) {
    throw new Error('The identity has changed, and begins with the next start');
  }
  return { userContext, keys, connectionManager };
}

/**
 * Used where a tool must also work for somebody who is signed out. The given id may repeat the
 * signed-in one but not differ from it, and an empty given id is refused, not replaced by the
 * signed-in one.
 */
async function signedInOrGiven(session: KeySession, given: string | undefined): Promise<string> {
  const signedIn = await session.getUserId();
  const userId = given ?? signedIn;
  if (!userId) throw new Error('Nobody is signed in, so the userId must be given');
  // People who have lost an account have often made another by now.
  if (signedIn && signedIn !== userId)
    throw new Error('Sign out before recovering another account');
  return userId;
}
