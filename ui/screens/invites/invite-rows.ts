/*
 * Gives components a live list of invites that match a type, a group and a set of statuses. The
 * options become one store filter, which serves both for reading and as the query's identity.
 */
import { type Invite, type InviteStatus, Invites } from '../../../sdk/data/invites';
import { useLiveQuery } from '../../base/hooks/use-live-query';

export interface InviteQuery {
  type?: Invite['type'];
  groupId?: string;
  statuses?: readonly InviteStatus[];
}

/** The matching rows, newest first and kept current. Nothing until they have been read. */
export function useInviteRows({
  type,
  groupId,
  statuses = ['pending'],
}: InviteQuery = {}): { rows: Invite[] } | undefined {
  // An absent type or group is left out of the filter. `{ type: 'contact' }` becomes `{ type:
  // 'contact', status: { $in: ['pending'] } }`.
  const filter = {
    ...(type && { type }),
    ...(groupId && { groupId }),
    status: { $in: [...statuses] },
  };
  // The filter is a new object at each render, so its JSON text is the dependency; equal filters
  // then keep the same query. A change to any invite reloads the list, as a row may begin or cease
  // to match.
  return useLiveQuery(
    {
      read: async ({ userDataContext }) => ({
        rows: await Invites(userDataContext).list(filter, { sortBy: ['-createdAt'] }),
      }),
      watch: ({ userDataContext }, reload) => [
        Invites(userDataContext).dataChanged.subscribe(reload),
      ],
    },
    [JSON.stringify(filter)],
  ).value;
}
