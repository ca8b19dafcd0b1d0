// The two ways to invite a contact: a link for one person, and the reusable profile QR.
import { type ReactNode, useEffect, useState } from 'react';
import type { IssuedInvite } from '../../../sdk/contracts/system/invites-shape';
import { errorMessage } from '../../../sdk/util/errors';
import { useAction } from '../../base/hooks/use-action';
import { ask } from '../../base/message-boxes';
import { invitesContract } from '../../clients/invites';
import { ErrorAlert } from '../../components/error-alert';
import { LoadingIndicator } from '../../components/loading-indicator';
import { Tooltip } from '../../mentions/tooltip';
import { useIsTabActive } from '../../navigation/tabs/tab-context';
import { useInviteRows } from './invite-rows';
import { InviteShare } from './invite-share';

/**
 * An invite on show counts as over once its row has one of these. Declared outside the hook and
 * passed on as the `statuses` of the query.
 */
const ENDED = ['accepted', 'expired', 'revoked'] as const;
const SHARE_TEXT = 'Connect with me on Orvel:';
const PROFILE_HELP = `### Your profile QR

Anyone who scans this (or opens the link) can send you a contact request. Requests show up in **Identity → Activity** and nothing happens until you confirm.

### Regenerate

Regenerating invalidates this QR **and every other invite link you have issued**. Use it if the QR leaked somewhere you did not intend.`;
/**
 * Asked before `regenerate` runs, because the action reaches beyond this QR to links that were
 * already sent. Any falsy answer stops it.
 */
const REGENERATE_QUESTION =
  'Regenerate your profile QR? Every invite link you have issued so far will stop working.';

/**
 * Shows a link for one person. `useContactInvite` takes `profile` out of its argument, so the new
 * `{}` at each render does not start its effect again.
 */
export function InviteContactPanel({ onClose }: { onClose(): void }) {
  const { invite, error } = useContactInvite({}, 'Could not create an invite.');
  return (
    <InviteCard title="Invite someone" error={error} isLoading={!invite && !error}>
      {invite && (
        <InviteShare
          invite={invite}
          description="Send this link or show the QR. When they accept, you are connected — no need to be online at the same time."
          shareText={SHARE_TEXT}
          onDone={onClose}
        />
      )}
    </InviteCard>
  );
}

/**
 * Shows the reusable QR and can replace it. There is no `onDone` here, as the section has nothing
 * to close.
 */
export function ProfileInviteSection() {
  const { invite, error, setInvite } = useContactInvite(
    { profile: true },
    'Could not load your profile QR.',
  );
  const regeneration = useAction('Could not regenerate.');
  // Puts the new invite straight in the old one's place. Since `invite` is never empty in between,
  // the hook's effect does not ask for another.
  const regenerate = async () =>
    setInvite((await invitesContract.tools.regenerateProfileInvite()).invite);
  const help = <Tooltip markdownContent={PROFILE_HELP} />;
  // A failed regeneration shows its error but does not count as loading, and the invite already
  // held stays on show. The button needs an invite and is disabled during a run.
  return (
    <InviteCard
      title="Profile QR"
      help={help}
      error={error || regeneration.error}
      isLoading={!invite && !error}
    >
      {invite && (
        <InviteShare
          invite={invite}
          description="Let people connect with you by scanning this or opening the link. You confirm each request."
          shareText={SHARE_TEXT}
        />
      )}
      <button
        type="button"
        className="btn btn-sm btn-outline-danger d-block mt-3"
        disabled={!invite || regeneration.isBusy}
        onClick={async () => (await ask(REGENERATE_QUESTION)) && regeneration.run(regenerate)}
      >
        {regeneration.isBusy ? 'Regenerating…' : 'Regenerate (revokes all invites)'}
      </button>
    </InviteCard>
  );
}

/** Issues one invite for each showing. Hidden tabs stay mounted, and a used link would turn away the next person. */
function useContactInvite({ profile }: { profile?: true }, fallbackError: string) {
  const [invite, setInvite] = useState<IssuedInvite>();
  const [error, setError] = useState('');
  const isShown = useIsTabActive();
  // Stays current by itself, so the use of a link is noticed while the panel is open.
  const ended = useInviteRows({ type: 'contact', statuses: ENDED });
  // The issued invite is matched to its row by nonce. The value is falsy while there is no invite
  // or the rows are still unread.
  const isOver = invite && ended?.rows.some(({ nonce }) => nonce === invite.token.nonce);
  // Sets state during render, which React answers by rendering again at once. It cannot loop,
  // because without an invite `isOver` is falsy. Only a hidden tab drops the invite, so a link is
  // not swapped while the user is looking at it.
  if (isOver && !isShown) setInvite(undefined);
  // Issues an invite only if the tab is shown and holds none. For example, a link is accepted, the
  // user leaves the tab, the invite is dropped, and on return `isShown` turns true and a new one
  // is requested. After a failure no dependency has changed, so the next attempt comes when the
  // tab is shown again.
  useEffect(() => {
    if (invite || !isShown) return;
    invitesContract.tools.createContactInvite(profile ? { profile } : {}).then(
      (issued) => setInvite(issued.invite),
      (failure) => setError(errorMessage(failure) || fallbackError),
    );
  }, [invite, isShown, profile, fallbackError]);
  return { invite, error, setInvite };
}

interface InviteCardProps {
  title: string;
  help?: ReactNode;
  error: string;
  isLoading: boolean;
  children: ReactNode;
}

/**
 * The error, the loading indicator and the children are independent of each other, so a card can
 * show an error above an invite that is still held.
 */
function InviteCard({ title, help, error, isLoading, children }: InviteCardProps) {
  return (
    <section className="card card-body mb-3" aria-label={title}>
      <div className="d-flex align-items-center mb-2">
        <h3 className="h5 mb-0">{title}</h3>
        {help}
      </div>
      <ErrorAlert text={error} />
      {isLoading && <LoadingIndicator />}
      {children}
    </section>
  );
}
