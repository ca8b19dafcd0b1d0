/*
 * Tells the user what has come of accepting an invite and keeps that current. The result of the
 * call serves until the stored row has been read; from then on the row decides. `outcomeOf` turns
 * that standing into a tone and a sentence, and the buttons follow from the same standing.
 */
import type { InvitePreview, InviteResult } from '../../../sdk/contracts/system/invites-shape';
import { type Invite, Invites } from '../../../sdk/data/invites';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { ActionButton } from '../../components/action-button';
import { StatusAlert } from '../../components/status-alert';
import { mainContentPath } from '../../navigation/main-content-path';
import { IDENTITY_GROUPS_PATH } from '../../navigation/routes/identity-routes';

export interface InviteResultPanelProps {
  preview: InvitePreview;
  result: InviteResult;
  onDone(): void;
}

/**
 * The fields that the stored row and the call's result have in common, so either can be passed to
 * `outcomeOf`.
 */
type Standing = Pick<Invite, 'status' | 'deliveryState' | 'note'>;

/** What became of an accepted invite. It follows the invite's row, and so changes by itself. */
export function InviteResultPanel({ preview, result, onDone }: InviteResultPanelProps) {
  const row = useInviteRow(result.inviteId);
  // The row replaces the result as a whole, without merging fields. A note in the result is
  // therefore no longer shown once a row without one has been read.
  const standing: Standing = row ?? result;
  // Unlike the standing, the group id falls back by itself, so a row that has none yet does not
  // hide the one in the result.
  const groupId = row?.groupId ?? result.groupId;
  const { tone, message } = outcomeOf(preview, standing);
  return (
    <>
      <StatusAlert tone={tone} className="fs-6">
        {message}
        {standing.deliveryState === 'queued' && (
          <div className="small">Waiting for a route; Orvel will retry automatically.</div>
        )}
      </StatusAlert>
      <div className="d-flex gap-2">
        {standing.status === 'accepted' && groupId && (
          <ActionButton
            label="Open group"
            look="btn-primary"
            isLarge
            onClick={() => mainContentPath(`${IDENTITY_GROUPS_PATH}/${groupId}`)}
          />
        )}
        <ActionButton label="Done" isLarge onClick={() => onDone()} />
      </div>
    </>
  );
}

/**
 * Reads one row and reloads it only for changes to that id. The id is also the query's dependency,
 * so another invite starts a new query.
 */
function useInviteRow(inviteId: string): Invite | undefined {
  return useLiveQuery(
    {
      read: ({ userDataContext }) => Invites(userDataContext).get(inviteId),
      watch: ({ userDataContext }, reload) => [
        Invites(userDataContext).dataChanged.subscribe(({ dataObject }) => {
          if (dataObject.inviteId === inviteId) reload();
        }),
      ],
    },
    [inviteId],
  ).value;
}

/**
 * The order of the checks matters. Acceptance comes first, so a note on an accepted invite does
 * not turn success into a warning. Next comes any note, then the remaining ended statuses;
 * "declined", for instance, gives "Your request was declined."
 */
function outcomeOf(
  { group }: InvitePreview,
  { status, note }: Standing,
): { tone: 'success' | 'info' | 'warning'; message: string } {
  if (status === 'accepted') {
    return { tone: 'success', message: group ? `You joined ${group.name}.` : 'Contact added.' };
  }
  // A note says why the invite has ended, so nothing more will come by itself.
  if (note) return { tone: 'warning', message: note };
  if (status === 'expired')
    return { tone: 'warning', message: 'This invite has expired. Ask for a new one.' };
  if (status !== 'pending') return { tone: 'warning', message: `Your request was ${status}.` };

  // Only a pending invite without a note gets this far. Without a group it is a contact request;
  // with one, the mode tells whether joining is automatic or needs approval.
  if (!group) return { tone: 'info', message: 'Request sent. They will see it and confirm.' };
  const message =
    group.mode === 'open'
      ? `Finishing your automatic join to ${group.name}.`
      : 'Join request sent. You will be added once it is approved.';
  return { tone: 'info', message };
}
