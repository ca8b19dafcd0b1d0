// The whole application, with what a test cannot do through `orvel`. `startCliHost` runs it.
import '../../../server/main';
import { requirePackage } from '../../../orvel-device/packages/contexts';
import { clearRemoteCheckCache } from '../../../orvel-device/packages/feed/check-feed';
import { getUserContext } from '../../../sdk/context/current';
import { type Package, Packages } from '../../../sdk/data/packages/packages';
import { setUserTrustLevel } from '../../../sdk/data/users/trust-levels';
import { subscribe } from '../../../sdk/events/events';
import { rpcClientCalls } from '../../../sdk/events/rpc';
import type { LogLevel } from '../../../sdk/logging/console-logs-table';
import type { TrustLevel } from '../../../sdk/system/levels';
import { setDbAccessEnabled } from '../../../server/loopback/db-access';
import { scheduleRemoteCheck } from '../../../server/packages/start-up';
import { serveCommands } from '../commands';
import { memberCommands } from '../member-commands';

const recordedEvents: unknown[] = [];

const commands = {
  ...memberCommands,
  /** As the menu's checkbox does. */
  setDbAccessEnabled,
  log: (level: LogLevel, ...args: unknown[]) => console[level](...args),
  /** Answers what the first client answers. */
  emitToClients: () => rpcClientCalls.emitEvent({ name: 'test', data: undefined }),
  recordEvents: (name: string) => void subscribe(name, ({ data }) => recordedEvents.push(data)),
  recordedEvents: () => recordedEvents,

  async trust(userId: string, level: TrustLevel): Promise<void> {
    await setUserTrustLevel(userId, level, (await getUserContext()).userDataContext);
  },

  /** As the package's settings screen does. */
  async editPackage(packageId: string, changes: Partial<Package>, groupId?: string): Promise<void> {
    const store = (await getUserContext()).getDataContext(groupId);
    await Packages(store).signAndSave({ ...(await requirePackage(store, packageId)), ...changes });
  },
  /** What the store has selected, and what runs of it here. Asked often, `orvel` would keep the machine busy. */
  async packageState(packageId: string, groupId: string) {
    const store = (await getUserContext()).getDataContext(groupId);
    const { activePackageVersionId: selectedId } = await requirePackage(store, packageId);
    const state = store.packageLoader?.getPackageRuntimeState(packageId);
    const { status, running, lastError } = state ?? {};
    return { status, selectedId, runningId: running?.packageVersionId, error: lastError?.message };
  },
  /** What a new start would do after a minute. */
  async checkFeeds(): Promise<void> {
    clearRemoteCheckCache();
    await scheduleRemoteCheck(await getUserContext());
  },
};
export type CliHostCommands = typeof commands;

serveCommands(commands);
