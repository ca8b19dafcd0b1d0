/*
 * Lets a member invite people to a group, either by picking contacts or by creating a link to
 * share. The panel switches between two forms, each with its own role choice and its own busy and
 * error state, and both offer roles no higher than the user's own. Contacts are found by a local
 * search and invited one after another; a link is issued once and then takes the place of its form
 * until the user is done with it. Pending group invites are reached through the link below the
 * card.
 */
import { useCallback, useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import type { IssuedInvite } from '../../../sdk/contracts/system/invites-shape';
import { type PersonEntry, readPeople } from '../../../sdk/data/users/people';
import { Users } from '../../../sdk/data/users/users';
import type { GroupInviteMode } from '../../../sdk/invites/shapes';
import { GroupMemberRole } from '../../../sdk/system/levels';
import { classNames } from '../../base/class-names';
import { useAction } from '../../base/hooks/use-action';
import { useLatest } from '../../base/hooks/use-latest';
import { invitesContract } from '../../clients/invites';
import { ErrorAlert } from '../../components/error-alert';
import { type Choice, SelectField } from '../../components/select-field';
import { StatusAlert } from '../../components/status-alert';
import { Typeahead } from '../../components/typeahead/typeahead';
import { InviteShare } from '../invites/invite-share';
import { PendingWorkLink } from '../invites/pending-work-link';
import { foldName } from '../people/people';
import { StandingBadge } from '../people/person-row';
import { GRANTABLE_ROLES } from './roles';

export interface GroupInvitePanelProps {
  groupId: string;
  /** The members, who are not offered as contacts. */
  excludeUserIds: readonly string[];
  /** The user's role in the group: nobody can offer one above their own. */
  myRole: GroupMemberRole;
}

/**
 * A person with the id and name lifted to the top level, where the filter, the list item and
 * send() read them.
 */
interface Candidate extends PersonEntry {
  id: string;
  name: string;
}

const METHODS = ['Contacts', 'Share a link'] as const;
const SUGGESTION_COUNT = 10;
const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
/**
 * Values are in milliseconds: 7 days is 7 × 86,400,000 = 604,800,000. The longest, 2,592,000,000,
 * no longer fits a signed 32-bit integer, so don't hand these to setTimeout or to 32-bit
 * arithmetic.
 */
const LIFETIMES: Choice<number>[] = [
  { value: HOUR_MS, label: '1 hour' },
  { value: DAY_MS, label: '1 day' },
  { value: 7 * DAY_MS, label: '7 days' },
  { value: 30 * DAY_MS, label: '30 days' },
];
const MODES: Choice<GroupInviteMode>[] = [
  { value: 'approve', label: 'I approve each join' },
  { value: 'open', label: 'Anyone with the link joins' },
];
const DESCRIPTIONS_BY_MODE: Record<GroupInviteMode, string> = {
  approve: 'People who use this link appear below as join requests for you to approve.',
  open: 'Anyone with this link joins immediately. Revoke it from the pending list when you are done.',
};
const ROW_CLASS = 'd-flex flex-wrap align-items-end gap-2';

/**
 * Just the chosen form is mounted, so switching the method discards the other form's picks,
 * choices and any link on display.
 */
export function GroupInvitePanel(props: GroupInvitePanelProps) {
  const [method, setMethod] = useState<(typeof METHODS)[number]>('Contacts');
  return (
    <>
      <div className="card card-body gap-3 mb-3">
        <div className="d-flex flex-wrap align-items-center gap-2">
          <h3 className="h6 mb-0 me-auto">Invite people</h3>
          <fieldset className="btn-group btn-group-sm" aria-label="Invite method">
            {METHODS.map((each) => (
              <button
                key={each}
                type="button"
                className={classNames('btn btn-outline-secondary', each === method && 'active')}
                aria-pressed={each === method}
                onClick={() => setMethod(each)}
              >
                {each}
              </button>
            ))}
          </fieldset>
        </div>
        {method === 'Contacts' ? <ContactsForm {...props} /> : <LinkForm {...props} />}
      </div>
      <PendingWorkLink type="group" groupId={props.groupId} />
    </>
  );
}

function ContactsForm(props: GroupInvitePanelProps) {
  const { groupId, myRole } = props;
  const [picks, setPicks] = useState<Candidate[]>([]);
  const [role, setRole] = useState<GroupMemberRole>(GroupMemberRole.Writer);
  const [outcome, setOutcome] = useState('');
  const { isBusy, error, run } = useAction('Could not send the invite.');
  const latest = useLatest(props);
  // The callback keeps its identity between renders, yet reads the newest props through the ref. A
  // change in excludeUserIds therefore takes effect at the next search without giving Typeahead a
  // new function.
  const search = useCallback((text: string) => findPeople(text, latest.current), [latest]);

  // Sends one invite at a time, all with the same role. A rejection leaves the loop before the
  // picks are cleared or a success text is set, and useAction supplies the error. The old outcome
  // is cleared first, so it can't stand beside a new failure.
  async function send(): Promise<void> {
    setOutcome('');
    let queuedCount = 0;
    for (const { id: userId } of picks) {
      const terms = { groupId, userId, role };
      const { result } = await invitesContract.tools.inviteContactToGroup(terms);
      if (result.deliveryState === 'queued') queuedCount++;
    }
    setPicks([]);
    // For three picks of which one is queued, the text is "Invited 3. 1 will be delivered when
    // they are reachable." The count is still right after setPicks([]), because picks here is the
    // array of the render that started the send.
    const outlook = queuedCount
      ? `${queuedCount} will be delivered when they are reachable.`
      : 'They will appear once they accept.';
    setOutcome(`Invited ${picks.length}. ${outlook}`);
  }

  const sendLabel = picks.length > 1 ? `Invite ${picks.length} contacts` : 'Invite contact';
  return (
    <>
      <fieldset className={ROW_CLASS} disabled={isBusy}>
        <div style={{ flex: '100 1 18rem', minWidth: 0 }}>
          <Typeahead
            multiSelect
            placeholder="Search contacts…"
            disabled={isBusy}
            searchFn={search}
            selectedItems={picks}
            onSelectionChange={setPicks}
            renderItem={(candidate) => <CandidateItem {...candidate} />}
          />
        </div>
        <SelectField label="Role" choices={rolesUpTo(myRole)} value={role} onChoose={setRole} />
        <button
          type="button"
          className="btn btn-primary"
          disabled={picks.length === 0}
          onClick={() => run(send)}
        >
          {isBusy ? 'Sending…' : sendLabel}
        </button>
      </fieldset>
      {outcome && (
        <StatusAlert tone="success" className="mb-0">
          {outcome}
        </StatusAlert>
      )}
      <ErrorAlert text={error} />
    </>
  );
}

function CandidateItem(candidate: Candidate) {
  const { id, name } = candidate;
  return (
    <div className="d-flex align-items-center gap-2">
      <div className="flex-grow-1 overflow-hidden">
        <div className="fw-semibold text-truncate">{name}</div>
        <div className="small text-body-secondary text-truncate">{id}</div>
      </div>
      <StandingBadge {...candidate} />
    </div>
  );
}

/**
 * Gathers the people the user knows, adds those known just from this group's store, then filters
 * by name. It reads everything again on each search, so newly arrived profiles are found.
 */
async function findPeople(text: string, { groupId, excludeUserIds }: GroupInvitePanelProps) {
  const userContext = await getUserContext();
  const people = await readPeople(userContext);
  // The user's own id is listed so that their profile in the group's store isn't added as a
  // candidate. People already found keep their entry, with its contact flag and shared groups,
  // instead of appearing twice.
  const knownIds = [userContext.userId, ...people.map(({ user }) => user.userId)];
  // The group still has the profiles of those whom it has removed.
  for (const user of await Users(userContext.getDataContext(groupId)).list())
    if (!knownIds.includes(user.userId)) people.push({ user, isContact: false, sharedGroups: [] });
  // Both sides are folded before comparing, so the match doesn't depend on the differences that
  // foldName removes. A search that folds to an empty string matches every name.
  const wanted = foldName(text);
  // Members are dropped before the cut, so they don't use up places: of 14 matches with 3 members,
  // 11 remain and the first 10 are shown.
  return people
    .map((person): Candidate => ({ ...person, id: person.user.userId, name: person.user.name }))
    .filter(({ id, name }) => foldName(name).includes(wanted) && !excludeUserIds.includes(id))
    .slice(0, SUGGESTION_COUNT);
}

/**
 * Starts from the cautious end: a Reader role, approval of each join and a lifetime of one day.
 */
function LinkForm({ groupId, myRole }: GroupInvitePanelProps) {
  const [role, setRole] = useState<GroupMemberRole>(GroupMemberRole.Reader);
  const [mode, setMode] = useState<GroupInviteMode>('approve');
  const [expiresInMs, setExpiresInMs] = useState(DAY_MS);
  const [invite, setInvite] = useState<IssuedInvite>();
  const { isBusy, error, run } = useAction('Could not create the link.');

  async function create(): Promise<void> {
    const terms = { groupId, role, mode, expiresInMs };
    setInvite((await invitesContract.tools.createGroupInvite(terms)).invite);
  }

  // While an invite is held, the share view replaces the form, so mode can't change and the
  // description fits the link that was issued. Finishing clears the invite alone: the form returns
  // with the role, approval and lifetime last chosen.
  if (invite) {
    return (
      <InviteShare
        invite={invite}
        description={DESCRIPTIONS_BY_MODE[mode]}
        shareText={`Join ${invite.token.group?.name || 'my group'} on Orvel:`}
        onDone={() => setInvite(undefined)}
      />
    );
  }
  return (
    <>
      <fieldset className={ROW_CLASS} disabled={isBusy}>
        <SelectField label="Role" choices={rolesUpTo(myRole)} value={role} onChoose={setRole} />
        <SelectField label="Approval" choices={MODES} value={mode} onChoose={setMode} />
        <SelectField
          label="Expires in"
          choices={LIFETIMES}
          value={expiresInMs}
          onChoose={setExpiresInMs}
        />
        <button type="button" className="btn btn-primary" onClick={() => run(create)}>
          {isBusy ? 'Creating…' : 'Create link'}
        </button>
      </fieldset>
      <ErrorAlert text={error} />
    </>
  );
}

/**
 * Relies on the numeric order of the roles, where a greater value means more power. The user's own
 * role is included: whoever holds Writer can offer Writer, but nothing with a greater value.
 */
function rolesUpTo(highest: GroupMemberRole): Choice<GroupMemberRole>[] {
  return GRANTABLE_ROLES.filter(({ value }) => value <= highest);
}
