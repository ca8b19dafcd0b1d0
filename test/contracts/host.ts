// A host that starts signed out, keeps its session in memory and provides one package's contract.
import '../../sdk/index';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { Server } from 'socket.io';
import { registerIdentityContractResolver } from '../../orvel-device/contracts/identity';
import type { DataContext } from '../../sdk/context/data-context';
import { registerContractResolver } from '../../sdk/contracts/provider/resolvers';
import { createUserContextContractProviderRouter } from '../../sdk/contracts/router/remote';
import type { ContractResolution, ToolRunContext } from '../../sdk/contracts/types';
import { hydrateKeys } from '../../sdk/crypto/keys';
import { registrationStatusPvar } from '../../sdk/data/settings/app-settings';
import { Tools } from '../../sdk/data/tools/tools';
import { signUserObject } from '../../sdk/data/users/signing';
import { Users } from '../../sdk/data/users/users';
import { observable } from '../../sdk/events/observable';
import { AccessLevel, type GroupMemberRole } from '../../sdk/system/levels';
import { deriveToolCatalogId } from '../../sdk/system/tool-catalog-ids';
import { newid } from '../../sdk/util/ids';
import { getClientToken } from '../../server/loopback/client-token';
import { type FrontendServer, setupFrontendServer } from '../../server/loopback/frontend-server';
import { socketIoContractTransport } from '../../shared/socket-contract-transport';
import { serveCommands } from '../support/commands';
import { gate } from '../support/gate';
import { idlePairingController } from '../support/idle-pairing';
import { type Note, notesMetaData } from '../support/notes-table';
import { addMember, foundGroup, type Identity, type Person, signAs } from '../support/people';
import { loaderOf, publishProvider } from '../support/providers';
import { openTestUser } from '../support/user-context';
import { notebook } from './notebook';

/**
 * Names the provider both when a resolver is registered and when the catalog is published, so the
 * two match. A new ID is made for each process.
 */
const PACKAGE_ID = newid();
/**
 * One observable shared by all resolutions, so its value and its followers outlast a change of
 * edition.
 */
const title = observable('first');
/** What the test can keep the host from doing: each waits at its gate, once that is closed. */
const gatesByName = new Map<string, ReturnType<typeof gate<void>>>();
/**
 * Names in the order in which calls came to `pass`, since a gate was last closed.
 */
const arrivals: string[] = [];
let storedUserId: string | undefined;
/**
 * The user opened by the first sign-in. Unlike `storedUserId` it is kept after a sign-out, and
 * commands that use it need a sign-in first.
 */
let me: Person;
let server: FrontendServer;

registerIdentityContractResolver(() => ({
  controller: idlePairingController,
  session: {
    getUserId: async () => storedUserId,
    async setUserIdAndSecretKey(userId, secretKey) {
      storedUserId = userId;
      // Opens the user once per process. A later sign-in as another user changes the stored ID
      // alone, and the commands go on working with the first.
      me ??= await boot(userId, secretKey);
    },
    async logout() {
      storedUserId = undefined;
    },
  },
}));

/**
 * Derives the public keys from the secret one, so an ID and that key are all a sign-in has to
 * supply. The signed user is also saved in the personal data context, and `me` then carries keys,
 * user and contexts together.
 */
async function boot(userId: string, secretKey: string): Promise<Person> {
  const keys = hydrateKeys(secretKey);
  const { publicKey, publicBoxKey } = keys;
  const user = signUserObject({ userId, name: 'Host', publicKey, publicBoxKey }, secretKey);
  signAs({ userId, keys, user });
  const testUser = await openTestUser({ userId, isSingleton: true });
  const personal = testUser.userContext.userDataContext;
  await Users(personal).save({ ...user });
  testUser.userContext.deviceId(newid());
  return { ...testUser, keys, user, personal };
}

/**
 * Notes the name before waiting, so a test can tell that a call is being held. Without a gate of
 * that name, or with one already opened, it goes straight on.
 */
async function pass(name: string): Promise<void> {
  arrivals.push(name);
  await gatesByName.get(name)?.opened;
}

function notesOf({ tableContainer }: DataContext) {
  return tableContainer.getTable<Note>(notesMetaData());
}

/**
 * The edition is fixed when the resolver is registered and `echo` adds it to its input: `{ text:
 * 'a' }` comes back from the second one as `{ text: 'a', edition: 'second' }`. The tables depend
 * on the data context that is asked for.
 */
