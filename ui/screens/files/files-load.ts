/*
 * Loads a store's files over the host contract and publishes the progress as one observable view.
 * A load is used in order: start connects, then reads the settings with the first page and, if
 * asked, the storage status beside them; loadPage moves between pages; dispose ends it. Each step
 * merges its part into the view, so a screen can show what has arrived while the rest is pending.
 * Failures end up as texts in the view, with separate fields for the listing, the settings and the
 * status.
 */
import { getUserContext } from '../../../sdk/context/current';
import {
  type ContractConsumer,
  createContractConsumer,
} from '../../../sdk/contracts/consumer/consumer';
import { waitForHostContractTransport } from '../../../sdk/contracts/host-client/host-transport';
import { getFileStorageContractDefinition } from '../../../sdk/contracts/system/file-storage';
import type {
  FileListing,
  FileStorageContract,
  FileStorageStatus,
  FileStorageTools,
} from '../../../sdk/contracts/system/file-storage-shape';
import { Groups } from '../../../sdk/data/groups/groups';
import { observable } from '../../../sdk/events/observable';
import { errorMessage } from '../../../sdk/util/errors';

export interface FilesView {
  /** The shown page, once one has loaded. */
  listing?: FileListing;
  /** Where each page starts, from the second up to the shown one. */
  cursors: readonly string[];
  busy: boolean;
  error?: string;
  defaultRetention?: boolean;
  /** The user has removed the group. */
  disabled?: boolean;
  settingsError?: string;
  status?: FileStorageStatus;
  statusError?: string;
}

const PAGE_SIZE = 50;
const LINK_WAIT_MS = 3000;

/** One reading of a store's files, a page at a time. A refresh is a new load with a view of its own. */
export class FilesLoad {
  readonly view = observable<FilesView>({ cursors: [], busy: true });
  readonly #dataContextId: string;
  readonly #disposal = new AbortController();
  #consumer?: ContractConsumer<FileStorageContract>;
  /**
   * Kept apart from the view's busy flag, which is already true before the first page is asked for
   * and would block that call.
   */
  #isLoadingPage = false;

  constructor(dataContextId: string) {
    this.#dataContextId = dataContextId;
  }

  async start(showDeviceStorage: boolean): Promise<void> {
    try {
      const tools = await this.#connect();
      // The two run side by side and each catches its own failures, so a status that can't be read
      // leaves the files alone. The catch below is reached when connecting fails.
      await Promise.all([this.#loadFirstPage(), showDeviceStorage && this.#loadStatus(tools)]);
    } catch (failure) {
      this.#show({ error: describe(failure), busy: false });
    }
  }

  /** Shows the page that starts at the last of the cursors. After a failure the shown one stays. */
  async loadPage(cursors: readonly string[]): Promise<void> {
    // Nothing is loaded before the connection or after dispose, and a call made during another
    // load is dropped, not queued.
    if (!this.#consumer || this.#isLoadingPage) return;
    this.#isLoadingPage = true;
    this.#show({ busy: true, error: undefined });
    try {
      const after = cursors.at(-1);
      const input = { limit: PAGE_SIZE, ...(after && { after }) };
      // The listing is awaited before #show reads the current view, so a status that arrived in
      // the meantime is kept. Listing and cursors change in one update and can't disagree.
      this.#show({ listing: await this.#consumer.tools.listFiles(input), cursors, busy: false });
    } catch (failure) {
      this.#show({ error: describe(failure), busy: false });
    } finally {
      this.#isLoadingPage = false;
    }
  }

  dispose(): void {
    this.#disposal.abort();
    this.#consumer?.dispose();
    this.#consumer = undefined;
  }

  async #connect(): Promise<FileStorageTools> {
    const { signal } = this.#disposal;
    const transport = await waitForHostContractTransport({ timeoutMs: LINK_WAIT_MS, signal }).catch(
      () => Promise.reject(new Error("File storage isn't available on this device right now.")),
    );
    // Dispose may come after the link was found but before this method resumes. Stopping here
    // avoids making a consumer that no later call would dispose of.
    signal.throwIfAborted();
    this.#consumer = createContractConsumer<FileStorageContract>(
      getFileStorageContractDefinition(),
      transport,
      { dataContextId: this.#dataContextId },
    );
    return this.#consumer.tools;
  }

  async #loadFirstPage(): Promise<void> {
    try {
      const { userId, userDataContext } = await getUserContext();
      const isPersonal = this.#dataContextId === userId;
      const group = isPersonal ? undefined : await Groups(userDataContext).get(this.#dataContextId);
      this.#show({ defaultRetention: !group?.fileRetention, disabled: group?.disabled });
    } catch (failure) {
      this.#show({ settingsError: describe(failure) });
    }
    // For a disabled group loadPage is not called, so busy has to be cleared here. A failed
    // settings read leaves disabled undefined, and the page is still loaded.
    if (this.view().disabled) this.#show({ busy: false });
    else await this.loadPage([]);
  }

  async #loadStatus(tools: FileStorageTools): Promise<void> {
    try {
      this.#show({ status: await tools.getStatus() });
    } catch (failure) {
      this.#show({ statusError: describe(failure) });
    }
  }

  /**
   * Fields that are left out keep their value, while an explicit undefined overwrites it, which is
   * how loadPage clears an old error.
   */
  #show(changes: Partial<FilesView>): void {
    this.view({ ...this.view(), ...changes });
  }
}

function describe(failure: unknown): string {
  const text = errorMessage(failure);
  return text.includes('does not provide tool')
    ? "This device's Orvel needs updating to show files."
    : text;
}
