import type { StoreReads } from '../mesh/store-reads';
import type { DisuseLog } from './disuse-log';
import type { HostChunkStorage } from './host-chunk-storage';
import type { StoreSources } from './local-stores';

/** What the collector, the listing and the migration work on. */
export interface FileContext {
  readonly sources: StoreSources;
  readonly storage: HostChunkStorage;
  readonly disuse: DisuseLog;
  readonly wasRead: StoreReads['wasRead'];
  /** Aborted when the runtime is disposed. */
  readonly signal: AbortSignal;
}
