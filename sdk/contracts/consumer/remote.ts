/*
 * Offers a contract's tools per device, sending each call over the given transport with the device
 * id attached. One map holds the current consumer of each device and also decides whether a handle
 * still works, so removing its entry is all that disposing a handle takes. Tables, observables and
 * events are proxies that throw when a member is read by name.
 */
import { isFilledText } from '../../util/text';
import { CONTRACT_REQUEST_CHANNEL } from '../channels';
import type {
  ContractCall,
  ContractDefinition,
  ContractMemberKind,
  ContractVersion,
  IContractTransport,
} from '../types';
import {
  type ContractConsumer,
  type ContractShape,
  membersByName,
  type UntypedContract,
} from './consumer';

export interface RemoteContractConsumer<Shape extends ContractShape = UntypedContract>
  extends ContractVersion {
  /** The contract on another device, always as the same consumer until that is disposed. Only its tools work. */
  device(deviceId: string): ContractConsumer<Shape>;
  dispose(): void;
}

/** Runs a contract's tools on other devices, through the router at the other end of `transport`. */
export function createRemoteContractConsumer<Shape extends ContractShape = UntypedContract>(
  definition: ContractDefinition,
  transport: IContractTransport,
  { dataContextId }: { dataContextId?: string } = {},
): RemoteContractConsumer<Shape> {
  const { contractId, version } = definition;
  const label = `Remote contract consumer ${contractId} v${version}`;
  const consumersByDeviceId = new Map<string, ContractConsumer<ContractShape>>();
  let isDisposed = false;

  function createDeviceConsumer(deviceId: string): ContractConsumer<ContractShape> {
    // A handle works as long as the map holds this very object. After a dispose and a new
    // `device('laptop')` the id is present again, but the old handle stays dead.
    const isLive = (): boolean => consumersByDeviceId.get(deviceId) === consumer;
    // Async, so that a disposed handle makes the tool call reject instead of throwing. The check
    // comes before sending; a call already on its way still gets its answer.
    const run = async (name: string, args: unknown[]) => {
      if (!isLive()) throw new Error(`${label} for device ${deviceId} is disposed`);
      const call: ContractCall = {
        contractId,
        version,
        member: 'tool',
        name,
        operation: 'run',
        args,
        targetDeviceId: deviceId,
      };
      if (dataContextId) call.dataContextId = dataContextId;
      return transport.emit(CONTRACT_REQUEST_CHANNEL, call);
    };
    const consumer: ContractConsumer<ContractShape> = {
      contractId,
      version,
      tools: membersByName(definition.tools, ({ name }) => {
        return (...args: unknown[]) => run(name, args);
      }),
      tables: inaccessibleMembers('table'),
      observables: inaccessibleMembers('observable'),
      events: inaccessibleMembers('event'),
      loadingPromise: Promise.resolve(),
      dispose() {
        // Without the check, disposing an old handle again would remove its successor.
        if (isLive()) consumersByDeviceId.delete(deviceId);
      },
    };
    return consumer;
  }

  return {
    contractId,
    version,
    device(deviceId) {
      if (isDisposed) throw new Error(`${label} is disposed`);
      if (!isFilledText(deviceId))
        throw new Error('device(deviceId) requires a non-empty device id');
      const consumer = consumersByDeviceId.get(deviceId) ?? createDeviceConsumer(deviceId);
      consumersByDeviceId.set(deviceId, consumer);
      return consumer as ContractConsumer<Shape>;
    },
    dispose() {
      // Clearing the map ends the present handles; the flag keeps `device` from filling it again.
      isDisposed = true;
      consumersByDeviceId.clear();
    },
  };
}

function inaccessibleMembers(kind: ContractMemberKind): Record<string, never> {
  return new Proxy(
    {},
    {
      get(_target, name) {
        // Awaiting an object reads `then`, and `JSON.stringify` reads `toJSON`. These and symbol
        // lookups have to find undefined, or merely passing the object along could throw.
        if (typeof name !== 'string' || name === 'then' || name === 'toJSON') return undefined;
        throw new Error(
          `Contract ${kind} '${name}' is not remotely accessible yet; only tools can be called on a remote device`,
        );
      },
    },
  );
}
