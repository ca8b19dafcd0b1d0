/*
 * Renders one invite as a list item with its type, text, ending and the buttons that
 * `actionsForInvite` allows. A press looks up the tool for its action in `BUTTONS` and calls it
 * with the invite's id. The row is not changed here: its new status has to arrive through the
 * `row` prop. What the component keeps itself is the last button pressed and the state of the
 * call.
 */
import { useState } from 'react';
import {
  actionsForInvite,
  describeInviteRow,
  type InviteAction,
} from '../../../sdk/data/invite-standing';
import type { Invite, InviteStatus } from '../../../sdk/data/invites';
import { useAction } from '../../base/hooks/use-action';
import { isRepeatedClick } from '../../base/repeated-click';
import { invitesContract } from '../../clients/invites';
import { QuietBadge } from '../../components/badge';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';

/**
 * One entry for each action, and `satisfies` makes a missing one a compile error. `as const` keeps
 * the tool names as literal types, which `press` needs to index the tools. Each of these tools is
 * called with just an invite id.
 */
const BUTTONS = {
  accept: { label: 'Accept', look: 'btn-primary', tool: 'acceptInvite' },
  decline: { label: 'Decline', look: 'btn-outline-secondary', tool: 'declineInvite' },
  approve: { label: 'Approve', look: 'btn-primary', tool: 'approveJoinRequest' },
  deny: { label: 'Deny', look: 'btn-outline-secondary', tool: 'denyJoinRequest' },
  revoke: { label: 'Revoke', look: 'btn-outline-danger', tool: 'revokeInvite' },
} as const satisfies Record<InviteAction, object>;

const TYPE_LABELS = { contact: 'Contact', group: 'Group', device: 'Device' };

/**
 * Partial because a pending invite has no ending. The lookup then gives undefined, and no label is
 * rendered.
 */
const ENDINGS: Partial<Record<InviteStatus, { label: string; icon: string }>> = {
  accepted: { label: 'Accepted', icon: 'bi-check-circle text-success-emphasis' },
  declined: { label: 'Declined', icon: 'bi-x-circle' },
  expired: { label: 'Expired', icon: 'bi-clock-history' },
  revoked: { label: 'Revoked', icon: 'bi-slash-circle' },
};

export function InviteRow({ row }: { row: Invite }) {
  // Tells which button shows "…" during a call. It is not cleared afterwards, so it has a meaning
  // only together with `isBusy`.
  const [pressed, setPressed] = useState<InviteAction>();
  const { isBusy, error, run } = useAction('Could not update the invite.');
  const { title, detail } = describeInviteRow(row);
  const ending = ENDINGS[row.status];

  // Records the action along with starting the call, so the label changes on the pressed button
  // and not on its neighbour.
  function press(action: InviteAction): void {
    setPressed(action);
    run(() => invitesContract.tools[BUTTONS[action].tool]({ inviteId: row.inviteId }));
  }

  // The detail is shown only while the invite is pending. A note equal to the current error is
  // left out, or the same sentence would stand there twice. During a call all buttons of the row
  // are disabled, so "Accept" and "Decline" cannot both be sent; a click that `isRepeatedClick`
  // reports does not reach `press`.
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
              onClick={(event) => isRepeatedClick(event) || press(action)}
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
