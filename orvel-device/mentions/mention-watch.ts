import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import type { Subscription } from '../../sdk/events/events';
import { type ObservableSubscription, observable } from '../../sdk/events/observable';
import { mentionTriggersInUse } from '../../sdk/mentions/triggers';
import { deepEqual } from '../../sdk/util/deep-equal';
import { Throttle } from '../../sdk/util/throttle';
import { BUILT_IN_SOURCES, packageSourcesOf } from './sources';

// The shortest pause between two reports of a change. Each makes every chip on screen ask again.
const CHANGE_INTERVAL_MS = 250;

/** Tells when a mentionable record may have changed, and which triggers the sources declare. */
export class MentionWatch {
  readonly changes = observable(0);
  readonly triggers = observable<string[]>(mentionTriggersInUse([]));
  readonly #userContext: UserContext;
  readonly #throttle = new Throttle(() => this.changes(this.changes() + 1), CHANGE_INTERVAL_MS);
  #tableSubscriptions: Subscription[] = [];
  /** Subscriptions to the list of groups, and to the packages of each store. */
  #sourceSubscriptions: ObservableSubscription[] = [];
  /** The followed sources, as text. Packages report changes often, but seldom of their sources. */
  #sourcesStamp = '';
  #isDisposed = false;

  constructor(userContext: UserContext) {
    this.#userContext = userContext;
  }

  /** Begins to watch, at the first call. */
  follow(): void {
    if (this.#sourceSubscriptions.length === 0 && !this.#isDisposed) this.#followStores();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#throttle.dispose();
    for (const subscription of this.#sourceSubscriptions.splice(0)) subscription.dispose();
    this.#watchTables([]);
  }

  #followStores(): void {
    for (const subscription of this.#sourceSubscriptions) subscription.dispose();
    const { userId, groupIds } = this.#userContext;
    const stores = [userId, ...groupIds()].map((id) => this.#userContext.getDataContext(id));
    this.#sourceSubscriptions = [
      groupIds.subscribe(() => this.#followStores()),
      ...stores.flatMap(
        ({ packageLoader }) =>
          packageLoader?.runtimeStates.subscribe(() => this.#followSources(stores)) ?? [],
      ),
    ];
    this.#followSources(stores);
  }

  #followSources(stores: readonly DataContext[]): void {
    const sourcesOfStores = stores.map(packageSourcesOf);
    const stamp = JSON.stringify([stores.map((store) => store.dataContextId), sourcesOfStores]);
    if (stamp === this.#sourcesStamp) return;
    this.#sourcesStamp = stamp;
    const sources = [...BUILT_IN_SOURCES, ...sourcesOfStores.flat()];
    this.#watchTables(sources.map(({ tableName }) => tableName));
    const triggers = mentionTriggersInUse(sources.flatMap((source) => source.triggers));
    if (!deepEqual(triggers, this.triggers())) this.triggers(triggers);
    this.#throttle.request();
  }

  #watchTables(tableNames: readonly string[]): void {
    for (const subscription of this.#tableSubscriptions) subscription.unsubscribe();
    this.#tableSubscriptions = [...new Set(tableNames)].map((tableName) =>
      this.#userContext.subscribeToDataChangedAcrossAllGroups(tableName, () =>
        this.#throttle.request(),
      ),
    );
  }
}
