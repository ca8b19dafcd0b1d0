import {
  type ContractConsumerMembers,
  createContractConsumerMembers,
} from '../sdk/contracts/consumer/members';
import { lazyMembers } from '../sdk/define/lazy-members';
import { identityContractId } from '../sdk/system/ids';
import { toolCatalogIds } from '../sdk/system/tool-catalog-ids';
import { isPersonalStoreName } from '../shared/loopback-wire';
import type { HostConnection } from './host-connection';

export interface GlobalOptions {
  context?: string;
  device?: string;
  json?: boolean;
}

/** Written here, since importing it would bring the declarations and slow every start down. */
const SYSTEM_CONTRACT_VERSION = 1;

export const NOBODY_IS_SIGNED_IN =
  'Nobody is signed in. Sign in to Orvel and try again. On a machine without a screen, see "orvel new-identity --help".';

/** What one command works with: the host, and the store and device that the options name. */
export class Session {
  readonly host: HostConnection;
  readonly userId: string;
  /** Absent for the personal store. */
  readonly groupId?: string;
  /** Absent for this device. */
  readonly deviceId?: string;
  readonly json: boolean;

  static async begin(host: HostConnection, options: GlobalOptions): Promise<Session> {
    const session = await Session.beginIfSignedIn(host, options);
    if (session) return session;
    throw new Error(NOBODY_IS_SIGNED_IN);
  }

  /** Answers nothing while nobody is signed in: the host would let every call wait but those of `identityOf`. */
  static async beginIfSignedIn(host: HostConnection, options: GlobalOptions) {
    const { userId } = (await identityOf(host).tool('getSession')()) as { userId?: string };
    return userId ? new Session(host, userId, options) : undefined;
  }

  private constructor(host: HostConnection, userId: string, options: GlobalOptions) {
    const { context, device, json = false } = options;
    // An empty option comes from a script whose variable is unset: going on would work in the wrong place.
    if (context === '' || device === '') throw new Error('-c and --device need an id.');
    this.host = host;
    this.userId = userId;
    this.groupId = isPersonalStoreName(context) ? undefined : context;
    this.deviceId = device;
    this.json = json;
  }

  /** The session for what is not a matter of one group, such as the window. */
  get inPersonalStore(): Session {
    return new Session(this.host, this.userId, { device: this.deviceId, json: this.json });
  }

  /** A system contract on this device. */
  contract(contractId: string): ContractConsumerMembers {
    return membersOf(this.host, contractId, this.groupId);
  }

  /** The tools of a system contract, here or on the chosen device. */
  tools<Tools>(contractId: string): Tools {
    const run = (name: string) => (input?: Record<string, unknown>) =>
      this.#runTool(contractId, name, input);
    return lazyMembers(run) as Tools;
  }

  async #runTool(
    contractId: string,
    toolName: string,
    input: Record<string, unknown> = {},
  ): Promise<unknown> {
    if (!this.deviceId) return this.contract(contractId).tool(toolName)(input);
    // Named by its id, since a call with a target would name our own store, which another person's device lacks.
    const [toolId = ''] = toolCatalogIds({
      contractId,
      version: SYSTEM_CONTRACT_VERSION,
      toolName,
    });
    return this.runOnDevice(this.deviceId, toolId, input);
  }

  async runOnDevice<Result>(
    deviceId: string,
    toolId: string,
    args?: Record<string, unknown>,
  ): Promise<Result> {
    const run = { toolIdOrName: toolId, args };
    const answer = this.host.call<{ result: Result }>('remoteRunTool', deviceId, run, this.groupId);
    return (await answer).result;
  }

  assertThisDevice(): void {
    if (this.deviceId) throw new Error('This command works only on this device: drop --device.');
  }
}

export function identityOf(host: HostConnection): ContractConsumerMembers {
  return membersOf(host, identityContractId);
}

function membersOf({ transport }: HostConnection, contractId: string, dataContextId?: string) {
  const options = { dataContextId };
  return createContractConsumerMembers(contractId, SYSTEM_CONTRACT_VERSION, transport, options);
}
