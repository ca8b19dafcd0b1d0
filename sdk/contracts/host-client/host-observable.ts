import { snapshotUnlessMissing } from '../../define/snapshot-package-value';
import { onAbort, unlessAborted } from '../../util/abort';
import { deepEqual } from '../../util/deep-equal';
import { deferred } from '../../util/deferred';
import type { ContractConsumerMembers, ObservableMember } from '../consumer/members';
import { type ConsumerObservable, mirroredObservable } from '../consumer/mirrored-observable';
import { type HostContractLink, whileConnected } from './host-contract-link';
import { subscribeDurably } from './host-subscription';
import { getHostContractTransport } from './host-transport';

export interface HostObservable<Value = unknown> extends ConsumerObservable<Value> {
  /** Settles after the first load, also a failed one, or when the handle is disposed. */
  readonly loadingPromise: Promise<void>;
}

/** A value of the host's that keeps its subscribers across reconnects. */
export function hostObservable(link: HostContractLink, name: string): HostObservable {
  const { accessor, apply } = mirroredObservable(() => link.disposed.throwIfAborted(), queueWrite);
  let remote: ObservableMember | undefined;
  let remoteUpdateCount = 0;
  let writeCount = 0;
  /** Up to this one, all writes have been answered or have failed. */
  let settledWrite = 0;
  let queueEnd = Promise.resolve();
  const { promise: loadingPromise, resolve: settleLoading } = deferred();
  onAbort(link.disposed, settleLoading);

  // The members end their own subscription when their connection goes.
  function follow(members: ContractConsumerMembers) {
    const member = members.observable(name, false, () => {}, takeRemoteValue);
    remote = member;
    void member.loaded.then(() => {
      if (remote === member) settleLoading();
    });
    return {
      ready: member.ready,
      unsubscribe() {
        remote = undefined;
        return true;
      },
    };
  }

  /** The echo of an earlier write must not take the place of what was typed since. */
  function takeRemoteValue(value: unknown): void {
    remoteUpdateCount++;
    if (settledWrite === writeCount) apply(value);
  }

  function settle(value: unknown): void {
    settledWrite = writeCount;
    apply(value);
  }

  function queueWrite(value: unknown): void {
    const number = ++writeCount;
    const isLatest = () => number === writeCount;
    queueEnd = queueEnd
      .then(() => write(value, isLatest))
      .catch((error) => recover(error, isLatest))
      // A subscriber that throws must not stop the writes behind this one.
      .catch((error) => console.error('Contract observable set failed', error))
      .then(() => {
        settledWrite = number;
      });
  }

  async function write(value: unknown, isLatest: () => boolean): Promise<void> {
    // A write is meant for the connection of that moment, if the host is there, and must not outlive it.
    const { members, signal } = await link.connectInTime(
      getHostContractTransport() ? link.changed : link.disposed,
    );
    const updatesBefore = remoteUpdateCount;
    const answer = await whileConnected(signal, () =>
      members.setObservable(name, snapshotUnlessMissing(value)),
    );
    if (signal.aborted || !isLatest()) return;
    const isNewest = remoteUpdateCount === updatesBefore || deepEqual(remote?.observable(), answer);
    if (isNewest) settle(answer);
    else await showRemoteValue(isLatest); // somebody else's write may have come after ours
  }

  /** Shows the host's value again after a failed write. */
  async function recover(error: unknown, isLatest: () => boolean): Promise<void> {
    if (link.disposed.aborted) return;
    console.error('Contract observable set failed', error);
    await showRemoteValue(isLatest);
  }

  async function showRemoteValue(isLatest: () => boolean): Promise<void> {
    const member = remote;
    if (!member) return;
    await unlessAborted(member.refresh(), link.changed).catch(() => {});
    if (isLatest() && remote === member) settle(member.observable());
  }

  subscribeDurably(link, follow);
  return Object.assign(accessor, { loadingPromise });
}
