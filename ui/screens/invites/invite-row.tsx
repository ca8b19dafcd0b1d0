import { useState } from 'react';
import {
  actionsForInvite,
  describeInviteRow,
  type InviteAction,
  roleBeforeInvite,
} from '../../../sdk/data/invite-standing';
import { type Invite, type InviteStatus, Invites } from '../../../sdk/data/invites';
import { useAction } from '../../base/hooks/use-action';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { ask } from '../../base/message-boxes';
import { isRepeatedClick } from '../../base/repeated-click';
import { invitesContract } from '../../clients/invites';
import { QuietBadge } from '../../components/badge';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';

const BUTTONS = {
  accept: { label: 'Accept', look: 'btn-primary', tool: 'acceptInvite' },
  decline: { label: 'Decline', look: 'btn-outline-secondary', tool: 'declineInvite' },
  approve: { label: 'Approve', look: 'btn-primary', tool: 'approveJoinRequest' },
  deny: { label: 'Deny', look: 'btn-outline-secondary', tool: 'denyJoinRequest' },
  revoke: { label: 'Revoke', look: 'btn-outline-danger', tool: 'revokeInvite' },
} as const satisfies Record<InviteAction, object>;

const TYPE_LABELS = { contact: 'Contact', group: 'Group', device: 'Device' };

const REVOKE_QUESTION =
  'Revoke this link for good? Nobody can join by it any more, and whoever has asked by it and still waits is turned away.';

const ENDINGS: Partial<Record<InviteStatus, { label: string; icon: string }>> = {
  accepted: { label: 'Accepted', icon: 'bi-check-circle text-success-emphasis' },
  declined: { label: 'Declined', icon: 'bi-x-circle' },
  expired: { label: 'Expired', icon: 'bi-clock-history' },
  revoked: { label: 'Revoked', icon: 'bi-slash-circle' },
};

export function InviteRow({ row }: { row: Invite }) {
  const [pressed, setPressed] = useState<InviteAction>();
  const { isBusy, error, run } = useAction('Could not update the invite.');
  const ownRole = useOwnRole(row);
  const { title, detail } = describeInviteRow(row, ownRole);
  const ending = ENDINGS[row.status];

  async function press(action: InviteAction): Promise<void> {
    const endsLink = action === 'revoke' && row.mode !== 'direct';
    if (endsLink && !(await ask(REVOKE_QUESTION))) return;
    setPressed(action);
    run(() => invitesContract.tools[BUTTONS[action].tool]({ inviteId: row.inviteId }));
  }

  return (
    <li className="list-group-item">
      <div className="d-flex flex-wrap align-items-center gap-2 py-1">
        <div className="flex-grow-1 text-break" style={{ flexBasis: '14rem' }}>
          <QuietBadge className="me-2">{TYPE_LABELS[row.type]}</QuietBadge>
          <span className="fw-semibold">{title}</span>
          {detail && row.status === 'pending' && (
            <div className="small text-body-secondary">{detail}</div>
          )}
          {row.note && row.note !== error && <div className="small">{row.note}</div>}
          {row.deliveryState === 'queued' && (
            <div className="small text-warning-emphasis">
              <Icon name="bi-hourglass-split" className="me-1" />
              Waiting for a route; Orvel will retry automatically
            </div>
          )}
        </div>
        {ending && (
          <span className="small text-body-secondary">
            <Icon name={ending.icon} className="me-1" />
            {ending.label}
          </span>
        )}
        <div className="d-flex gap-2">
          {actionsForInvite(row).map((action) => (
            <button
              key={action}
              type="button"
              className={`btn btn-sm ${BUTTONS[action].look}`}
              disabled={isBusy}
              onClick={(event) => isRepeatedClick(event) || void press(action)}
            >
              {isBusy && pressed === action ? '…' : BUTTONS[action].label}
            </button>
          ))}
        </div>
      </div>
      <ErrorAlert text={error} />
    </li>
  );
}

function useOwnRole(row: Invite) {
  return useLiveQuery(
    {
      read: (userContext) => roleBeforeInvite(userContext, row),
      watch: (userContext, reload) => [
        userContext.subscribeToDataChangedAcrossAllGroups('GroupMembers', reload),
        Invites(userContext.userDataContext).dataChanged.subscribe(reload),
      ],
    },
    [row.inviteId],
  ).value;
}
