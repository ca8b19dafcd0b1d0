/*
 * Answers the local folders contract by passing tool calls and event subscriptions on to the
 * folders object of the running device. Asking for a grant is kept for the user; the other tools
 * are open from Reader up and receive a description of the caller, by which the folders object can
 * judge. Picking a folder is left to the host, which has to register before a picker can be shown.
 * Events pass a filter that uses the same description of the caller.
 */
import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { provideSystemContract, selfTool } from '../../sdk/contracts/provider/system-provider';
import { getLocalFoldersContractDefinition } from '../../sdk/contracts/system/local-folders';
import type { LocalFoldersContract } from '../../sdk/contracts/system/local-folders-shape';
import type {
  ContractCallContext,
  ContractEventSource,
  ToolRunContext,
} from '../../sdk/contracts/types';
import { AccessLevel } from '../../sdk/system/levels';
import type { FolderCaller } from '../folders/grants';
import type { FolderEvent } from '../folders/local-folders';
import type { ConnectionManager } from '../net/connection-manager';
import { getDeviceRuntime } from '../runtime/device-runtime';

export interface LocalFoldersHost {
  /** Asks the user for a folder. Nothing when they cancel. */
  pickFolder(): Promise<string | undefined>;
}

/**
 * Stays undefined on a host that registers none, and pickFolder then throws.
 */
let host: LocalFoldersHost | undefined;

export function registerLocalFoldersHost(given: LocalFoldersHost): void {
  // A later registration replaces the earlier one. The variable is read at the time of picking, so
  // a host may register after provideLocalFolders has run.
  host = given;
}

/** Serves blocks to the connected members of a grant's group from now on, and pulls them from there. */
export function installLocalFoldersBlockExchange(
  connectionManager: ConnectionManager,
  userContext: UserContext,
): void {
  getDeviceRuntime(userContext).folders.exchange.attach(connectionManager);
}

export function provideLocalFolders(): void {
  provideSystemContract<LocalFoldersContract>(
    getLocalFoldersContractDefinition,
    (dataContext: DataContext) => {
      const { folders } = getDeviceRuntime(dataContext.userContext);
      // The group comes from the data context and not from the caller's input, so a caller cannot
      // name another group. Tools and events both use this.
      const callerOf = ({ callerPackageId }: ContractCallContext): FolderCaller => ({
        callerPackageId,
        groupId: dataContext.groupId,
      });
      // The grant decides, whatever the caller's role.
      const granted = <Input, Output>(method: (input: Input, caller: FolderCaller) => Output) => ({
        accessLevel: AccessLevel.Reader,
        // Methods such as folders.list are handed over detached from their object, and call gives
        // them folders as their this again. Without it, a method that uses this would fail.
        run: (input: Input, context: ToolRunContext) =>
          method.call(folders, input, callerOf(context)),
      });
      return {
        tools: {
          requestGrant: selfTool((request) => folders.requestGrant(request, pickFolder)),
          listGrants: granted((_input, caller) => folders.listGrants(caller)),
          revokeGrant: granted(folders.revokeGrant),
          list: granted(folders.list),
          stat: granted(folders.stat),
          readRange: granted(folders.readRange),
          index: granted(folders.index),
          getFileBlocks: granted(folders.getFileBlocks),
          assemble: granted(folders.assemble),
          getJob: granted(folders.getJob),
          cancelJob: granted(folders.cancelJob),
          move: granted(folders.move),
          trash: granted(folders.trash),
          purgeTrash: granted(folders.purgeTrash),
        },
        events: {
          changed: eventSource((handler) => folders.watch.listen(handler)),
          jobProgress: eventSource((handler) => folders.jobs.progress.add(handler)),
          jobFinished: eventSource((handler) => folders.jobs.finishes.add(handler)),
        },
        // The event is cast because its type is not known here, and its name is left aside, as
        // mayHear goes by the event and the caller.
        eventFilter: (_name, event, caller) =>
          folders.mayHear(event as FolderEvent, callerOf(caller)),
      };
    },
  );
}

async function pickFolder(): Promise<string | undefined> {
  if (!host) throw new Error('This host has no folder picker; give an absolutePath');
  // Undefined means that the user cancelled, which is no error here.
  return host.pickFolder();
}

function eventSource(
  listen: (handler: (event: unknown) => void) => () => void,
): ContractEventSource {
  // Wraps the function that listen returns for stopping into the object with unsubscribe that the
  // contract asks for. Listening begins at subscribe, not when the source is made.
  return { subscribe: (handler) => ({ unsubscribe: listen(handler) }) };
}
