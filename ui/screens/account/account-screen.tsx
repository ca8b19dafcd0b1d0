/*
 * Lays out the account as a column of cards under one header. The user is loaded first, and a
 * loading indicator stands in until then. The profile and technical identity cards only display
 * that user, while the cards imported from the neighbouring modules are given no user. Two things
 * are decided here for the cards below: whether those that need the current key are mounted, and
 * where the outcome of a registration appears.
 */
import { thisDeviceId } from '../../../sdk/data/devices/devices';
import { getMe, type User } from '../../../sdk/data/users/users';
import { identityRotatedAwayVar } from '../../../sdk/key-resolution/rotated-away';
import { failureToText } from '../../../sdk/util/errors';
import { useCopied } from '../../base/hooks/use-copied';
import { useObservable } from '../../base/hooks/use-observable';
import { usePromise } from '../../base/hooks/use-promise';
import { Icon } from '../../components/icon';
import { Initials } from '../../components/initials';
import { LoadingIndicator } from '../../components/loading-indicator';
import { Muted } from '../../components/muted';
import { ScreenLink } from '../../components/screen-link';
import { Tooltip } from '../../mentions/tooltip';
import { IDENTITY_DEVICES_PATH, IDENTITY_PAIR_PATH } from '../../navigation/routes/identity-routes';
import { AnchorsCard } from './anchors-card';
import { AccountCard, Buttons, Code, Outcome } from './card-parts';
import { KeyRecoveryCard } from './key-recovery-card';
import { PasskeyCard } from './passkey-card';
import { RecoveryEmailCard } from './recovery-email-card';
import { RegistrationCard } from './registration-card';
import { SigningKeyCard } from './signing-key-card';
import { useCardAction } from './use-card-action';

/** Who the signed-in user is, and the cards that look after the account's keys. */
export function AccountScreen() {
  const me = usePromise(getMe);
  // Observed rather than read once, so the signing cards go away while the screen is open if the
  // key is replaced elsewhere. The recovery and signing key cards stay in either case.
  const [rotatedAway] = useObservable(identityRotatedAwayVar);
  // Held by the screen because two places need it: the registration card runs it, and the banner
  // at the top shows how it ended. The message also outlives the card, should that be unmounted in
  // the meantime.
  const registration = useCardAction((failure) => `Registration failed: ${failureToText(failure)}`);
  // Must stay below the hooks: React needs the same hooks in the same order at each render, with
  // or without a loaded user.
  if (!me) return <LoadingIndicator />;

  // The sticky wrapper is rendered only when there is a message to show, and closing the message
  // clears the action, which removes the wrapper again.
  return (
    <div className="d-flex flex-column gap-3">
      <header>
        <h2 className="h4 mb-0">
          <Icon name="bi-person-circle" className="me-2" />
          Account
        </h2>
        <Muted>Your public identity and account-level services</Muted>
      </header>
      {(registration.error || registration.success) && (
        // Always in view: the button of the registration is at the far end of the screen.
        <div className="sticky-top">
          <Outcome action={registration} onClose={registration.clear} />
        </div>
      )}
      <ProfileCard name={me.name} />
      <TechnicalIdentityCard me={me} />
      <KeyRecoveryCard />
      <SigningKeyCard />
      {!rotatedAway && (
        // These cards sign with the current key, which this device must hold.
        <>
          <RecoveryEmailCard />
          <AnchorsCard />
          <PasskeyCard />
          <RegistrationCard action={registration} />
        </>
      )}
    </div>
  );
}

/**
 * An empty name gets a placeholder as its heading, while the initials receive the name as it is.
 * Nothing is edited here: the buttons are links that lead to the settings and to the device
 * screens.
 */
function ProfileCard({ name }: { name: string }) {
  return (
    <section className="card card-body gap-3" aria-label="Profile">
      <div className="d-flex align-items-center gap-3">
        <Initials name={name} sizePx={58} />
        <div>
          <h3 className="h5 mb-0 text-break">{name || 'Unnamed user'}</h3>
          <Muted>Orvel identity</Muted>
        </div>
      </div>
      <Buttons>
        <a className="btn btn-sm btn-outline-secondary" href="#settings">
          Edit display name
        </a>
        <ScreenLink className="btn btn-sm btn-outline-secondary" route={IDENTITY_DEVICES_PATH}>
          Manage devices
        </ScreenLink>
        <ScreenLink className="btn btn-sm btn-outline-secondary" route={IDENTITY_PAIR_PATH}>
          Add device
        </ScreenLink>
      </Buttons>
    </section>
  );
}

/**
 * Shows identifiers and public keys only. The secret key is deliberately absent, and the text
 * sends the user to the menu for it, since none of these values can restore access to the account.
 */
function TechnicalIdentityCard({ me }: { me: User }) {
  // Comes from an observable of its own and not from the user, because it belongs to this
  // installation. It can be empty, in which case the row says so.
  const [deviceId] = useObservable(thisDeviceId);
  return (
    <AccountCard title="Technical identity">
      <Muted>Share these values only when diagnosing identity or connection problems.</Muted>
      <Muted>
        None of these keys signs you in. For that, keep a copy of your secret key: choose File →
        Copy Secret Key in the menu.
      </Muted>
      <TechnicalIdentityRow
        label="User ID"
        value={me.userId}
        help="Your stable identifier across Orvel."
      />
      <TechnicalIdentityRow
        label="Signing key"
        value={me.publicKey}
        help="Other people use this public key to verify your signatures."
      />
      <TechnicalIdentityRow
        label="Encryption key"
        value={me.publicBoxKey}
        help="Other people use this public key to encrypt data for you."
      />
      <TechnicalIdentityRow
        label="Current device ID"
        value={deviceId || 'Not available'}
        help="Identifies this installation on Orvel networks."
      />
    </AccountCard>
  );
}

/**
 * The label is repeated in the button's accessible name, as several buttons reading just "Copy"
 * could not be told apart by a screen reader. The value can also be selected whole with one click,
 * for copying by hand.
 */
function TechnicalIdentityRow({ label, value, help }: Record<'label' | 'value' | 'help', string>) {
  // Each row has its own state, so "Copied" appears only beside the value that was copied.
  const [isCopied, copy] = useCopied();
  return (
    <div className="border-top pt-2 small">
      <div className="d-flex align-items-center">
        <span className="fw-semibold">{label}</span>
        <Tooltip markdownContent={help} />
        <button
          type="button"
          className="btn btn-sm btn-link text-decoration-none ms-auto py-0 px-1"
          aria-label={`Copy ${label}`}
          onClick={() => copy(value)}
        >
          <Icon name={isCopied ? 'bi-check-lg' : 'bi-copy'} className="me-1" />
          {isCopied ? 'Copied' : 'Copy'}
        </button>
      </div>
      <Code className="user-select-all">{value}</Code>
    </div>
  );
}
