// A remote client that uses the host's contracts as the window does.
import '../../sdk/index';
import { setDefaultClientUserContext } from '../../sdk/context/client-user-context';
import { getUserContext } from '../../sdk/context/current';
import { CONTRACT_REQUEST_CHANNEL } from '../../sdk/contracts/channels';
import { hostContract } from '../../sdk/contracts/host-client/host-contract';
import { waitForHostContractTransport } from '../../sdk/contracts/host-client/host-transport';
import type { IdentityContract } from '../../sdk/contracts/system/identity-shape';
import { identityContractId } from '../../sdk/system/ids';
import { HostLink } from '../../shared/host-link';
import { serveCommands } from '../support/commands';
import { loaderOf } from '../support/providers';
import { type Notebook, notebook } from './notebook';

/**
 * Ten minutes, so that a call left waiting on purpose ends by what the test does and not by a
 * timer.
 */
const NO_TIME_LIMIT = { timeoutMs: 600_000 };
const identity = hostContract<IdentityContract>(identityContractId, 1, {
  ...NO_TIME_LIMIT,
  // The session is asked for before any user has been entered, so this handle names no data
  // context.
  dataContextId: () => undefined,
});
const contract = hostContract<Notebook>(notebook.contractId, 1, NO_TIME_LIMIT);
const heard: string[] = [];
/**
 * Set by `connect`, which has to come before `isConnected`.
 */
let link: HostLink;

export const commands = {
  connect(port: number, token: string) {
    link = new HostLink({ port, getToken: () => token });
  },
  isConnected: () => link.connected(),
  getSession: () => identity.tools.getSession(),
  signIn: (userId: string, secretKey: string) => identity.tools.signIn({ userId, secretKey }),
  signOut: () => identity.tools.signOut(),
  // The observable has no value to give until its first load is over, hence the wait before
  // reading it.
  async pairingState() {
    const { state } = identity.observables;
    await state.loadingPromise;
    return state();
  },
  enter: (userId: string) => setDefaultClientUserContext(userId),
  // Looks in the catalog that this process loads for itself, without asking the host. Before
  // `catalogReady` the answer could be missing merely because loading goes on.
  async providerInOwnCatalog(contractId: string, groupId: string) {
    const loader = loaderOf((await getUserContext()).getDataContext(groupId));
    await loader.catalogReady;
    return loader.getActiveContractProviderPackageId(contractId, 1);
  },
  run: (toolName: string, input?: unknown) => contract.tools[toolName]!(input),
  // The imported copy is never given a link of its own, so `echo` can only reach the host through
  // the transport set up by `connect`.
  async runByAnotherCopy(libraryUrl: string, contractId: string) {
    const library: typeof import('../../sdk/index') = await import(libraryUrl);
    return library.hostContract(contractId, 1, { dataContextId: () => undefined }).tools.echo!();
  },
  /** Any message at all, past the consumer's own care. */
  send: async (message: unknown) =>
    (await waitForHostContractTransport()).emit(CONTRACT_REQUEST_CHANNEL, message),
  saveNote: (title: string) => contract.tables.notes.save({ noteId: '', title }),
  listNotes: () => contract.tables.notes.list({}, { sortBy: ['title'] }),
  // Records the first title before subscribing, then awaits `ready`, so once this command returns
  // the table's changes are being heard too. Each regained connection adds `back`.
  async follow() {
    const { title } = contract.observables;
    await title.loadingPromise;
    heard.push(`title ${title()}`);
    title.subscribe((value) => heard.push(`title ${value}`));
    await contract.tables.notes.dataChanged.subscribe(
      ({ op, dataObject }) => heard.push(`${op} ${dataObject.title}`),
      { onReconnect: () => heard.push('back') },
    ).ready;
  },
  setTitle: (text: string) => void contract.observables.title(text),
  // Empties the array in place and returns what was in it. The subscriptions go on pushing to that
  // same array, so it must not be replaced by a new one.
  takeHeard: () => heard.splice(0),
  heard: () => heard,
  // Ends the notebook's handle only; the identity handle stays usable.
  disposeContract: () => contract.dispose(),
};

serveCommands(commands);
