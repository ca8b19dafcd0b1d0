/*
 * Shows the first-run dialog that collects a display name and a device name, then closes. The
 * display name is fetched before the form mounts, while the device name arrives later, once the
 * device id is known. Saving and skipping both end in finish(), which awaits finishWelcome() and
 * then calls the owner's onClose. A failed save stops before that, so the dialog stays open with
 * the error and the welcome isn't marked as shown.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { thisDeviceId } from '../../../sdk/data/devices/devices';
import { cutDisplayName, DISPLAY_NAME_MAX_LENGTH, getMe } from '../../../sdk/data/users/users';
import { toError } from '../../../sdk/util/errors';
import type { ColorMode } from '../../base/color-mode';
import { useInertSiblings } from '../../base/hooks/use-inert-siblings';
import { useObservable } from '../../base/hooks/use-observable';
import { usePromise } from '../../base/hooks/use-promise';
import { ActionButton } from '../../components/action-button';
import { BusyForm } from '../../components/busy-form';
import { KeyCap } from '../../components/key-cap';
import { SubmitButton } from '../../components/submit-button';
import { TextField } from '../../components/text-field';
import { FirstRunCard } from './first-run-card';
import { finishWelcome, type Names, readDeviceName, saveNames } from './welcome';

export interface WelcomeModalProps {
  colorMode: ColorMode;
  onClose(): void;
}

const HEADING = 'Welcome to Orvel!';
const SAVE_FAILED = 'Failed to save. Please try again.';

/** Asks, once on each device, for the user's name and the device's. */
export function WelcomeModal(props: WelcomeModalProps) {
  // Holds the form back until the user is read, because its useState takes storedName on the first
  // render and ignores later values.
  const me = usePromise(getMe);
  return me ? <WelcomeForm {...props} storedName={cutDisplayName(me.name)} /> : null;
}

function WelcomeForm({
  colorMode,
  onClose,
  storedName,
}: WelcomeModalProps & { storedName: string }) {
  const [names, setNames] = useState<Names>({ displayName: storedName, deviceName: '' });
  const [isSaving, setIsSaving] = useState(false);
  const [error, setError] = useState('');
  const [deviceId] = useObservable(thisDeviceId);
  const dialog = useRef<HTMLDivElement>(null);
  useInertSiblings(dialog);

  // Runs again whenever the device id changes, and waits while there is none. The updater spreads
  // the current names, so a display name typed during the read survives. A failed read is just
  // logged: the field then stays empty, and saveNames skips an empty device name, so the stored
  // one isn't wiped.
  useEffect(() => {
    if (!deviceId) return;
    readDeviceName(deviceId).then(
      (deviceName) => deviceName && setNames((typed) => ({ ...typed, deviceName })),
      (failure) => console.error('Error loading device name:', failure),
    );
  }, [deviceId]);

  // On success isSaving stays true through finish(), which keeps the fields and buttons disabled
  // until the dialog closes. It is reset on failure alone, so that the user can try again or skip.
  async function save(): Promise<void> {
    setError('');
    setIsSaving(true);
    try {
      await saveNames(names);
    } catch (failure) {
      console.error('Error saving profile:', failure);
      // A rejection with null or undefined becomes an empty string first, and an error whose
      // message is empty shows SAVE_FAILED, so the alert has some text.
      setError(toError(failure ?? '').message || SAVE_FAILED);
      setIsSaving(false);
      return;
    }
    await finish();
  }

  async function finish(): Promise<void> {
    await finishWelcome();
    onClose();
  }

  // Attached to both text fields. Escape skips without saving what was typed; Shift+Enter is
  // cancelled so that it doesn't submit the form as plain Enter does.
  function handleKey(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return; // both keys belong to the input method then
    if (event.key === 'Escape') void finish();
    if (event.key === 'Enter' && event.shiftKey) event.preventDefault();
  }

  // Props shared by the two fields, bound to one key of names. Typing also clears the last save
  // error.
  const field = (name: keyof Names) => ({
    value: names[name],
    maxLength: DISPLAY_NAME_MAX_LENGTH,
    disabled: isSaving,
    onKeyDown: handleKey,
    onText(text: string) {
      setNames((typed) => ({ ...typed, [name]: text }));
      setError('');
    },
  });

  return (
    <div
      ref={dialog}
      className="modal d-flex p-3 bg-black bg-opacity-50"
      style={{ backdropFilter: 'blur(4px)' }}
      role="dialog"
      aria-modal
      aria-label={HEADING}
    >
      <FirstRunCard
        heading={HEADING}
        lead="Let's personalize your experience. You can change these anytime in Settings."
        error={error}
        colorMode={colorMode}
      >
        <BusyForm isBusy={isSaving} onSubmit={() => void save()}>
          <TextField
            {...field('displayName')}
            label="Display Name"
            placeholder="How should others see you?"
            note="This name will be visible to others when you connect"
            autoFocus
          />
          <TextField
            {...field('deviceName')}
            label="Device Name"
            placeholder="e.g., My Laptop, Work Computer"
            note="Helps you identify this device when syncing across multiple devices"
          />
          <div className="d-flex justify-content-end gap-2 mt-4">
            <ActionButton
              label="Skip for now"
              isLarge
              disabled={isSaving}
              onClick={() => void finish()}
            />
            <SubmitButton label="Get Started" busyLabel="Saving..." isBusy={isSaving} />
          </div>
        </BusyForm>
        <p className="orvel-keyboard-hint small text-body-secondary text-end mt-3 mb-0">
          <KeyCap name="↵" /> to save • <KeyCap name="esc" /> to skip
        </p>
      </FirstRunCard>
    </div>
  );
}
