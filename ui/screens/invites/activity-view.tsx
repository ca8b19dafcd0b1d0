/*
 * Shows the user's invites in two views, pending and finished, optionally narrowed to a type or a
 * group by the route's filter. `ActivityView` holds the chosen view and the banner that names the
 * filter. `InviteLists` turns view and filter into one live query and splits the pending rows by
 * who has to act. `InviteListSection` renders a titled list and decides what an empty one looks
 * like.
 */
import { useId, useState } from 'react';
import { classifyInvite } from '../../../sdk/data/invite-standing';
import type { Invite } from '../../../sdk/data/invites';
import { Icon } from '../../components/icon';
import { LoadingIndicator } from '../../components/loading-indicator';
import { SectionHeading } from '../../components/section-heading';
import { StatusAlert } from '../../components/status-alert';
import {
  IDENTITY_ACCEPT_PATH,
  IDENTITY_ACTIVITY_PATH,
  type IdentityLocation,
} from '../../navigation/routes/identity-routes';
import { InviteRow } from './invite-row';
import { useInviteRows } from './invite-rows';

/**
 * The statuses each view asks for. The two lists do not overlap, so an invite moves from Pending
 * to History when its status changes.
 */
const STATUSES_BY_VIEW = {
  Pending: ['pending'],
  History: ['accepted', 'declined', 'expired', 'revoked'],
} as const;
/**
 * Sets the order of the buttons, and its values form the type of `view`. Each name must also be a
 * key of `STATUSES_BY_VIEW`.
 */
const VIEWS = ['Pending', 'History'] as const;

/** The user's invites: those that need a decision, those that wait on others, and the finished ones. */
export function ActivityView({ filter = {} }: { filter?: IdentityLocation['activityFilter'] }) {
  // Kept in the component and not in the route, so a new mount begins with Pending.
  const [view, setView] = useState<(typeof VIEWS)[number]>('Pending');
  // The view is the key of `InviteLists`, so switching mounts a new query, and rows held for one
  // view cannot appear under the other's title. In the banner a group id goes before a type when
  // both are set.
  return (
    <>
      <SectionHeading title="Activity">
        <fieldset className="btn-group btn-group-sm" aria-label="Invite view">
          {VIEWS.map((name) => (
            <button
              key={name}
              type="button"
              className={`btn ${name === view ? 'btn-secondary' : 'btn-outline-secondary'}`}
              aria-pressed={name === view}
              onClick={() => setView(name)}
            >
              {name}
            </button>
          ))}
        </fieldset>
        <a className="btn btn-sm btn-outline-secondary" href={`#${IDENTITY_ACCEPT_PATH}`}>
          <Icon name="bi-qr-code-scan" className="me-2" />
          Enter or scan an invite
        </a>
      </SectionHeading>
      {(filter.type || filter.groupId) && (
        <StatusAlert tone="info" icon="bi-funnel">
          {filter.groupId ? 'Showing invites for this group.' : `Showing ${filter.type} invites.`}
          <a className="alert-link float-end" href={`#${IDENTITY_ACTIVITY_PATH}`}>
            Show all
          </a>
        </StatusAlert>
      )}
      <InviteLists key={view} view={view} filter={filter} />
    </>
  );
}

function InviteLists({
  view,
  filter,
}: {
  view: (typeof VIEWS)[number];
  filter: IdentityLocation['activityFilter'];
}) {
  // The filter's type and group are combined with the view's statuses, so a row must match all of
  // them. Undefined means not read yet, which is different from an empty list.
  const rows = useInviteRows({ ...filter, statuses: STATUSES_BY_VIEW[view] })?.rows;
  if (!rows) return <LoadingIndicator />;
  if (view === 'History') {
    return <InviteListSection title="History" rows={rows} emptyText="No invite history." />;
  }
  // Each section's empty text depends on the other one. With no rows in either, the first says "No
  // invites need attention." and the second gets an empty text and disappears. With none to decide
  // and two waiting, the first says "Nothing needs a decision." above the list of two.
  const attention = rows.filter((row) => classifyInvite(row) === 'attention');
  const waiting = rows.filter((row) => classifyInvite(row) === 'waiting');
  return (
    <>
      <InviteListSection
        title="Needs your attention"
        rows={attention}
        emptyText={waiting.length > 0 ? 'Nothing needs a decision.' : 'No invites need attention.'}
      />
      <InviteListSection
        title="Waiting on others"
        rows={waiting}
        emptyText={attention.length > 0 ? 'Nothing is waiting on someone else.' : ''}
      />
    </>
  );
}

function InviteListSection({
  title,
  rows,
  emptyText,
}: {
  title: string;
  rows: Invite[];
  emptyText: string;
}) {
  // Ties the section to its heading for screen readers; `useId` keeps it distinct for the sections
  // that are on the page together.
  const titleId = useId();
  // An empty text means that an empty section is left out altogether, heading included.
  if (rows.length === 0 && !emptyText) return null;
  return (
    <section className="mb-4" aria-labelledby={titleId}>
      <h3 id={titleId} className="h6">
        {title}
      </h3>
      {rows.length === 0 ? (
        <p className="text-body-secondary">{emptyText}</p>
      ) : (
        <ul className="list-group">
          {rows.map((row) => (
            <InviteRow key={row.inviteId} row={row} />
          ))}
        </ul>
      )}
    </section>
  );
}
