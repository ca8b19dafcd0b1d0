import { type Deferred, deferred } from '../util/deferred';
import type { GuestContext } from './guest-interface';

let context: GuestContext | undefined;
let start: Deferred<GuestContext> | undefined;

/** Connects the package's own variables, events and observables with `host`. */
export function setPackageContext(host: GuestContext): void {
  context = host;
  start?.resolve(host);
}

/** The context of the start hooks; nothing before the start, and outside a worker. */
export function packageContext(): GuestContext | undefined {
  return context;
}

/**
 * The package's context, once it has started. Outside a worker, where it never will, nothing.
 *
 * @example
 * const ctx = await whenPackageStarts();
 */
export function whenPackageStarts(): Promise<GuestContext> | undefined {
  if (context) return Promise.resolve(context);
  if (!('onWorkerStart' in globalThis)) return undefined;
  start ??= deferred();
  return start.promise;
}
