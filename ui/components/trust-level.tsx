/*
 * Shows a numeric trust level as a badge, and offers a dropdown that reads the level from a store
 * and writes a chosen one back. Both find their look through stepAt, so a number that matches no
 * step exactly still gets one. The dropdown remembers the user id and the store together with the
 * level it read, and it saves to that pair. Until a read succeeds it draws only a loading
 * indicator.
 */
import { useEffect, useState } from 'react';
import { getUserContext } from '../../sdk/context/current';
import type { DataContext } from '../../sdk/context/data-context';
import { getUserTrustLevel, setUserTrustLevel } from '../../sdk/data/users/trust-levels';
import { TrustLevel } from '../../sdk/system/levels';
import { alertingFailure } from '../base/alerting-failure';
import { Badge, type Tone } from './badge';
import { LoadingIndicator } from './loading-indicator';

type Trustee = 'user' | 'device';

interface StepLook {
  color: Tone;
  icon: string;
  text: string;
  /**
   * The dropdown prefers this to the text; the plain badge does not use it.
   */
  pickerText?: string;
}

interface Step extends StepLook {
  level: TrustLevel;
  /**
   * When absent, the step is offered for users and devices alike.
   */
  offeredOnlyFor?: Trustee;
}

/**
 * The steps have to stay in ascending order of level, because stepAt takes the last one that is
 * not above the number.
 */
const LADDER: readonly Step[] = [
  { level: TrustLevel.Malicious, color: 'danger', icon: 'bi-shield-x', text: 'Malicious' },
  {
    level: TrustLevel.Untrusted,
    color: 'danger',
    icon: 'bi-shield-exclamation',
    text: 'Untrusted',
  },
  { level: TrustLevel.Unknown, color: 'warning', icon: 'bi-shield-exclamation', text: 'Unknown' },
  {
    level: TrustLevel.NewUser,
    color: 'info',
    icon: 'bi-shield-plus',
    text: 'New User',
    offeredOnlyFor: 'user',
  },
  {
    level: TrustLevel.NewDevice,
    color: 'info',
    icon: 'bi-shield-plus',
    text: 'New Device',
    offeredOnlyFor: 'device',
  },
  { level: TrustLevel.Known, color: 'primary', icon: 'bi-shield-check', text: 'Known' },
  { level: TrustLevel.Trusted, color: 'success', icon: 'bi-shield-check', text: 'Trusted' },
  {
    level: TrustLevel.Self,
    color: 'success',
    icon: 'bi-shield-fill-check',
    text: 'Self',
    pickerText: 'Self (full remote contract access)',
  },
];
/**
 * Serves a number lower than every step.
 */
const BELOW_LADDER: StepLook = { color: 'secondary', icon: 'bi-shield', text: 'Unknown' };

export function TrustLevelBadge({ level }: { level: number }) {
  const step = stepAt(LADDER, level);
  return <StepBadge step={step} text={step.text} />;
}

export interface TrustLevelDropdownProps {
  /** A user's id, or with `type` "device" a device's. */
  userId: string;
  /** The store that holds the level. When absent, the personal one. */
  dataContext?: DataContext;
  onChange?(level: TrustLevel): void;
  type?: Trustee;
}

/** Shows and stores how far a user or device is trusted. It does not follow changes made elsewhere. */
export function TrustLevelDropdown({
  userId,
  dataContext,
  onChange,
  type = 'user',
}: TrustLevelDropdownProps) {
  const [shown, setShown] = useState<{ userId: string; store: DataContext; level: number }>();

  useEffect(() => {
    // The cleanup sets this when the user or store changes or the control goes away, so a slow
    // earlier read cannot overwrite a later one.
    let hasEnded = false;
    async function read(): Promise<void> {
      const store = dataContext ?? (await getUserContext()).userDataContext;
      const level = await getUserTrustLevel(store, userId);
      if (!hasEnded) setShown({ userId, store, level });
    }
    // Takes the former user's level off the screen while the next is being read.
    setShown(undefined);
    read().catch((error) => console.error('Could not read the trust level:', error));
    return () => {
      hasEnded = true;
    };
  }, [userId, dataContext]);

  if (!shown) return <LoadingIndicator />;

  const choose = async (level: TrustLevel) => {
    const failure = 'Could not set the trust level';
    // Uses the pair that the level was read from, since the props may have moved on to another
    // user by now.
    const save = () => setUserTrustLevel(shown.userId, level, shown.store);
    // The level on screen changes only after the save has succeeded; a failure leaves it as it was
    // and does not call onChange.
    if (!(await alertingFailure(failure, save, `${failure}:`))) return;
    // While the save ran, another user may have been loaded, or the state emptied for a new read.
    // The level is then not theirs to take.
    setShown((now) => (now?.userId === shown.userId ? { ...now, level } : now));
    onChange?.(level);
  };

  // A step without offeredOnlyFor takes on the current type and so passes. For a device this drops
  // "New User" and keeps "New Device".
  const steps = LADDER.filter(({ offeredOnlyFor = type }) => offeredOnlyFor === type);
  // Searches the filtered steps, so a level whose own step is not offered shows as the nearest
  // lower one that is.
  const current = stepAt(steps, shown.level);
  return (
    <div className="dropdown d-inline-block">
      <button
        type="button"
        className={`btn btn-sm btn-${current.color} dropdown-toggle`}
        data-bs-toggle="dropdown"
        data-bs-popper-config='{"strategy":"fixed"}'
        aria-expanded="false"
      >
        <i className={`bi ${current.icon} me-1`} aria-hidden />
        {current.pickerText ?? current.text}
      </button>
      <ul className="dropdown-menu shadow">
        {steps.map((step) => (
          <li key={step.level}>
            <button
              type="button"
              className="dropdown-item"
              aria-current={step.level === shown.level}
              onClick={() => void choose(step.level)}
            >
              <StepBadge
                step={step}
                text={step.pickerText ?? step.text}
                isOutlined={step.level === shown.level}
              />
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}

/** A level between two steps shows as the lower one. */
function stepAt(steps: readonly Step[], level: number): StepLook {
  // With steps at 10, 20 and 30, a level of 25 gives the step at 20, and a level of 5 finds none
  // and takes BELOW_LADDER.
  return steps.findLast((step) => step.level <= level) ?? BELOW_LADDER;
}

function StepBadge({
  step,
  text,
  isOutlined,
}: {
  step: StepLook;
  text: string;
  isOutlined?: boolean;
}) {
  return (
    <Badge tone={step.color} className={isOutlined ? 'orvel-outlined' : undefined}>
      <i className={`bi ${step.icon} me-1`} aria-hidden />
      {text}
    </Badge>
  );
}
