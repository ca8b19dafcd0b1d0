/*
 * Lists the people the user knows, keeps the list current as their tables change, and opens the
 * profile or invite panel that the route asks for. The live query supplies the entries, and the
 * search text held here narrows them in memory without another read. An inner component filters
 * the entries, marks names that occur more than once and draws the rows.
 */
import { useMemo, useState } from 'react';
import { PEOPLE_TABLES, type PersonEntry, readPeople } from '../../../sdk/data/users/people';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { EmptyState } from '../../components/empty-state';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';
import { GrowingList } from '../../components/lists/growing-list';
import { LoadingIndicator } from '../../components/loading-indicator';
import { SectionHeading } from '../../components/section-heading';
import { mainContentPath } from '../../navigation/main-content-path';
import {
  IDENTITY_PEOPLE_PATH,
  IDENTITY_PEOPLE_SHARE_PATH,
  type IdentityLocation,
} from '../../navigation/routes/identity-routes';
import { InviteContactPanel, ProfileInviteSection } from '../invites/contact-invites';
import { PendingWorkLink } from '../invites/pending-work-link';
import { duplicateNames, foldName, matchPeople } from './people';
import { PersonRow } from './person-row';

/**
 * The action comes from the route: "share" and "invite" each open a panel above the list, and
 * without one there is just the list. Closing a panel means going back to the plain people route.
 */
export interface ContactListProps {
  action?: IdentityLocation['peopleAction'];
  /** Changes with each click on "Add person", which issues an invite of its own. */
  startCount?: number;
}

/** Everybody the user knows, with the two ways to invite somebody new. */
export function ContactList({ action, startCount }: ContactListProps) {
  const [searchText, setSearchText] = useState('');
  const { value: entries, error } = useLiveQuery({
    read: readPeople,
    // Makes one subscription per table, across all groups, because entries include people known
    // only through a group. Each change calls reload.
    watch: (userContext, reload) =>
      PEOPLE_TABLES.map((name) => userContext.subscribeToDataChangedAcrossAllGroups(name, reload)),
  });
  // Error and entries are drawn independently, so people who are already loaded stay visible
  // beside an error. The loading indicator needs both to be absent.
  return (
    <>
      <SectionHeading title="People" subtitle="Contacts and people you know through groups">
        <a className="btn btn-sm btn-outline-secondary" href={`#${IDENTITY_PEOPLE_SHARE_PATH}`}>
          <Icon name="bi-qr-code" className="me-2" />
          Share my profile
        </a>
      </SectionHeading>
      {action && (
        <div className="text-end small mb-1">
          <a className="text-decoration-none" href={`#${IDENTITY_PEOPLE_PATH}`}>
            <Icon name="bi-x-lg" className="me-1" />
            Close
          </a>
        </div>
      )}
      {action === 'share' && <ProfileInviteSection />}
      {action === 'invite' && (
        <InviteContactPanel
          key={startCount}
          onClose={() => mainContentPath(IDENTITY_PEOPLE_PATH)}
        />
      )}
      <PendingWorkLink type="contact" />
      <input
        type="search"
        className="form-control mb-3"
        aria-label="Search people"
        placeholder="Search people or shared groups"
        value={searchText}
        onChange={({ target }) => setSearchText(target.value)}
      />
      <ErrorAlert text={error ? error.message || 'Could not load people.' : ''} />
      {!entries && !error && <LoadingIndicator />}
      {entries && <People entries={entries} searchText={searchText} />}
    </>
  );
}

function People({ entries, searchText }: { entries: PersonEntry[]; searchText: string }) {
  // Counted over all entries and not just those shown. Of two people named "Ann", one found alone
  // by her group still gets the mark that tells her from the other.
  const duplicates = useMemo(() => duplicateNames(entries), [entries]);
  // Memoized on entries and text, so other renders, such as those from opening a panel, do not
  // filter again.
  const shown = useMemo(() => matchPeople(entries, searchText), [entries, searchText]);
  if (shown.length === 0) {
    // Trimmed as in the matching, so a search of blanks alone counts as no search and an empty
    // list then reads "No people yet".
    const [heading, advice] = searchText.trim()
      ? ['No matching people', 'Try another name or group.']
      : ['No people yet', 'Invite someone or join a group to start building your network.'];
    return <EmptyState icon="bi-people" heading={heading} advice={advice} />;
  }
  // The key mounts a new list for each search text, so nothing carries over from the previous
  // results. The duplicates hold folded names, hence each row's name is folded before the lookup.
  return (
    <GrowingList key={searchText} className="list-group" items={shown}>
      {(row) => (
        <PersonRow
          key={row.user.userId}
          row={row}
          duplicateName={duplicates.has(foldName(row.user.name))}
        />
      )}
    </GrowingList>
  );
}
