/*
 * Builds the view in which a user pauses notifications, sets the away delay and picks a level for
 * each source. The top component observes one settings value and passes it down with a single
 * onChange. Sections keep no copy of the settings: they hand onChange a function that turns the
 * stored settings into new ones, and the result comes back through the same observable. The device
 * section stands apart from this, since it works on the host's controls and has its own busy and
 * error state.
 */
import type { ReactNode } from 'react';
import {
  type NotificationRule,
  type NotificationSettings,
  notificationAwayAfterMs,
  notificationSettingsVar,
  notificationsPaused,
} from '../../../sdk/data/notifications/settings';
import { updateVariable } from '../../../sdk/data/settings/update-variable';
import { countOf } from '../../../sdk/util/text';
import { useAction } from '../../base/hooks/use-action';
import { useObservable } from '../../base/hooks/use-observable';
import {
  type NotificationHostControls,
  notificationHostControls,
  useNotifications,
} from '../../clients/notifications';
import { ActionButton } from '../../components/action-button';
import { Checkbox } from '../../components/checkbox';
import { ErrorAlert } from '../../components/error-alert';
import { Icon } from '../../components/icon';
import { type Choice, SelectField } from '../../components/select-field';
import { useAppNames, useGroupNames } from './source-names';
import {
  appIdsOf,
  type RuleChoices,
  ruleFor,
  sourceKey,
  sourceRows,
  withRuleChanged,
} from './sources';
import { nextMorning } from './times';

/**
 * The change is a function so that it applies to the settings stored at the time of saving, not to
 * those last rendered. It must spread what it is given and replace only its own field, or the
 * choices made in the other sections would be lost.
 */
interface SettingsProps {
  settings: NotificationSettings;
  onChange(change: (stored: NotificationSettings) => NotificationSettings): void;
}

/**
 * Used in both directions: an away time of 300,000 ms shows as 5 minutes, and a pause of 60
 * minutes adds 3,600,000 ms to the clock.
 */
const MINUTE_MS = 60_000;
const AWAY_MINUTES = [1, 2, 5, 10, 15, 30];
/** The newest notifications, whose sources are listed. */
const SOURCE_NOTIFICATION_COUNT = 300;
/**
 * The select finds a choice by its position here, so the options must be rendered in this order
 * and without gaps. The first entry has no value, and choosing it clears the level from the rule.
 */
const LEVELS: Choice<NotificationRule['level']>[] = [
  { value: undefined, label: 'As the app asks' },
  { value: 'priority', label: 'Priority: alarm until dealt with' },
  { value: 'loud', label: 'Loud: sound and popup' },
  { value: 'quiet', label: 'Quiet: no sound' },
  { value: 'background', label: 'Background: only in this list' },
  { value: 'off', label: 'Off' },
];
/**
 * The Record type makes the compiler ask for a label when the host controls gain a state.
 */
const LABELS_BY_HOST_STATE: Record<NotificationHostControls['state'], string> = {
  unsupported: 'Not available in this browser',
  blocked: 'Blocked by the browser',
  off: 'Off',
  on: 'On',
};

/** Every change is stored at once, for all of the user's devices. */
export function NotificationSettingsView() {
  // An undefined value counts as empty settings, so the sections can read fields without checking
  // first.
  const settings = useObservable(notificationSettingsVar)[0] ?? {};
  const [hostControls] = useObservable(notificationHostControls);
  // One action serves the three sections that save, so a failure from whichever of them shows in
  // the alert at the top.
  const saving = useAction();
  // A change may spread its argument without a check, because nothing stored is turned into an
  // empty object first.
  const onChange: SettingsProps['onChange'] = (change) =>
    saving.run(() => updateVariable(notificationSettingsVar, (stored) => change(stored ?? {})));
  return (
    <>
      <ErrorAlert text={saving.error} />
      {hostControls && <ThisDevice controls={hostControls} />}
      <DoNotDisturb settings={settings} onChange={onChange} />
      <WhenAway settings={settings} onChange={onChange} />
      <LevelsBySource settings={settings} onChange={onChange} />
    </>
  );
}

/**
 * A button needs both the state and the matching function, so a host that is off but offers no
 * enable shows its state alone. An error from the last attempt takes the place of the host's own
 * detail text.
 */
function ThisDevice({ controls }: { controls: NotificationHostControls }) {
  const { state, description, detail, enable, disable } = controls;
  // Separate from the action that saves settings, so being busy here disables only this section's
  // button.
  const { isBusy, error, run } = useAction();
  return (
    <Section title="This device" help={description}>
      <div className="d-flex flex-wrap align-items-center gap-3">
        <span>
          Notifications on this device: <strong>{LABELS_BY_HOST_STATE[state]}</strong>
        </span>
        {state === 'off' && enable && (
          <ActionButton label="Turn on" disabled={isBusy} onClick={() => run(enable)} />
        )}
        {state === 'on' && disable && (
          <ActionButton label="Turn off" disabled={isBusy} onClick={() => run(disable)} />
        )}
      </div>
      {(error || detail) && (
        <div className={`small mt-1 ${error ? 'text-danger' : 'text-body-secondary'}`}>
          {error || detail}
        </div>
      )}
    </Section>
  );
}

