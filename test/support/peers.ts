/*
 * Starts peers as separate processes and drives them from a test by named commands. `startPeer`
 * spawns the program, has it start a device and returns the setup together with the running
 * program, so that the result can itself be passed in again after the process has ended. The
 * contract helpers turn tool and observable names into `callContract` commands, which the peer
 * process carries out. The waiting helpers compare what several peers report about their stores,
 * since the test does not read those stores directly.
 */
import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import type { ContractShape } from '../../sdk/contracts/consumer/consumer';
import { getInvitesContractDefinition } from '../../sdk/contracts/system/invites';
import type { InvitesContract } from '../../sdk/contracts/system/invites-shape';
import type { ContractDefinition } from '../../sdk/contracts/types';
import { newKeys } from '../../sdk/crypto/keys';
import type { GroupMemberRole } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { callOf } from './contracts';
import { eventually } from './eventually';
import { freePort } from './free-port';
import type { PeerSetup, peerCommands } from './peer-commands';
import { type Program, startProgram } from './program';
import type { Caller, serviceCommands } from './service-commands';

/**
 * The commands are imported as a type only, so a test gets checked names and arguments without
 * loading the peer's own code into its process.
 */
export type PeerProgram = Program<typeof peerCommands>;

/** A host process with the real runtime, stores and listener, kept on loopback. */
export interface Peer extends PeerSetup {
  readonly deviceId: string;
  readonly port: number;
  readonly address: string;
  readonly program: PeerProgram;
  readonly call: PeerProgram['call'];
}

/**
 * Each call makes a different user. To get two devices of one user, keep the result and pass it to
 * `startPeer` twice.
 */
export function newUser(): PeerSetup {
  return { userId: newid(), keys: newKeys(), isMinuteManual: true };
}

export function peerEnvironment(port: number): Record<string, string> {
  return { ORVEL_LOOPBACK_ONLY: 'true', SOCKET_SERVER_PORT: String(port) };
}

/** A new device of the user; given a peer that has ended, that device again. It ends with the test. */
export async function startPeer(t: TestContext, setup: PeerSetup | Peer): Promise<Peer> {
  const { userId, keys, clockOffsetMs, isUnlisted, isMinuteManual } = setup;
  // A peer that is started again keeps its port, so the address that others hold for it stays
  // valid. The earlier process must have ended, or the port is still taken.
  const port = 'port' in setup ? setup.port : await freePort();
  // An undefined `home` makes `startProgram` fall back to a fresh scratch folder, which is what
  // makes this a new device. An ended peer brings its old folder and so its old data.
  const program: PeerProgram = await startProgram('test/support/programs/peer-process.ts', {
    home: 'program' in setup ? setup.program.home : undefined,
    env: { ...peerEnvironment(port), ORVEL_SERVICES_URL: setup.servicesUrl },
    isShippedBuild: true,
  });
  // Registered before the `start` command, so a process whose start fails is still killed. The
  // hook returns the exit promise, so the test's cleanup waits for the process to be gone.
  t.after(() => program.stop('SIGKILL'));
  const deviceId = await program.call('start', {
    userId,
    keys,
    clockOffsetMs,
    isUnlisted,
    isMinuteManual,
  });
  const address = `http://127.0.0.1:${port}`;
  // The setup is spread first, so that the new program, address and device id replace those of an
  // ended peer. `call` is bound because it uses private fields of `Program` and would throw with
  // the peer as its `this`.
  return { ...setup, deviceId, port, address, program, call: program.call.bind(program) };
}

/** As an accepted invitation does. The two need not be connected. */
export async function admit(approver: Peer, groupId: string, joiner: Peer, role: GroupMemberRole) {
  // Only the public halves of the joiner's keys go to the approver.
  const { publicKey, publicBoxKey } = joiner.keys;
  const identity = { userId: joiner.userId, publicKey, publicBoxKey };
  // The approver answers first, and the test carries that answer to the joiner by hand, which is
  // why no link between the two is needed.
  await joiner.call('join', await approver.call('approve', groupId, identity, role));
}

/** The Invites tools as that peer's window has them. */
export function invitesOn(peer: Peer, caller?: Caller): InvitesContract['tools'] {
  return contractOn<InvitesContract>(peer, getInvitesContractDefinition(), caller).tools;
}

/** A contract as the window of that peer sees it. Dates arrive as text. */
export function contractOn<Shape extends ContractShape>(
  peer: Pick<Program<typeof serviceCommands>, 'call'>,
  { contractId, version, tools }: ContractDefinition,
  caller: Caller = {},
) {
  // Everything below goes through here, so the same `caller` accompanies each call made on this
  // contract.
  const call = (address: string, args: unknown[] = []) =>
    peer.call('callContract', callOf({ contractId, version }, address, { args }), caller);
  // A tool named `list` becomes a function that sends `tool list run` with its input as the single
  // argument. A missing input is sent as an empty object.
  const runs = tools.map(({ name }) => [name, (input = {}) => call(`tool ${name} run`, [input])]);
  type Observables = Shape['observables'];
  return {
    tools: Object.fromEntries(runs) as Shape['tools'],
    read: <Name extends keyof Observables & string>(name: Name) =>
      call(`observable ${name} get`) as Promise<Observables[Name]>,
    /** Answers a function that gives the values published since. */
    async watch<Name extends keyof Observables & string>(name: Name) {
      // The id is chosen on this side, so the same one can name the subscription now and ask for
      // its values later.
      const subscriptionId = newid();
      const subscribe = callOf({ contractId, version }, `observable ${name} subscribe`, {
        subscriptionId,
      });
      // Awaited before the function is handed out, so a test that changes something after `watch`
      // resolves is already subscribed.
      await peer.call('callContract', subscribe, caller);
      return () => peer.call('published', subscriptionId) as Promise<Observables[Name][]>;
    },
  };
}

/** Waits until all have the same changes and this many notes. */
export function converged(peers: Peer[], noteCount: number, storeId?: string): Promise<void> {
  return eventually(async () => {
    // Equal digests alone would also be satisfied by peers that have all received nothing, so the
    // count is checked too.
    for (const peer of peers) assert.equal(await peer.call('count', storeId), noteCount);
    // The others are each compared with the first peer. With a single peer only the count matters.
    const [first, ...others] = await Promise.all(peers.map((peer) => peer.call('digest', storeId)));
    for (const digest of others) assert.deepEqual(digest, first);
  });
}

export async function linkedDeviceIds(peer: Peer): Promise<string[]> {
  // Sorted, so that a comparison does not depend on the order in which links were made.
  return (await peer.call('status')).links.map(({ deviceId }) => deviceId).sort();
}
