/*
 * Shows the user's groups as a searchable list, with a form to found another when `creating` is
 * set and the removed groups below. A live query reads the groups from the user's own store, then
 * opens each group's store for its member count and the user's role. Those summaries go through
 * the search filter and end as rows that link to the group's screen. Founding a group leads on to
 * that screen, while the list itself changes through the subscriptions rather than by being edited
 * here.
 */
import { useState } from 'react';
import type { UserContext } from '../../../sdk/context/user-context';
import { type Group, Groups } from '../../../sdk/data/groups/groups';
import { GroupMembers } from '../../../sdk/data/groups/members';
import { mentionLinkRegex, unescapeMentionLabel } from '../../../sdk/mentions/links';
import { type GroupMemberRole, getRoleLabel } from '../../../sdk/system/levels';
import { countOf } from '../../../sdk/util/text';
import { useAction } from '../../base/hooks/use-action';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { createGroupWithPackages } from '../../clients/create-group';
import { QuietBadge } from '../../components/badge';
import { EmptyState } from '../../components/empty-state';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';
import { LoadingIndicator } from '../../components/loading-indicator';
import { SectionHeading } from '../../components/section-heading';
import { mainContentPath } from '../../navigation/main-content-path';
import {
  IDENTITY_GROUP_NEW_PATH,
  IDENTITY_GROUPS_PATH,
} from '../../navigation/routes/identity-routes';
import { PendingWorkLink } from '../invites/pending-work-link';
import { GroupName, GroupTile, sortedByName } from './group-parts';
import { RemovedGroups } from './removed-groups';

/**
 * Holds what one row shows. With `group` alone the row has no badges; a `memberCount` without
 * `myRole` means that the members could be read but none of the rows is the user's.
 */
export interface GroupSummary {
  /** The user's own copy. */
  group: Group;
  /** Absent while the group's database cannot be read. */
  memberCount?: number;
  /** The role in the user's own member row, which a founder does not need. */
  myRole?: GroupMemberRole;
}

/** The user's groups, with the form that founds another. */
export function GroupList({ creating = false }: { creating?: boolean }) {
  // Kept here rather than in MatchingGroups, because founding a group has to clear it.
  const [searchText, setSearchText] = useState('');
  const creation = useAction('Could not create the group.');
  const { value: summaries, error } = useLiveQuery({
    read: readSummaries,
    // The groups come from the user's store, but counts and roles come from the stores of the
    // groups. Without the second subscription, a member who joins or leaves would not change the
    // numbers shown.
    watch: (userContext, reload) => [
      Groups(userContext.userDataContext).dataChanged.subscribe(reload),
      userContext.subscribeToDataChangedAcrossAllGroups('GroupMembers', reload),
    ],
  });

  // Clears the search first, so that an old search text cannot hide the new group in the list.
  // Navigation needs the new `groupId`, so it waits for the creation, and a creation that throws
  // skips it.
  function create(name: string): void {
    setSearchText('');
    creation.run(async () => {
      const { groupId } = await createGroupWithPackages({ name });
      mainContentPath(`${IDENTITY_GROUPS_PATH}/${groupId}`);
    });
  }

  // An error of the creation goes before one of the loading, and a loading error without a message
  // gets a fixed text. The indicator shows while there is neither a result nor an error.
  return (
    <>
      <SectionHeading title="Groups" subtitle="Shared spaces, membership, and access" />
      {creating && <NewGroupForm isBusy={creation.isBusy} onCreate={create} />}
      <PendingWorkLink type="group" />
      <input
        type="search"
        className="form-control mb-3"
        aria-label="Search groups"
        placeholder="Search groups"
        value={searchText}
        onChange={({ target }) => setSearchText(target.value)}
      />
      <ErrorAlert
        text={creation.error || (error ? error.message || 'Could not load groups.' : '')}
      />
      {!summaries && !error && <LoadingIndicator />}
      {summaries && <MatchingGroups summaries={summaries} searchText={searchText} />}
      <RemovedGroups />
    </>
  );
}

/**
 * Takes the groups that are not disabled; RemovedGroups asks for the disabled ones.
 */
async function readSummaries(userContext: UserContext): Promise<GroupSummary[]> {
  const groups = await Groups(userContext.userDataContext).list({ disabled: { $ne: true } });
  // The stores are read side by side and may answer in any order. Promise.all returns the results
  // in the order of its input, so sorting beforehand is enough.
  return Promise.all(
    sortedByName(groups).map(async (group) => {
      // The failure is caught for each group by itself. Otherwise one unreadable member table
      // would reject the whole Promise.all, and the user would see no groups.
      const members = await GroupMembers(userContext.getDataContext(group.groupId))
        .list({ deleted: { $ne: true } })
        .catch(() => undefined);
      if (!members) return { group }; // once it is opened, it says why
      // The role is taken from the row as stored. If the user has no row, it stays undefined and
      // the badge is left out.
      const own = members.find(({ userId }) => userId === userContext.userId);
      return { group, memberCount: members.length, myRole: own?.role };
    }),
  );
}

