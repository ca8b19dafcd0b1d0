import { useState } from 'react';
import type { AnchorDocument } from '../../../sdk/identity/anchor-document';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { identityContract } from '../../clients/identity';
import { Muted } from '../../components/muted';
import { AccountCard, CardButtons, Outcome, RotationNote } from './card-parts';
import { ManualPlacement } from './manual-placement';
import { type CardWork, useCardAction } from './use-card-action';
import { watchOwnProfile } from './use-key-info';

const HELP = `### Recovery email

This mailbox is how Orvel Services agrees to publish a new key. The code proves you can read
the mailbox. The signing key is still what other people verify.

Without a recovery email, Orvel Services refuses a new key. **Prepare manual rotation** still
works if another anchor is on your profile. If you lose the signing key and have no recovery
email, there is no way back into this account.`;

const FIELD = { className: 'form-control form-control-sm', style: { maxWidth: 320 } };

export function RecoveryEmailCard() {
  const read = () => identityContract.tools.getRecoveryEmail();
  // The email counts only while the service is among the anchors.
  const { value, reload } = useLiveQuery({ read, watch: watchOwnProfile });
  const boundEmail = value?.email;
  const [typedEmail, setTypedEmail] = useState('');
  const [typedCode, setTypedCode] = useState('');
  const [manualDocument, setManualDocument] = useState<AnchorDocument>();
  const action = useCardAction();
  const email = typedEmail.trim();
  const code = typedCode.trim();

  const bind: CardWork = async (tools) => {
    await tools.bindEmailStart({ email });
    return `A code was sent to ${email}.`;
  };
  const verify: CardWork = async (tools) => {
    const saved = await tools.bindEmailVerify({ email, code });
    await reload();
    setTypedCode('');
    return `Recovery email saved: ${saved.email}`;
  };
  const sendCode: CardWork = async (tools) => {
    await tools.startAnchorSession();
    return 'A code was sent to the recovery email.';
  };
  const openSession: CardWork = async (tools) => {
    const { expiresIn } = await tools.confirmAnchorSession({ code });
    setTypedCode('');
    const minutes = Math.max(1, Math.round(expiresIn / 60));
    return `Session open for about ${minutes} minutes. You can rotate now.`;
  };
  const rotate: CardWork = async (tools) => {
    const result = await tools.rotateKey({ publish: 'anchors' });
    setManualDocument(result.manualDocument);
    return result.committed && `Rotated to ${result.newPublicKey}. This host will restart.`;
  };
  const unbind: CardWork = async (tools) => {
    await tools.unbindEmail();
    await reload();
    return 'Recovery email removed.';
  };

  return (
    <AccountCard title="Recovery email" help={HELP}>
      {boundEmail ? (
        <>
          <p className="small text-break mb-0">
            Bound to <strong>{boundEmail}</strong>
          </p>
          <RotationNote />
        </>
      ) : (
        <>
          <Muted>Optional. Bind one if you want Orvel Services to accept a new signing key.</Muted>
          <input
            {...FIELD}
            type="email"
            aria-label="Email address"
            placeholder="you@example.com"
            value={typedEmail}
            disabled={!!action.step}
            onChange={(event) => setTypedEmail(event.target.value)}
          />
        </>
      )}
      <input
        {...FIELD}
        inputMode="numeric"
        autoComplete="one-time-code"
        aria-label="Code from the email"
        placeholder="Code from the email"
        value={typedCode}
        disabled={!!action.step}
        onChange={(event) => setTypedCode(event.target.value)}
      />
      <CardButtons
        action={action}
        steps={
          boundEmail
            ? [
                { label: 'Send rotation code', busyLabel: 'Sending...', work: sendCode },
                {
                  label: 'Open session',
                  busyLabel: 'Checking...',
                  work: openSession,
                  isDisabled: !code,
                },
                { label: 'Rotate signing key', busyLabel: 'Rotating...', work: rotate },
                { label: 'Remove', look: 'btn-link', work: unbind },
              ]
            : [
                {
                  label: 'Send bind code',
                  busyLabel: 'Sending...',
                  work: bind,
                  isDisabled: !email,
                },
                { label: 'Verify', busyLabel: 'Checking...', work: verify, isDisabled: !code },
              ]
        }
      />
      {manualDocument && <ManualPlacement document={manualDocument} action={action} />}
      <Outcome action={action} />
    </AccountCard>
  );
}
