/*
 * Asks for confirmation before a package is removed from the group. Remove runs the parent's
 * onConfirm through useTool, whose pending state disables both buttons and whose error is shown
 * above them. The dialog does not close itself after a success, which leaves that to the parent.
 */
import { useId } from 'react';
import { useTool } from '../../base/hooks/use-tool';
import { isRepeatedClick } from '../../base/repeated-click';
import { ErrorAlert } from '../../components/error-alert';
import { cycleButtons, ModalLayer } from '../../components/modal-layer';
import type { AppCatalogEntry } from '../../navigation/apps/app-catalog';
import { AppIcon } from './app-icon';

export interface RemoveAppDialogProps {
  entry: AppCatalogEntry;
  /** The apps of the same package, which go with it. */
  otherApps: readonly AppCatalogEntry[];
  groupName: string;
  onConfirm(): Promise<void>;
  onCancel(): void;
}

export function RemoveAppDialog(props: RemoveAppDialogProps) {
  const { entry, otherApps, groupName, onCancel } = props;
  const id = useId();
  const { pending, error, run } = useTool(props.onConfirm);
  // The whole package goes, so when it holds other apps the dialog names the package and not just
  // the chosen app.
  const name = otherApps.length > 0 ? entry.packageName : entry.displayName;

  // While the removal is pending, onClose does nothing, so the dialog stays to show a failure. A
  // click that isRepeatedClick recognizes is dropped before it reaches run.
  return (
    <ModalLayer
      layerClassName="orvel-apps-dialog-backdrop"
      className="orvel-apps-dialog text-break"
      aria-labelledby={`${id}-title`}
      aria-describedby={`${id}-text`}
      onClose={() => pending || onCancel()}
      onKeyDown={cycleButtons}
    >
      <div className="orvel-apps-dialog-head">
        <AppIcon look={entry} />
        <h2 id={`${id}-title`} className="h5 mb-0">
          Remove {name} from {groupName}?
        </h2>
      </div>
      <p id={`${id}-text`}>
        {name} is removed for every device in {groupName}.{otherAppsSentence(otherApps)} You can
        install it again from Get apps.
      </p>
      <ErrorAlert text={error?.message ?? ''} />
      <div className="orvel-apps-dialog-actions">
        <button
          // biome-ignore lint/a11y/noAutofocus: the menu that had the focus has gone
          autoFocus
          type="button"
          className="btn orvel-apps-ghost"
          disabled={pending}
          onClick={onCancel}
        >
          Cancel
        </button>
        <button
          type="button"
          className="btn btn-danger"
          disabled={pending}
          onClick={(event) => isRepeatedClick(event) || void run()}
        >
          {pending ? 'Removing…' : 'Remove'}
        </button>
      </div>
    </ModalLayer>
  );
}

/**
 * The text begins with a space because it directly follows a full stop. Two apps give " Its other
 * apps, Notes, Tasks, go with it." and one gives " Its other app, Notes, goes with it."
 */
function otherAppsSentence(apps: readonly AppCatalogEntry[]): string {
  if (apps.length === 0) return '';
  const [noun, verb] = apps.length === 1 ? ['app', 'goes'] : ['apps', 'go'];
  const names = apps.map(({ displayName }) => displayName).join(', ');
  return ` Its other ${noun}, ${names}, ${verb} with it.`;
}
