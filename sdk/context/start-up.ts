/*
 * Reads the stored device id and active group, opens a context for each enabled group, and then
 * follows later changes until disposal. The stored values must be loaded before the group
 * contexts, because the active id decides which context becomes the default. After that, changes
 * of the personal group rows open or close contexts, and two subscriptions tie the active id to
 * the default context. Both loading steps look for a disposal after their first read, so that a
 * start-up that was ended subscribes to nothing.
 */
import { type Group, Groups } from '../data/groups/groups';
import { deviceVar, type PersistentVar } from '../data/settings/persistent-var';
import { PersistentVars } from '../data/settings/persistent-vars-table';
import type { Subscription } from '../events/events';
import {
  linkObservables,
  type Observable,
  type ObservableSubscription,
} from '../events/observable';
import type { DataChangedEvent } from '../orm/types';
import { environmentSetting } from '../util/environment';
import type { DataContext } from './data-context';
import type { UserContext } from './user-context';

const DEVICE_ID = 'thisDeviceId';
const ACTIVE_GROUP_ID = 'currentlyActiveGroupId';

type StoredText = string | undefined;

/** Loads a user context's device id, active group and group contexts, and then keeps them current. */
export class StartUp {
  readonly #userContext: UserContext;
  readonly #observableSubscriptions: ObservableSubscription[] = [];
  #groupsSubscription?: Subscription;
  #activeGroupVar?: PersistentVar<StoredText>;

  constructor(userContext: UserContext) {
    this.#userContext = userContext;
  }

  async loadObservables(): Promise<void> {
    const { userDataContext, deviceId, currentlyActiveGroupId } = this.#userContext;
    const rows = await PersistentVars(userDataContext).list({
      name: { $in: [DEVICE_ID, ACTIVE_GROUP_ID] },
    });
    // Disposal has already emptied the list of subscriptions by now, so links made after it would
    // never be released.
    if (this.#userContext.disposed) return;

    const link = (name: string, target: Observable<StoredText>, defaultValue: string) => {
      const stored = rows.find((row) => row.name === name)?.value.value;
      const variable = deviceVar<StoredText>(name, {
        defaultValue,
        dbValue: typeof stored === 'string' ? stored : undefined,
        userContext: this.#userContext,
      });
      // The target takes the variable's starting value before the two are linked.
      target(variable());
      this.#observableSubscriptions.push(linkObservables(variable, target));
      return variable;
    };
    const deviceIdVar = link(DEVICE_ID, deviceId, environmentSetting('DEVICE_ID') ?? '');
    this.#activeGroupVar = link(ACTIVE_GROUP_ID, currentlyActiveGroupId, '');
    await Promise.all([deviceIdVar.loadingPromise, this.#activeGroupVar.loadingPromise]);
  }

  async loadGroupContexts(): Promise<void> {
    const userContext = this.#userContext;
    const personalCopies = Groups(userContext.userDataContext);
    const enabled = await personalCopies.list({ disabled: { $ne: true } });
    if (userContext.disposed) return;

    const enabledIds = enabled.map(({ groupId }) => groupId);
    // A context that somebody asked for while we were reading keeps its place in the list.
    userContext.groupIds([...new Set([...enabledIds, ...userContext.groupDataContexts.keys()])]);
    // Drops the subscription of an earlier load, so that a second load does not handle each change
    // twice.
    this.#groupsSubscription?.unsubscribe();
    this.#groupsSubscription = personalCopies.dataChanged.subscribe(
      (change) => void this.#followGroup(change),
      { onReconnect: () => this.#followMissedGroups() },
    );
    for (const groupId of enabledIds) {
      const groupContext = userContext.getDataContext(groupId);
      if (groupId === userContext.currentlyActiveGroupId()) groupContext.setAsDefault();
    }
    // Comes after the loop, when a stored active group that is enabled has already become the
    // default.
    this.#keepActiveGroupInStep();
  }

  /**
   * Settles at once if the variable has not been made yet.
   */
  async waitForActiveGroupPersistence(): Promise<void> {
    await this.#activeGroupVar?.loadingPromise;
  }

  dispose(): void {
    this.#groupsSubscription?.unsubscribe();
    // Taking the entries out of the list means that a second call finds nothing left to dispose.
    for (const subscription of this.#observableSubscriptions.splice(0)) subscription.dispose();
  }

  /**
   * Asking for the context of an enabled group also opens it if it is new. Errors end here because
   * the subscription does not wait for the result, and nobody else would catch them.
   */
  async #followGroup({ op, dataObject }: DataChangedEvent<Group>): Promise<void> {
    const { groupId, disabled } = dataObject;
    const userContext = this.#userContext;
    try {
      if (op === 'delete' || disabled) userContext.removeGroupDataContext(groupId);
      else await userContext.syncMyUserToGroup(userContext.getDataContext(groupId));
    } catch (error) {
      console.error(`Error syncing current user to new group ${groupId}:`, error);
    }
  }

  async #followMissedGroups(): Promise<void> {
    const { userDataContext, groupDataContexts } = this.#userContext;
    for (const dataObject of await Groups(userDataContext).list()) {
      const isOpen = groupDataContexts.has(dataObject.groupId);
      // Equal values mean out of step: open and disabled has to be closed, not open and enabled
      // has to be opened. Other rows need nothing, so they are not synchronised again.
      if (isOpen === Boolean(dataObject.disabled)) {
        await this.#followGroup({ op: 'update', dataObject, source: 'remote' });
      }
    }
  }

  #keepActiveGroupInStep(): void {
    const userContext = this.#userContext;
    const { currentlyActiveGroupId, defaultDataContext, userDataContext } = userContext;
    // Either side may be changed first. Clearing the id, for example, makes the personal context
    // the default, and that writes the user id back as the active id.
    this.#observableSubscriptions.push(
      currentlyActiveGroupId.subscribe((id) => userContext.getDataContext(id).setAsDefault()),
      // Packages are not bound by our types, and may write nothing into it.
      defaultDataContext.subscribe((active: DataContext | undefined) => {
        if (active) currentlyActiveGroupId(active.dataContextId);
        else userDataContext.setAsDefault();
      }),
    );
    // On a first start nothing is stored, so the id is taken from the context that is the default
    // already.
    if (!currentlyActiveGroupId()) currentlyActiveGroupId(defaultDataContext().dataContextId);
  }
}