function DoNotDisturb({ settings, onChange }: SettingsProps) {
  // Judged against the clock at each render. The non-null assertion on pausedUntil below relies on
  // this being true only when that field is set.
  const isPaused = notificationsPaused(settings, Date.now());
  // A new pause replaces the old one and does not add to it: "1 hour" pressed at 14:00 and again
  // at 14:20 ends at 15:20.
  const pause = (pausedUntil: number) => onChange((stored) => ({ ...stored, pausedUntil }));
  // Leaves the field out of the copy altogether, so no old end time stays in the settings.
  const resume = () => onChange(({ pausedUntil: _pausedUntil, ...others }) => others);
  return (
    <Section
      title="Do not disturb"
      help="While paused, loud notifications arrive without sound. Priority notifications still come through."
    >
      {isPaused && (
        <p className="mb-2">
          <Icon name="bi-bell-slash" className="me-2" />
          Paused until {new Date(settings.pausedUntil!).toLocaleString()}
        </p>
      )}
      <div className="d-flex flex-wrap gap-2">
        <ActionButton label="1 hour" onClick={() => pause(Date.now() + 60 * MINUTE_MS)} />
        <ActionButton
          label="Until tomorrow morning"
          onClick={() => pause(nextMorning().getTime())}
        />
        {isPaused && <ActionButton label="Resume" onClick={resume} />}
      </div>
    </Section>
  );
}

function WhenAway({ settings, onChange }: SettingsProps) {
  // The field shows the delay as notificationAwayAfterMs works it out, while a choice is stored in
  // minutes as awayAfterMinutes.
  const minutes = notificationAwayAfterMs(settings) / MINUTE_MS;
  // The current value joins the presets so that the select has an option for it: 7 gives 1, 2, 5,
  // 7, 10, 15, 30, while a second 5 is dropped by the Set. Without the numeric comparison, sort
  // would order the values as text and put 10 before 2.
  const choices = [...new Set([...AWAY_MINUTES, minutes])]
    .sort((a, b) => a - b)
    .map((value) => ({ value, label: countOf(value, 'minute') }));
  return (
    <Section
      title="When you're away"
      help="A computer counts you as away when its screen locks, when it sleeps, or after this long without input:"
    >
      <div className="d-inline-block">
        <SelectField
          label="Away after"
          choices={choices}
          value={minutes}
          onChoose={(awayAfterMinutes) => onChange((stored) => ({ ...stored, awayAfterMinutes }))}
        />
      </div>
    </Section>
  );
}

/**
 * The rules taken from the props serve for display only. A change works on the rules in the stored
 * settings, so it keeps a rule that was saved after this render.
 */
function LevelsBySource({ settings: { rules = [] }, onChange }: SettingsProps) {
  // While there is no list yet, the rows come from the groups and the rules alone.
  const { notifications = [] } = useNotifications({ limit: SOURCE_NOTIFICATION_COUNT });
  const groupNames = useGroupNames();
  // Rules count here too, so that an app known only from an older rule is also looked up by name.
  const appNames = useAppNames(appIdsOf(notifications, rules));
  const rows = sourceRows({ notifications, rules, groupNames, appNames });
  return (
    <Section
      title="Levels by source"
      help="Each app asks for a level; you decide what you get. More specific choices win, and a person can only use priority if you allow it here."
    >
      {rows.length === 0 && <p>Sources appear here once you've had a notification from them.</p>}
      <ul className="list-group">
        {rows.map(({ label, match }) => (
          <SourceItem
            key={sourceKey(match)}
            label={label}
            isPerson={Boolean(match.fromUserId)}
            rule={ruleFor(rules, match)}
            onChoose={(choices) =>
              onChange((stored) => ({
                ...stored,
                rules: withRuleChanged(stored.rules ?? [], match, choices),
              }))
            }
          />
        ))}
      </ul>
    </Section>
  );
}

/**
 * Each control passes only the field it changes. A key that is present but undefined clears that
 * field of the rule, while an absent key leaves it alone.
 */
interface SourceItemProps {
  label: string;
  isPerson: boolean;
  rule?: NotificationRule;
  onChoose(choices: RuleChoices): void;
}

/**
 * Without a rule the select falls back on the empty value, which belongs to the first option. A
 * choice is read back by index and not by the option's text value, which keeps its type and turns
 * the empty option into undefined: index 3 gives "quiet", index 0 clears the level.
 */
function SourceItem({ label, isPerson, rule, onChoose }: SourceItemProps) {
  return (
    <li className="list-group-item d-flex flex-wrap align-items-center gap-2 column-gap-3">
      <span className="text-break" style={{ flex: '1 1 10rem' }}>
        {label}
      </span>
      {isPerson && (
        // biome-ignore lint/a11y/noLabelWithoutControl: `Checkbox` is the control
        <label className="small">
          <Checkbox
            className="form-check-input me-2"
            checked={rule?.allowPriority}
            onChange={({ target }) => onChoose({ allowPriority: target.checked })}
          />
          Allow priority
        </label>
      )}
      <select
        className="form-select form-select-sm w-auto"
        aria-label={`Level for ${label}`}
        value={rule?.level ?? ''}
        onChange={({ target }) => onChoose({ level: LEVELS[target.selectedIndex]?.value })}
      >
        {LEVELS.map(({ value = '', label }) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </select>
    </li>
  );
}

function Section({ title, help, children }: { title: string; help: string; children: ReactNode }) {
  return (
    <section className="mb-4">
      <h2 className="h6 fw-semibold mb-1">{title}</h2>
      <p className="small text-body-secondary mb-2">{help}</p>
      {children}
    </section>
  );
}
