import {
  persistOrvelServicesRegistration,
  registrationStatusPvar,
} from '../../../sdk/data/settings/app-settings';
import { useObservable } from '../../base/hooks/use-observable';
import { Icon } from '../../components/icon';
import { Muted } from '../../components/muted';
import { AccountCard, CardButtons, type CardStep } from './card-parts';
import type { CardAction, CardWork } from './use-card-action';

const HELP = `### What does registering do?

Registering your account links your **public key** with the Orvel cloud service. This enables cloud-powered features like:

- **Cloud relay** - improved connectivity between your devices
- **Future services** - new cloud features as they become available

### Is it safe?

Registration uses a **cryptographic challenge-response** to prove you own your secret key.\x20\x20
Your **secret key never leaves your device**. Only your public key is shared with the server.

### Do I have to register?

No. Orvel works fully in local/peer-to-peer mode without registration. Cloud features simply won't be available until you register.`;

const LONG_DATE = { year: 'numeric', month: 'long', day: 'numeric' } as const;

const register: CardWork = async (tools) => {
  const { token } = await tools.registerWithOrvelServices();
  await persistOrvelServicesRegistration(token);
  return 'Account registered successfully.';
};

const REGISTER: CardStep = {
  label: 'Register Account',
  busyLabel: 'Registering...',
  icon: 'bi-cloud-upload',
  look: 'btn-primary',
  work: register,
};
const REFRESH: CardStep = {
  label: 'Refresh Token',
  busyLabel: 'Refreshing...',
  icon: 'bi-arrow-clockwise',
  work: register,
};

/** The registration with the cloud service. `action` is the screen's, which shows its outcome at the top. */
export function RegistrationCard({ action }: { action: CardAction }) {
  const [registeredAt] = useObservable(registrationStatusPvar);
  return (
    <AccountCard title="Orvel Services Registration" help={HELP}>
      {registeredAt ? (
        <div>
          <div className="text-success-emphasis">
            <Icon name="bi-check-circle-fill" className="me-2" />
            Registered
          </div>
          <Muted>
            Registered on {new Date(registeredAt).toLocaleDateString(undefined, LONG_DATE)}
          </Muted>
        </div>
      ) : (
        <Muted>
          Register your account to use Orvel Services, such as delivery to devices that are offline.
        </Muted>
      )}
      <CardButtons action={action} steps={[registeredAt ? REFRESH : REGISTER]} />
    </AccountCard>
  );
}
