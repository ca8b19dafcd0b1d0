import { useState } from 'react';
import type { AnchorDocument } from '../../../sdk/identity/anchor-document';
import { identityRotatedAwayVar } from '../../../sdk/key-resolution/rotated-away';
import { useObservable } from '../../base/hooks/use-observable';
import { LoadingIndicator } from '../../components/loading-indicator';
import { StatusAlert } from '../../components/status-alert';
import { AccountCard, CardButton, CardButtons, Code, Outcome, RotationNote } from './card-parts';
import { KeyInfoView } from './key-info-view';
import { ManualPlacement } from './manual-placement';
import { type CardAction, type CardWork, useCardAction } from './use-card-action';
import { useKeyInfo } from './use-key-info';

const HELP = `### Rotating your signing key

Your signing key is how other people and your own devices verify that something came from you.
Replacing it needs an **anchor** already on your profile. A recovery email lets this device
publish the new key to Orvel Services. An https anchor cannot be written to from here, so
**Rotate signing key** shows a document for you to place there. The key on this device changes
only after every anchor on your profile lists the new key.

The database key is stored separately, so a rotation does not re-encrypt the database.`;

const SIGN_OUT_QUESTION =
  'Sign out on this device? Its data stays here. To get back in, you need a device that holds the new key, or your copy of that key.';

export function SigningKeyCard() {
  const info = useKeyInfo();
  const [rotatedAway] = useObservable(identityRotatedAwayVar);
  const [manualDocument, setManualDocument] = useState<AnchorDocument>();
  const action = useCardAction();

  const prepare: CardWork = async (tools) => {
    const result = await tools.rotateKey({ publish: 'anchors', confirm: false });
    if (!result.committed) setManualDocument(result.manualDocument);
  };

  return (
    <AccountCard title="Signing key" help={HELP}>
      {rotatedAway && <RotatedAway newPublicKey={rotatedAway.newPublicKey} action={action} />}
      {info ? <KeyInfoView info={info} isReplaced={!!rotatedAway} /> : <LoadingIndicator />}
      {info && !info.canRotate && (
        <StatusAlert tone="secondary" className="mb-0">
          This host's identity is fixed at startup and cannot be rotated here.
        </StatusAlert>
      )}
      {info?.canRotate && !rotatedAway && (
        <>
          <RotationNote />
          <CardButtons
            action={action}
            steps={[{ label: 'Rotate signing key', busyLabel: 'Rotating...', work: prepare }]}
          />
        </>
      )}
      {manualDocument && <ManualPlacement document={manualDocument} action={action} />}
      <Outcome action={action} />
    </AccountCard>
  );
}

function RotatedAway({ newPublicKey, action }: { newPublicKey: string; action: CardAction }) {
  return (
    <StatusAlert tone="warning" className="mb-0">
      <p className="mb-2">
        This device holds an old key. Pair it again. The anchors confirmed{' '}
        <Code>{newPublicKey}</Code>.
      </p>
      <CardButton
        action={action}
        work={(tools) => tools.signOut()}
        label="Sign out and pair again"
        look="btn-warning"
        question={SIGN_OUT_QUESTION}
      />
    </StatusAlert>
  );
}
