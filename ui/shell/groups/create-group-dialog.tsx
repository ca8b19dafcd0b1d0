/*
 * Shows the dialog that creates a group and then switches the window to it. An observable outside
 * the component tells whether it is open, and the inner dialog is mounted just for that time, so
 * each opening starts with fresh fields. Submitting checks the name, creates the group, switches
 * to it and closes. An error in any of these steps is shown in the dialog, which then accepts
 * input again.
 */
import { type KeyboardEvent, useId, useState } from 'react';
import { getUserContext } from '../../../sdk/context/current';
import { DEFAULT_GROUP_ICON } from '../../../sdk/data/groups/found-group';
import { checkedGroupName, GROUP_NAME_MAX_LENGTH } from '../../../sdk/data/groups/lifecycle';
import { observable } from '../../../sdk/events/observable';
import { useObservable } from '../../base/hooks/use-observable';
import { createGroupWithPackages } from '../../clients/create-group';
import { ActionButton } from '../../components/action-button';
import { BusyForm } from '../../components/busy-form';
import { ErrorAlert } from '../../components/error-alert';
import { GroupIcon } from '../../components/group-icon';
import { Icon } from '../../components/icon';
import { KeyCap } from '../../components/key-cap';
import { ModalLayer } from '../../components/modal-layer';
import { switchGroup } from '../../navigation/switch-group';

/** Whether the dialog is open. The switcher cannot hold this: another width of the window builds it anew. */
export const isCreateGroupDialogOpen = observable(false);

const TITLE = 'Create New Group';
/**
 * Enforced by the text area's `maxLength`. Browsers count it in UTF-16 units as
 * `description.length` does, so the counter below and the limit agree; a character outside the
 * basic plane counts as two in both.
 */
const DESCRIPTION_MAX_LENGTH = 500;
const LABEL_CLASS = 'form-label small fw-semibold mb-1';

export function CreateGroupDialog() {
  return useObservable(isCreateGroupDialogOpen)[0] ? <Dialog /> : null;
}

/**
 * Only flips the observable. It doesn't stop a creation that is already under way.
 */
function close(): void {
  isCreateGroupDialogOpen(false);
}

