import { getUserContext } from '../../../sdk/context/current';
import { Users } from '../../../sdk/data/users/users';
import {
  identityRecoveryNoticesVar,
  type RecoveryNotice,
} from '../../../sdk/key-resolution/recovery-notices';
import { useObservable } from '../../base/hooks/use-observable';
import { usePromise } from '../../base/hooks/use-promise';
import { AccountCard, Buttons, CardButton, Code, Outcome } from './card-parts';
import { type CardAction, useCardAction } from './use-card-action';

/** The recoveries that are waiting: one's own can be contested, a contact's accepted. */
export function KeyRecoveryCard() {
  const [notices] = useObservable(identityRecoveryNoticesVar);
  const action = useCardAction();
  if (!notices?.length) return null;
  return (
    <AccountCard title="Key recovery" className="border-warning">
      {notices.map((notice) => (
        <PendingRecovery
          key={`${notice.userId}:${notice.pendingPublicKey}`}
          notice={notice}
          action={action}
        />
      ))}
      <Outcome action={action} />
    </AccountCard>
  );
}

function PendingRecovery({ notice, action }: { notice: RecoveryNotice; action: CardAction }) {
  const { userId, pendingPublicKey: pendingKey, own } = notice;
  const name = usePromise(() => nameOf(userId), userId, [userId]);
  return (
    <div className="d-flex flex-column gap-2 small">
      {!own && <strong className="text-break">{name}</strong>}
      <div>{noticeToText(notice)}</div>
      <Code>{pendingKey}</Code>
      <Buttons>
        {own ? (
          <CardButton
            action={action}
            step={pendingKey}
            work={(tools) => tools.contestRecovery({ pendingKey })}
            label="Contest"
            busyLabel="Sending..."
            look="btn-warning"
          />
        ) : (
          <CardButton
            action={action}
            step={pendingKey}
            work={(tools) => tools.acceptRecovery({ userId, pendingKey })}
            label="Accept the new key"
            busyLabel="Accepting..."
          />
        )}
      </Buttons>
    </div>
  );
}

async function nameOf(userId: string): Promise<string> {
  const { userDataContext } = await getUserContext();
  return (await Users(userDataContext).get(userId))?.name || userId;
}

function noticeToText({ own, contested, readyAt }: RecoveryNotice): string {
  const event = own
    ? "A new key was published for this account without your current key's signature."
    : "A contact's key is being recovered.";
  const outlook = contested
    ? 'A device that holds the current key objects. The new key stays untrusted until you accept it.'
    : `Other devices adopt the new key after ${new Date(readyAt).toLocaleString()} unless someone contests it.`;
  return `${event} ${outlook}`;
}
