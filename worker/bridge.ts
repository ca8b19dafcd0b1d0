import {
  type CodecLimits,
  DEFAULT_CODEC_LIMITS,
  MAX_PACKAGE_VALUES,
  type WireValue,
} from './codec/format';
import { decodeWirePayload, encodeWirePayload } from './codec/wire-codec';
import type { GuestControls, GuestEndowments } from './guest/bootstrap';
import { GUEST_BOOTSTRAP_SOURCE } from './guest/source';
import { normalizeWireError, wireErrorToError } from './wire-error';

export type HostMember = (args: WireValue, call?: { invocationId: string }) => unknown;

export interface BridgeOptions {
  hostContracts: Readonly<Record<string, HostMember | undefined>>;
  codecLimits?: CodecLimits;
}

/** Runs a package's code. */
export interface GuestRuntime {
  readonly globalObject: object;
  /** Answers the source's completion value. */
  evalCode(source: string): unknown;
  dispose(): void;
}

export type GuestRuntimeMaker = (endowments: GuestEndowments) => GuestRuntime;

export function createBridge(options: BridgeOptions, createRuntime: GuestRuntimeMaker): Bridge {
  return new Bridge(options, createRuntime);
}

/** The one door of a guest. Only text and copied bytes pass it, never an object of either side. */
export class Bridge {
  readonly #hostContracts: BridgeOptions['hostContracts'];
  readonly #limits: CodecLimits;
  /** The limits of what the package hands out, which goes on to the host. */
  readonly #packageLimits: CodecLimits;
  readonly #runtime: GuestRuntime;
  #isDisposed = false;

  constructor(options: BridgeOptions, createRuntime: GuestRuntimeMaker) {
    this.#hostContracts = options.hostContracts;
    this.#limits = options.codecLimits ?? DEFAULT_CODEC_LIMITS;
    this.#packageLimits = { ...this.#limits, maxValues: MAX_PACKAGE_VALUES };
    this.#runtime = createRuntime({
      __orvelHostCall: (member, json, invocationId, ...bytes) =>
        this.#callHost(member, json, invocationId, bytes),
      __orvelMaxWireChars: this.#limits.maxChars,
      __orvelMaxWireDepth: this.#limits.maxDepth,
    });
    this.evalGuest(GUEST_BOOTSTRAP_SOURCE, 'guest-bootstrap.js');
  }

  evalGuest(source: string, filename?: string, { deviceId }: { deviceId?: string } = {}): unknown {
    this.#assertLive();
    if (deviceId !== undefined) this.#guest('__orvelSetDeviceId')(deviceId);
    // The name is for stack traces. Whatever could end the comment is taken out of it.
    const naming = filename ? `\n//# sourceURL=${filename.replace(/[^\w.@/-]/g, '_')}` : '';
    return this.#runtime.evalCode(source + naming);
  }

  /** Runs `body` as that of an asynchronous function, and answers a checked copy of its result. */
  async evalGuestAsync(body: string, filename?: string): Promise<WireValue> {
    const result = await this.evalGuest(`(async () => {\n${body}\n})()`, filename);
    const { json, bytes } = encodeWirePayload(result ?? null, this.#limits);
    return decodeWirePayload(json, bytes, this.#limits);
  }

  async start(): Promise<void> {
    this.#assertLive();
    await this.#guest('__orvelStart')();
  }

  async stop(): Promise<void> {
    if (!this.#isDisposed) await this.#guest('__orvelStop')();
  }

  async invoke(
    member: string,
    args: unknown = null,
    invocationId?: string,
    callerUserId?: string,
  ): Promise<WireValue> {
    this.#assertLive();
    const { json, bytes } = encodeWirePayload(args, this.#limits);
    const invoke = this.#guest('__orvelInvoke');
    const answer = await invoke(member, json, invocationId, callerUserId, ...bytes);
    if (typeof answer !== 'object' || answer === null) {
      throw new Error('Guest invoke must return a wire payload');
    }
    return decodeWirePayload(answer.json, answer.bytes, this.#packageLimits);
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#runtime.dispose();
  }

  /** Answers the sandbox's calls to the host. The package can call this itself, with anything at all. */
  async #callHost(member: unknown, json: unknown, invocationId: unknown, bytes: unknown[]) {
    this.#assertLive();
    try {
      const args = decodeWirePayload(json, bytes, this.#packageLimits);
      await undefined; // the host's code never runs beneath the guest's on the stack
      const act = typeof member === 'string' ? this.#hostMember(member) : undefined;
      if (!act) throw new Error(`Host contract member not granted: ${String(member)}`);
      const result = await act(
        args,
        typeof invocationId === 'string' ? { invocationId } : undefined,
      );
      return encodeWirePayload(result ?? null, this.#limits);
    } catch (error) {
      throw wireErrorToError(normalizeWireError(error));
    }
  }

  /** Finds a member that the host grants. One that every record inherits, such as "constructor", is none. */
  #hostMember(name: string): HostMember | undefined {
    const member = this.#hostContracts[name];
    return member === Reflect.get(Object.prototype, name, this.#hostContracts) ? undefined : member;
  }

  #guest<Name extends keyof GuestControls>(name: Name): GuestControls[Name] {
    const control = (this.#runtime.globalObject as GuestControls)[name];
    if (typeof control !== 'function') throw new Error(`Guest ${name} is not available`);
    return control;
  }

  #assertLive(): void {
    if (this.#isDisposed) throw new Error('Bridge disposed');
  }
}
