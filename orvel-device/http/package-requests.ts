/*
 * Makes HTTPS requests for packages, giving each request a deadline and a way to be cancelled, and
 * each package a shared memory budget. A request is encoded and checked, registered under its
 * package and request id, charged to the budget, given its credential if it names one, and then
 * handed to `sendRequest`. The timer and `cancel` both act through one abort controller, whose
 * signal reaches the wait for the secret as well as the sending. However the request ends, the
 * `finally` block takes back the timer, the charge and the registration.
 */
import {
  HTTP_DEFAULT_TIMEOUT_MS,
  HTTP_MAX_TIMEOUT_MS,
  type HttpRequest,
  type HttpResponse,
} from '../../sdk/contracts/system/http';
import { packageScopedPersistentVarName } from '../../sdk/data/settings/names';
import { getPackageNetworkPolicy } from '../../sdk/package-runtime/network-policies';
import { unlessAborted } from '../../sdk/util/abort';
import { encodeRequest } from './request-form';
import { type Credential, sendRequest } from './send-request';

/** Reads a package's own variable as text; the empty text when it has no value. */
export type SecretReader = (
  packageId: string,
  name: string,
  scope: 'user' | 'device',
) => Promise<string>;

/** What one package's open requests may hold of the host's memory, which no worker's limit counts. */
export const MAX_BYTES_IN_FLIGHT = 256 * 1024 * 1024;
/** Charged for each request besides its bodies, so that the number of sockets has a bound too. */
const CONNECTION_BYTES = 256 * 1024;

/** The HTTPS requests that the host makes for the packages of one data context. */
export class PackageRequests {
  readonly #dataContextId: string;
  readonly #readSecret: SecretReader;
  readonly #abortsByKey = new Map<string, AbortController>();
  readonly #heldBytesByPackageId = new Map<string, number>();

  constructor(dataContextId: string, readSecret: SecretReader) {
    this.#dataContextId = dataContextId;
    this.#readSecret = readSecret;
  }

  async request(packageId: string, input: HttpRequest): Promise<HttpResponse> {
    const { requestId, credentialRef, timeoutMs = HTTP_DEFAULT_TIMEOUT_MS } = input;
    // `cancel` builds the same key, so the two must change together. The package id lets two
    // packages use the same request id.
    const key = `${packageId}:${requestId}`;
    if (this.#abortsByKey.has(key)) throw new Error(`Request ${requestId} is still in flight`);
    // Put as a negation so that NaN is refused too: `timeoutMs <= 0` would be false for it.
    if (!(timeoutMs > 0)) throw new Error('timeoutMs must be above 0');
    // Throws before there is a timer, charge or registration to undo. Nothing is awaited between
    // the duplicate check and `set`, so two calls with one id cannot both get through.
    const request = encodeRequest(input);
    // Without a policy the list is empty, and `sendRequest` then refuses every host.
    const allowedHosts = this.#policyOf(packageId)?.allowedHosts ?? [];

    const abort = new AbortController();
    const deadlineMs = Math.min(timeoutMs, HTTP_MAX_TIMEOUT_MS);
    const timer = setTimeout(
      () => abort.abort(new Error(`The request timed out after ${deadlineMs} ms`)),
      deadlineMs,
    );
    this.#abortsByKey.set(key, abort);
    let heldBytes = 0;
    const hold = (byteCount: number) => {
      // Counted before the check, so that a refused charge is given back in `finally` as well. A
      // request without a body costs 256 KiB, so 1024 of them reach the 256 MiB exactly and pass,
      // and one more throws.
      heldBytes += byteCount;
      if (this.#addHeldBytes(packageId, byteCount) <= MAX_BYTES_IN_FLIGHT) return;
      throw new Error('The package has too many requests in flight; let some of them finish first');
    };
    try {
      hold(CONNECTION_BYTES + (request.body?.length ?? 0));
      const { signal } = abort;
      const credential =
        credentialRef === undefined
          ? undefined
          : await unlessAborted(this.#credential(packageId, credentialRef), signal);
      return await sendRequest(request, { allowedHosts, credential, signal, hold });
    } finally {
      clearTimeout(timer);
      this.#addHeldBytes(packageId, -heldBytes);
      this.#abortsByKey.delete(key);
    }
  }

  /** True when the package had such a request in flight. */
  cancel(packageId: string, requestId: string): boolean {
    const abort = this.#abortsByKey.get(`${packageId}:${requestId}`);
    // An aborted request stays in the map until its `finally` runs, so a second cancel, or one
    // after the timeout, returns false.
    if (!abort || abort.signal.aborted) return false;
    abort.abort(new Error('The request was cancelled'));
    return true;
  }

  async #credential(packageId: string, ref: string): Promise<Credential> {
    const declared = this.#policyOf(packageId)?.credentials.find((one) => one.ref === ref);
    if (!declared)
      throw new Error(`Permission denied: the package declares no credential "${ref}"`);
    const { secretVar, scope = 'user', header, format } = declared;
    const secret = (await this.#readSecret(packageId, secretVar, scope)).trim();
    if (!secret) {
      const name = packageScopedPersistentVarName(packageId, secretVar);
      throw new Error(
        `Credential "${ref}" needs the ${scope} variable "${name}": enter it under Variables in Personal, not in a group, whose members could copy it`,
      );
    }
    // Unlike `replace` with a string, this fills every placeholder and keeps a `$&` in the secret
    // as it is.
    const value = format.split('{secret}').join(secret);
    // Checked here, since the library's refusal would quote the value.
    if (/[^\t\x20-\x7e]/.test(value))
      throw new Error(`Credential "${ref}" cannot be sent as a header`);
    return { header, value };
  }

  #addHeldBytes(packageId: string, byteCount: number): number {
    const total = (this.#heldBytesByPackageId.get(packageId) ?? 0) + byteCount;
    this.#heldBytesByPackageId.set(packageId, total);
    return total;
  }

  #policyOf(packageId: string) {
    return getPackageNetworkPolicy(this.#dataContextId, packageId);
  }
}
