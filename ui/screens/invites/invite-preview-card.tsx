/*
 * Shows what an invite offers before it is accepted: who sent it, what accepting leads to, and
 * when it expires. The presence of `group` decides between the wording for joining a group and
 * that for connecting with a person.
 */
import type { InvitePreview } from '../../../sdk/contracts/system/invites-shape';
import { getRoleLabel } from '../../../sdk/system/levels';
import { Icon } from '../../components/icon';
import { expiryToText } from './expiry';

export function InvitePreviewCard({ preview }: { preview: InvitePreview }) {
  // `expired` is taken from the preview and not worked out from `expiresAt` here, so the card does
  // not change by itself when that time passes.
  const { inviter, group, knownContact, expired, expiresAt } = preview;
  // An empty display name also falls back to the user id, since `||` is used.
  const name = inviter.displayName || inviter.userId;
  return (
    <div className="d-flex gap-3 mb-3" role="status">
      <Icon
        name={group ? 'bi-people' : 'bi-person-plus'}
        className="fs-3 lh-1 text-body-secondary"
      />
      <div className="text-break">
        <h3 className="h5 mb-1">{group ? `Join ${group.name}` : `Connect with ${name}`}</h3>
        <div>
          From {name}
          {knownContact && ' (already a contact)'}
        </div>
        {group && (
          <div>
            You would join as {getRoleLabel(group.role)}
            {group.mode === 'open' ? ' · joins immediately' : ' · the inviter must approve'}
            {group.alreadyMember && ' · you are already a member'}
          </div>
        )}
        <div className={expired ? 'small text-danger' : 'small text-body-secondary'}>
          {expired && <Icon name="bi-clock-history" className="me-1" />}
          {expired ? 'Expired' : 'Expires'} {expiryToText(expiresAt)}
        </div>
      </div>
    </div>
  );
}
