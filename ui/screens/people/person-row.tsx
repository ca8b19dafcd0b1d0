/*
 * Draws one person as a link to their details, with a badge for their standing and a line on how
 * the user knows them. Both are derived from whether the person is a contact and from the groups
 * they share.
 */
import type { PersonEntry } from '../../../sdk/data/users/people';
import { TrustLevel } from '../../../sdk/system/levels';
import { QuietBadge } from '../../components/badge';
import { Initials } from '../../components/initials';
import { TrustLevelBadge } from '../../components/trust-level';
import { IDENTITY_PEOPLE_PATH } from '../../navigation/routes/identity-routes';

/**
 * With duplicateName set, the last six characters of the user id follow the name, so that people
 * with equal names can be told apart.
 */
export function PersonRow({ row, duplicateName }: { row: PersonEntry; duplicateName: boolean }) {
  const { user } = row;
  return (
    <a
      className="list-group-item list-group-item-action d-flex align-items-center gap-3"
      href={`#${IDENTITY_PEOPLE_PATH}/${user.userId}`}
    >
      <Initials name={user.name} />
      <div className="d-flex flex-wrap flex-sm-nowrap align-items-center gap-1 gap-sm-3 flex-grow-1 overflow-hidden">
        <div className="w-100 overflow-hidden">
          <div className="d-flex align-items-baseline gap-2">
            <span className="fw-semibold text-body text-truncate">
              {user.name || 'Unnamed person'}
            </span>
            {duplicateName && (
              <span className="small font-monospace text-body-secondary">
                …{user.userId.slice(-6)}
              </span>
            )}
          </div>
          <div className="small text-body-secondary text-truncate">{subtitleOf(row)}</div>
        </div>
        <StandingBadge {...row} />
      </div>
    </a>
  );
}

/** Tells a contact, with the trust given to them, from a fellow member of the same name. */
export function StandingBadge({ isContact, trustLevel = TrustLevel.Unknown }: PersonEntry) {
  // Decided before the trust level, so a person who is no contact shows no level even if the entry
  // has one. A contact without a level counts as Unknown.
  if (!isContact) return <QuietBadge>Shared group</QuietBadge>;
  return <TrustLevelBadge level={trustLevel} />;
}

function subtitleOf({ isContact, sharedGroups }: PersonEntry): string {
  const [first] = sharedGroups;
  // An empty group list leaves first undefined, so the summary below can rely on at least one
  // group.
  if (!first) return isContact ? 'Contact' : 'Known through a shared group';
  const summary =
    sharedGroups.length === 1
      ? `Shared group: ${first.name}`
      : `${sharedGroups.length} shared groups`;
  // A contact with one shared group "Chess" reads "Contact · Shared group: Chess"; a non-contact
  // with three reads "3 shared groups".
  return isContact ? `Contact · ${summary}` : summary;
}
