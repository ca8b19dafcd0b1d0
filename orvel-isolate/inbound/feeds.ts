import { keyOfContract } from '../../sdk/contracts/contract-key';
import { findServingVersion } from '../../sdk/contracts/registry/serving-version';
import type { ContractMemberKind, ContractVersion } from '../../sdk/contracts/types';
import type { IsolatedProvidedContract } from '../../sdk/package-runtime/artifact/types';
import { Listeners } from '../../sdk/util/listeners';
import type { PackageBuild } from '../build';
import { tableGatewayOf, variableGatewayOf } from '../services';

/** A member as a subscriber names it: by the version it knows, whichever one implements that. */
export interface FeedAddress extends ContractVersion {
  member: ContractMemberKind;
  name: string;
}

interface Feed {
  readonly address: FeedAddress;
  readonly listeners: Listeners<[value: unknown]>;
  subscriberCount: number;
  /** The subscription at a gateway, for what does not come from the worker. */
  upstream?: Promise<() => void>;
}

/** The events, observables and tables of one package that somebody follows, across its builds. */
export class PackageFeeds {
  readonly #feedsByKey = new Map<string, Feed>();
  #build?: PackageBuild;

  /** Goes on with another build, which may keep an observable somewhere else. */
  follow(build: PackageBuild | undefined): void {
    this.#build = build;
    for (const feed of this.#feedsByKey.values()) {
      if (feed.address.member === 'observable') this.#connect(feed);
    }
  }

  /** Answers the function that ends the subscription, to be called once. */
  subscribe(address: FeedAddress, listener: (value: unknown) => void): () => void {
    const feed = this.#feedsByKey.get(keyOf(address)) ?? this.#open(address);
    const remove = feed.listeners.add(listener);
    feed.subscriberCount++;
    return () => {
      remove();
      if (--feed.subscriberCount === 0) this.#close(feed);
    };
  }

  /** Resolves once no change of the member can be missed any more. */
  async whenLive(address: FeedAddress): Promise<void> {
    await this.#feedsByKey.get(keyOf(address))?.upstream;
  }

  /** Tells the value to those who follow the member under any version that `contract` answers in `build`. */
  publish(
    build: PackageBuild,
    contract: IsolatedProvidedContract,
    { member, name }: Pick<FeedAddress, 'member' | 'name'>,
    value: unknown,
  ): void {
    for (const { address, listeners } of [...this.#feedsByKey.values()]) {
      const isSameMember = address.member === member && address.name === name;
      if (isSameMember && contractBehind(build, address) === contract) listeners.notify(value);
    }
  }

  dispose(): void {
    for (const feed of this.#feedsByKey.values()) this.#close(feed);
  }

  #open(address: FeedAddress): Feed {
    const listeners = new Listeners<[unknown]>('Package subscriber failed');
    const feed: Feed = { address, listeners, subscriberCount: 0 };
    this.#connect(feed);
    this.#feedsByKey.set(keyOf(address), feed);
    return feed;
  }

  #connect(feed: Feed): void {
    const replaced = feed.upstream;
    const upstream: Feed['upstream'] = subscribeUpstream(this.#build, feed.address, (value) => {
      if (feed.upstream === upstream) feed.listeners.notify(value);
    });
    upstream.catch(() => {}); // `whenLive` tells the subscriber
    feed.upstream = upstream;
    endUpstream(replaced);
  }

  #close(feed: Feed): void {
    this.#feedsByKey.delete(keyOf(feed.address));
    endUpstream(feed.upstream);
    feed.upstream = undefined;
  }
}

async function subscribeUpstream(
  build: PackageBuild | undefined,
  address: FeedAddress,
  publish: (value: unknown) => void,
): Promise<() => void> {
  if (!build || address.member === 'event') return () => {};
  const { packageId } = build.manifest;
  if (address.member === 'table') {
    const table = { packageId, tableName: address.name };
    return tableGatewayOf(build.services).subscribe(table, 'dataChanged', publish);
  }
  const observables = contractBehind(build, address)?.observables;
  const variable = observables?.find(({ name }) => name === address.name)?.persistentVar;
  if (!variable) return () => {};
  const { scope, name, defaultValue } = variable;
  return variableGatewayOf(build.services).subscribe({ packageId, scope, name }, (value) =>
    publish(value ?? structuredClone(defaultValue)),
  );
}

/** The contract that a subscriber hears: of another version, once a release has replaced the one that they know. */
function contractBehind(build: PackageBuild, address: FeedAddress) {
  const { options } = build.services;
  const version = findServingVersion(options.registry, address, build.manifest.packageId);
  return build.implementationOf({ ...address, version });
}

function endUpstream(upstream: Feed['upstream']): void {
  upstream?.then((end) => end()).catch(() => {});
}

function keyOf(address: FeedAddress): string {
  return `${keyOfContract(address)}:${address.member}:${address.name}`;
}