function resolutionOf(edition: string, dataContext: DataContext): ContractResolution {
  const toolFns = {
    echo: (input: object) => ({ ...input, edition }),
    hold: () => pass('hold'),
    readVariable: (name: string, { getVariable }: ToolRunContext) => getVariable(name),
    whoCalls: (_: unknown, run: ToolRunContext) => [run.actorUserId, run.dataContextId],
  };
  const entries = Object.entries(toolFns).map(([name, toolFn]) => [
    name,
    { tool: { name, accessLevel: AccessLevel.Reader }, toolFn },
  ]);
  return {
    contractId: notebook.contractId,
    version: 1,
    tools: Object.fromEntries(entries),
    tables: { notes: notesOf(dataContext) },
    observables: { title },
    observableWritability: { title: true },
    forwardCallContext: true,
    // Never refuses, so any refusal that a test sees is made elsewhere. It passes the gate named
    // after the operation, such as `run` or `subscribe`; a run of `hold` therefore passes two
    // gates, this one and then its own.
    permissionCheck: ({ operation }) => pass(operation).then(() => true),
  };
}

export const commands = {
  // Can be called again after `stopListening`; `server` is then the newest one. It returns the
  // token that a client has to present.
  async listen() {
    server = await setupFrontendServer({
      resolveVariable: async ({ variableName }) => `value of ${variableName}`,
    });
    return getClientToken();
  },
  stopListening: () => server.dispose(),
  /** Stands in for device connections, whose handshake would have proved the identity presented. */
  async listenForDevices(port: number) {
    const httpServer = createServer();
    new Server(httpServer).on('connection', (socket) => {
      // One router for each connection, all for the same user. The identity is taken from the
      // handshake as presented.
      createUserContextContractProviderRouter(socketIoContractTransport(socket), {
        userContext: me.userContext,
        remoteIdentity: socket.handshake.auth.identity,
      });
    });
    // `listen` returns the server and reports its success later, so waiting for the event from
    // here on does not miss it.
    await once(httpServer.listen(port, '127.0.0.1'), 'listening');
  },
  // Registering again under the same package puts the new edition in place of the old one.
  registerResolver(edition: string) {
    registerContractResolver(
      notebook.contractId,
      1,
      ({ dataContext }) => resolutionOf(edition, dataContext!),
      { providerPackageId: PACKAGE_ID },
    );
  },
  async publish(groupId?: string) {
    const { toolCatalog } = loaderOf(me.userContext.getDataContext(groupId));
    await publishProvider(toolCatalog, PACKAGE_ID, [{ definition: notebook }]);
  },
  // Registers through the imported copy and not through this module's own import, so an answer
  // shows that both use the same set of resolvers.
  async provideByAnotherCopy(libraryUrl: string, contractId: string) {
    const library: typeof import('../../sdk/index') = await import(libraryUrl);
    const tools = { echo: { tool: { name: 'echo', accessLevel: 0 }, toolFn: () => 'other copy' } };
    library.registerContractResolver(contractId, 1, () => ({ contractId, version: 1, tools }));
  },
  async foundGroup(members: [Identity, GroupMemberRole][]) {
    const group = await foundGroup(me);
    for (const [member, role] of members) await addMember(group, member, role);
    return group.dataContextId;
  },
  // Spreads the existing row so that only its state changes. The notebook must have been
  // published, or there is no row to start from.
  async quarantine(toolName: string) {
    const row = await Tools().get(deriveToolCatalogId({ ...notebook, toolName }));
    await Tools().save({ ...row!, catalogState: 'quarantined' });
  },
  toolRowCount: (groupId?: string) => Tools(me.userContext.getDataContext(groupId)).count(),
  async markRegistered() {
    // The promise yields the variable itself, which is set by calling it with a value.
    (await registrationStatusPvar.loadingPromise)('today');
    await registrationStatusPvar.loadingPromise;
  },
  // Replaces any gate of this name, so one that still holds a call must be opened first: `open`
  // reaches only the newest. Clearing the arrivals makes each test count from here.
  close(name: string) {
    gatesByName.set(name, gate());
    arrivals.length = 0;
  },
  // The opened gate stays in the map and lets later calls through; a name that was never closed is
  // ignored.
  open: (name: string) => gatesByName.get(name)?.open(),
  arrivals: () => arrivals,
  // Writes to the personal table directly and not through the contract. The client hears of it as
  // a change in the table.
  saveNote: (text: string) => notesOf(me.personal).save({ noteId: newid(), title: text }),
  setTitle: (text: string) => void title(text),
  // The count is what tells a test whether a subscription was left behind or doubled.
  title: () => ({ value: title(), followerCount: title.subscriberCount() }),
};

serveCommands(commands);