function Dialog() {
  const [details, setDetails] = useState({
    name: '',
    iconClassName: DEFAULT_GROUP_ICON,
    description: '',
  });
  const [isCreating, setIsCreating] = useState(false);
  const [error, setError] = useState('');
  const id = useId();
  const { name, iconClassName, description } = details;

  // Reached through the form's submit event, so the button and the Enter key take the same path.
  async function create(): Promise<void> {
    // Both are set before the first await: the fields and buttons are disabled while the request
    // runs, and the message of an earlier attempt is gone.
    setIsCreating(true);
    setError('');
    try {
      // The name is checked inside the `try`, so an error thrown by the check is shown like one
      // from the request. It stands after the spread because the checked name has to replace the
      // typed one.
      const { groupId } = await createGroupWithPackages({
        ...details,
        name: checkedGroupName(name),
      });
      // Done also if the dialog was closed meanwhile.
      switchGroup(await getUserContext(), groupId);
      // `isCreating` stays true on success: closing removes the dialog with its state, and until
      // then the form can't be sent a second time.
      close();
    } catch (failure) {
      // If the dialog has been closed meanwhile, the state changes below have no visible effect,
      // and this entry is what remains of the failure.
      console.error('Failed to create group:', failure);
      setError(
        failure instanceof Error ? failure.message : 'Failed to create group. Please try again.',
      );
      // The typed details are kept, so the user can correct them and submit again.
      setIsCreating(false);
    }
  }

  // Browsers submit a form on Enter in a single-line input, also with Shift held. Cancelling the
  // key event prevents that for Shift+Enter and lets plain Enter through. The text area has no
  // need of this, as Enter starts a new line there.
  function submitByPlainEnter(event: KeyboardEvent): void {
    if (event.key === 'Enter' && event.shiftKey) event.preventDefault();
  }

  // Builds the props that the three fields share. The key is both the property in `details` and
  // the end of the element's id, so the `htmlFor` of each label has to use the same key. Props
  // written after the spread add to these or override them.
  const field = (key: keyof typeof details) => ({
    id: `${id}-${key}`,
    className: 'form-control',
    value: details[key],
    disabled: isCreating,
    autoComplete: 'off',
    // Typing in another field leaves an error on show; a change of the name removes it, as does
    // the next attempt.
    onChange({ target }: { target: { value: string } }) {
      setDetails({ ...details, [key]: target.value });
      if (key === 'name') setError('');
    },
  });

  // A name of nothing but spaces disables the submit button, and with it the browser's submit on
  // Enter. The layer's `onClose` doesn't depend on `isCreating` as the Cancel and close buttons
  // do, so `create` has to cope with a dialog that goes away before it has finished.
  return (
    <ModalLayer aria-label={TITLE} style={{ maxWidth: 500 }} onClose={close}>
      <div className="d-flex align-items-center gap-2 px-4 py-3 border-bottom">
        <Icon name={DEFAULT_GROUP_ICON} className="text-body-secondary" />
        <h2 className="h6 fw-semibold m-0">{TITLE}</h2>
        <button
          type="button"
          className="btn-close ms-auto"
          aria-label="Close"
          disabled={isCreating}
          onClick={close}
        />
      </div>
      <div className="px-4 py-3 overflow-y-auto">
        <ErrorAlert text={error} />
        <BusyForm isBusy={isCreating} onSubmit={() => void create()}>
          <label className={LABEL_CLASS} htmlFor={`${id}-name`}>
            Group Name <span className="text-danger-emphasis">*</span>
          </label>
          <input
            {...field('name')}
            // biome-ignore lint/a11y/noAutofocus: the dialog is opened in order to type a name
            autoFocus
            placeholder="Enter group name"
            maxLength={GROUP_NAME_MAX_LENGTH}
            onKeyDown={submitByPlainEnter}
          />
          <p className="form-text">
            {name.length}/{GROUP_NAME_MAX_LENGTH} characters
          </p>

          <label className={LABEL_CLASS} htmlFor={`${id}-iconClassName`}>
            Icon
          </label>
          <div className="input-group">
            <span className="input-group-text justify-content-center" style={{ width: 44 }}>
              <GroupIcon name={iconClassName} />
            </span>
            <input
              {...field('iconClassName')}
              placeholder={DEFAULT_GROUP_ICON}
              spellCheck={false}
              onKeyDown={submitByPlainEnter}
            />
          </div>
          <p className="form-text">
            The class name of an icon, such as bi-star-fill or bi-house-fill
          </p>

          <label className={LABEL_CLASS} htmlFor={`${id}-description`}>
            Description (optional)
          </label>
          <textarea
            {...field('description')}
            rows={3}
            style={{ resize: 'none' }}
            placeholder="Enter group description"
            maxLength={DESCRIPTION_MAX_LENGTH}
          />
          <p className="form-text">
            {description.length}/{DESCRIPTION_MAX_LENGTH} characters
          </p>

          <div className="d-flex justify-content-end gap-2">
            <ActionButton label="Cancel" isLarge disabled={isCreating} onClick={close} />
            <button type="submit" className="btn btn-primary" disabled={isCreating || !name.trim()}>
              {isCreating ? (
                <span className="spinner-border spinner-border-sm me-2" aria-hidden />
              ) : (
                <Icon name="bi-plus-lg" className="me-2" />
              )}
              {isCreating ? 'Creating...' : 'Create'}
            </button>
          </div>
        </BusyForm>
      </div>
      <div className="orvel-modal-hints justify-content-end">
        <span className="orvel-keyboard-hint">
          <KeyCap name="↵" /> to create • <KeyCap name="esc" /> to cancel
        </span>
      </div>
    </ModalLayer>
  );
}
