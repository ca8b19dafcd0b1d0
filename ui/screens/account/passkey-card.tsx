import { Muted } from '../../components/muted';
import { StatusAlert } from '../../components/status-alert';
import { AccountCard, CardButtons } from './card-parts';
import { type CardWork, useCardAction } from './use-card-action';
import { createPasskey, signWithPasskey } from './web-authentication';

const add: CardWork = async (tools) => {
  const { options } = await tools.passkeyRegisterStart({ origin: location.origin });
  await tools.passkeyRegisterFinish({ response: await createPasskey(options) });
  return 'Passkey saved. It can open an anchor session without the signing key.';
};

const openSession: CardWork = async (tools) => {
  const { options } = await tools.passkeyAuthStart({ origin: location.origin });
  const { expiresIn } = await tools.passkeyAuthFinish({ response: await signWithPasskey(options) });
  return `Anchor session open for about ${Math.round(expiresIn / 60)} minutes.`;
};

export function PasskeyCard() {
  const action = useCardAction();
  const obstacle = obstacleToPasskeys();
  return (
    <AccountCard title="Passkey">
      <Muted>
        A passkey opens the same short session as the recovery email. It does not replace the
        signing key. This page has to be served on the passkey's site.
      </Muted>
      {obstacle ? (
        <p className="small mb-0">{obstacle}</p>
      ) : (
        <CardButtons
          action={action}
          steps={[
            { step: 'passkey', label: 'Add a passkey', busyLabel: 'Waiting...', work: add },
            { step: 'passkey', label: 'Use passkey', work: openSession },
          ]}
        />
      )}
      {action.success && (
        <p className="small mb-0" role="status">
          {action.success}
        </p>
      )}
      <StatusAlert tone="danger" className="mb-0">
        {action.error}
      </StatusAlert>
    </AccountCard>
  );
}

function obstacleToPasskeys(): string | undefined {
  if (!/^https?:$/.test(location.protocol)) {
    return 'This window is not a website, so it cannot hold a passkey. Open your account in the web app to add or use one.';
  }
  return 'PublicKeyCredential' in window ? undefined : 'This browser cannot create a passkey.';
}