/**
 * Keeps the name as typed and hands over the trimmed one. The button is disabled for a blank name,
 * which also stops the Enter key, since browsers do not submit a form whose default button is
 * disabled.
 */
function NewGroupForm({ isBusy, onCreate }: { isBusy: boolean; onCreate(name: string): void }) {
  const [name, setName] = useState('');
  return (
    <form
      className="card card-body mb-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        onCreate(name.trim());
        setName('');
      }}
    >
      <h3 className="h6">Create a group</h3>
      <div className="d-flex gap-2">
        <input
          id="new-group-name"
          className="form-control"
          aria-label="Group name"
          placeholder="Group name"
          autoComplete="off"
          // biome-ignore lint/a11y/noAutofocus: the user has just asked for this form
          autoFocus
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <button type="submit" className="btn btn-primary" disabled={isBusy || !name.trim()}>
          {isBusy ? 'Creating…' : 'Create'}
        </button>
        <a className="btn btn-outline-secondary" href={`#${IDENTITY_GROUPS_PATH}`}>
          Cancel
        </a>
      </div>
    </form>
  );
}

/**
 * Matches the text anywhere in the name or description, ignoring case and outer blanks: " Book "
 * becomes "book" and finds "Bookkeeping". An empty search text is part of any string, so it lets
 * every group through.
 */
function MatchingGroups(props: { summaries: GroupSummary[]; searchText: string }) {
  const wanted = props.searchText.trim().toLocaleLowerCase();
  const shown = props.summaries.filter(({ group }) =>
    [group.name, group.description].some((text) => text?.toLocaleLowerCase().includes(wanted)),
  );
  if (shown.length > 0) {
    return (
      <div className="list-group">
        {shown.map((summary) => (
          <GroupSummaryRow key={summary.group.groupId} summary={summary} />
        ))}
      </div>
    );
  }
  // With a search text, nothing shown means that nothing matched. Without one the filter drops
  // nothing, so the user has no groups, and the advice is to create or join one.
  return wanted ? (
    <EmptyState
      icon="bi-search"
      heading="No matching groups"
      advice="Try a different name or description."
    />
  ) : (
    <EmptyState
      icon="bi-people"
      heading="No groups yet"
      advice="Create a shared space or use an invite to join one."
    >
      <button
        type="button"
        className="btn btn-primary"
        onClick={() => mainContentPath(IDENTITY_GROUP_NEW_PATH)}
      >
        Create your first group
      </button>
    </EmptyState>
  );
}

/**
 * Both badges are tested against undefined rather than for truth. A count of 0 is a valid answer,
 * and `memberCount && …` would print a bare 0 in the row.
 */
export function GroupSummaryRow({ summary }: { summary: GroupSummary }) {
  const { group, memberCount, myRole } = summary;
  return (
    <a
      className="list-group-item list-group-item-action d-flex align-items-center gap-3"
      href={`#${IDENTITY_GROUPS_PATH}/${group.groupId}`}
    >
      <GroupTile iconClassName={group.iconClassName} />
      <div className="d-flex flex-wrap flex-sm-nowrap align-items-center gap-1 gap-sm-3 flex-grow-1 overflow-hidden">
        <div className="w-100 overflow-hidden">
          <GroupName group={group} />
          <div className="small text-body-secondary text-truncate">
            {markdownToLine(group.description) || 'No description yet'}
          </div>
        </div>
        <div className="d-flex gap-1">
          {memberCount !== undefined && <QuietBadge>{countOf(memberCount, 'member')}</QuietBadge>}
          {myRole !== undefined && <QuietBadge>{getRoleLabel(myRole)}</QuietBadge>}
        </div>
      </div>
      <Icon name="bi-chevron-right" className="text-body-secondary" />
    </a>
  );
}

/** One line of plain text. Mentions become names, and markup blanks, also where the editor has escaped it. */
function markdownToLine(markdown = ''): string {
  // Mentions have to go first, because the second step removes the brackets and parentheses of a
  // link. That step turns each run of markup and white space into one blank: "## Plans", a line
  // break and "- **Q3** budget" become "Plans Q3 budget". Hyphens within words go too, so
  // "read-only" reads "read only". A description of nothing but markup ends up empty, and the row
  // shows its fallback text.
  return markdown
    .replace(mentionLinkRegex('g'), (_link, label: string) => unescapeMentionLabel(label))
    .replace(/(?:\\?[#_*`>[\]()!-]|\s)+/g, ' ')
    .trim();
}
