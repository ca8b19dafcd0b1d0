// The first script in every package's compartment, and all that the package sees of the system.
// The script has no powers of its own: a package that tampers with it can only harm itself.
import type { GuestContext, GuestGlobals, GuestHandler } from '../../sdk/define/guest-interface';
import type { WirePayload } from '../codec/format';
import { toolHandlerName } from '../handler-names';
import { checkContract, checkFunction, checkText } from './argument-checks';
import { createGuestCodec } from './codec';
import { type CallHost, contextFunctions } from './context';
import { createListen, later } from './listening';

/** The globals that the bridge gives the compartment before this script runs. */
export interface GuestEndowments {
  /**
   * The byte arrays follow as arguments of their own, and the JSON refers to them by position.
   */
  __orvelHostCall(
    member: string,
    json: string,
    invocationId: string | undefined,
    ...bytes: Uint8Array[]
  ): Promise<WirePayload>;
  __orvelMaxWireChars: number;
  __orvelMaxWireDepth: number;
}

/** The globals that this script gives the bridge. */
export interface GuestControls {
  __orvelSetDeviceId(id: string): void;
  __orvelStart(): Promise<null>;
  __orvelStop(): Promise<null>;
  __orvelInvoke(
    member: string,
    argsJson: string,
    invocationId: string | undefined,
    callerUserId: string | undefined,
    ...bytes: Uint8Array[]
  ): Promise<WirePayload>;
}

/**
 * Either limit may be missing, and the codec then uses its default. Without the host call a
 * context can still be made, but its calls to the host are rejected.
 */
const { __orvelHostCall, __orvelMaxWireChars, __orvelMaxWireDepth } =
  globalThis as Partial<GuestEndowments>;
const codec = createGuestCodec(__orvelMaxWireChars, __orvelMaxWireDepth);
/**
 * Both registerHandler and createListen work with this map, and __orvelInvoke looks up each call
 * in it. A name has one handler at a time, and registerHandler replaces an earlier one.
 */
const handlersByName = new Map<string, GuestHandler>();
const listen = createListen(handlersByName);
const startHooks: ((ctx: GuestContext) => unknown)[] = [];
const stopHooks: (() => unknown)[] = [];
/**
 * A getter, so that a context made before __orvelSetDeviceId runs still shows the id that is set
 * later.
 */
const deviceIdMember = { get: () => deviceId };
let deviceId = '';
let hasStarted = false;

Object.assign(globalThis, {
  registerHandler,
  registerContractTool(contractId, version, toolName, handler) {
    checkContract(contractId, version);
    checkText(toolName, 'toolName');
    registerHandler(toolHandlerName(contractId, version, toolName), handler);
  },
  onWorkerStart(hook) {
    checkFunction(hook, 'onWorkerStart expects a function');
    startHooks.push(hook);
  },
  onWorkerStop(hook) {
    checkFunction(hook, 'onWorkerStop expects a function');
    stopHooks.push(hook);
  },

  __orvelSetDeviceId(id) {
    checkText(id, 'deviceId');
    deviceId = id;
  },
  async __orvelStart() {
    // Set before the hooks run, so that a stop during the start still runs the stop hooks.
    hasStarted = true;
    const ctx = createContext();
    // Taking the hooks out of the list keeps a second start from running them again. The first
    // hook to fail fails the start, though the others are not cancelled.
    await Promise.all(startHooks.splice(0).map((hook) => later(() => hook(ctx))));
    return null;
  },
  async __orvelStop() {
    const hooks = stopHooks.splice(0);
    // A hook that fails neither fails the stop nor keeps it from waiting for the others. Without a
    // start, the hooks are dropped unrun.
    if (hasStarted) await Promise.allSettled(hooks.map((hook) => later(() => hook())));
    return null;
  },
  __orvelInvoke(member, argsJson, invocationId, callerUserId, ...bytes) {
    checkText(member, 'member');
    checkText(argsJson, 'argsJson');
    if (invocationId !== undefined) checkText(invocationId, 'invocationId');
    if (callerUserId !== undefined) checkText(callerUserId, 'callerUserId');
    // Looked up at once, so a handler that replaces this one before the callback runs does not
    // serve this call.
    const handler = handlersByName.get(member);
    return later(() => {
      if (!handler) throw new Error(`No handler registered: ${member}`);
      return handler(codec.decode(argsJson, bytes), createContext(invocationId, callerUserId));
    }).then(codec.encode);
  },
} satisfies GuestGlobals & GuestControls);

function registerHandler(name: string, handler: GuestHandler): void {
  checkText(name, 'handler name');
  checkFunction(handler);
  handlersByName.set(name, handler);
}

/**
 * Each context is new, and its host calls carry the id of the invocation it was made for. The
 * start hooks share one that has neither an invocation nor a caller.
 */
function createContext(invocationId?: string, callerUserId?: string): GuestContext {
  const callHost: CallHost = (member, args) => {
    if (!__orvelHostCall) return Promise.reject(new Error('Host call bridge is not available'));
    const { json, bytes } = codec.encode(args);
    return __orvelHostCall(member, json, invocationId, ...bytes).then((answer) =>
      codec.decode(answer.json, answer.bytes),
    );
  };
  const ctx = contextFunctions(callHost, listen);
  Object.defineProperty(ctx, 'deviceId', deviceIdMember);
  Object.defineProperty(ctx, 'callerUserId', { value: callerUserId });
  return Object.freeze(ctx) as GuestContext;
}
