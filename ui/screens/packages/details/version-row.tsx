/*
 * Draws one version with its actions: promotion where a target exists, pinning on the active row,
 * activation and deletion on the others. Each action goes through useVersionAction, which clears
 * the list's note, runs the work and has a failure alerted, so the work functions simply throw
 * when they refuse. Activating and promoting then put the host's warnings into that note. Pinning
 * and deleting read the current state at the click, as the drawn row can be out of date.
 */
import { packageVersionPromotionTargets } from '../../../../sdk/contracts/system/package-rules';
import { Packages } from '../../../../sdk/data/packages/packages';
import {
  hasDeviceFollowOverride,
  readPackagePrefs,
  updatePackagePrefs,
} from '../../../../sdk/data/packages/preferences';
import { type PackageVersion, PackageVersions } from '../../../../sdk/data/packages/versions';
import { GroupMemberRole } from '../../../../sdk/system/levels';
import { ageText } from '../../../base/age-text';
import { alertingFailure } from '../../../base/alerting-failure';
import { classNames } from '../../../base/class-names';
import { useTool } from '../../../base/hooks/use-tool';
import { ask } from '../../../base/message-boxes';
import { activatePackageVersion, hasRole, isGroupAdmin } from '../../../clients/package-versions';
import { packagesContract } from '../../../clients/packages';
import { ActionButton } from '../../../components/action-button';
import { Badge } from '../../../components/badge';
import { shortHash, VersionLabel } from '../version-badges';
import { changePackage } from './change-package';

export interface VersionRowProps {
  pv: PackageVersion;
  creatorName?: string;
  /**
   * Tells what this device runs, which need not be the group's choice.
   */
  isActive: boolean;
  /**
   * The device's effective pin setting, the same for each row; only the active row shows it.
   */
  isPinned: boolean;
  isAdmin: boolean;
  /** What the list shows above its rows. Every action begins by clearing it. */
  onNote(note: string): void;
}

interface PromoteMenuProps extends Pick<VersionRowProps, 'pv' | 'isAdmin'> {
  onPromote(versionTag: string, activateForGroup?: boolean): void;
}

export function VersionRow({
  pv,
  creatorName,
  isActive,
  isPinned,
  isAdmin,
  onNote,
}: VersionRowProps) {
  const { packageId, packageVersionId } = pv;
  const pinning = useVersionAction('pin', onNote, () => pin(pv));
  const activation = useVersionAction('activate', onNote, activate);
  const deletion = useVersionAction('delete', onNote, () => deleteVersion(pv));
  const promotion = useVersionAction('promote', onNote, promote);
  const deleteQuestion = `Delete version v${pv.version} (${shortHash(pv)})?`;

  async function activate(): Promise<void> {
    const result = await activatePackageVersion(packageId, pv);
    onNote(result?.warning ?? ''); // for example that going back has ended the updates
  }

  async function promote(versionTag: string, activateForGroup?: boolean): Promise<void> {
    const result = await packagesContract.tools.promotePackageVersion({
      packageVersionId,
      versionTag,
      activateForGroup,
    });
    // Either text may be missing. Filtering first avoids a stray space, and with neither the note
    // becomes ''.
    onNote([result.activationNote, result.warning].filter(Boolean).join(' '));
  }

  // Deletion is offered on a row that is not active here, which can be the version that the group
  // runs when this device has chosen another. That is why deleteVersion checks the group's choice
  // itself.
  return (
    <li
      className={classNames(
        'list-group-item d-flex flex-wrap align-items-center gap-2',
        isActive && 'orvel-active-version',
      )}
    >
      <VersionLabel pv={pv} otherTone="secondary" />
      <span className="small text-body-secondary">
        {ageText(new Date(pv.createdAt))}
        {creatorName && ` by ${creatorName}`}
      </span>
      <div className="d-flex align-items-center gap-2 ms-auto">
        <PromoteMenu pv={pv} isAdmin={isAdmin} onPromote={promotion.run} />
        {isActive ? (
          <>
            <ActionButton
              key="pin"
              label={isPinned ? 'Pinned' : 'Pin'}
              icon={isPinned ? 'bi-pin-fill' : 'bi-pin-angle'}
              title={isPinned ? 'Already pinned' : 'Pin to this version (disable auto-updates)'}
              disabled={isPinned}
              isBusy={pinning.pending}
              onClick={() => void pinning.run()}
            />
            <Badge tone="primary">active</Badge>
          </>
        ) : (
          <>
            <ActionButton
              label="Activate"
              icon="bi-play"
              isBusy={activation.pending}
              onClick={() => void activation.run()}
            />
            <ActionButton
              label={`Delete v${pv.version}`}
              icon="bi-trash3"
              isIconOnly
              isBusy={deletion.pending}
              onClick={async () => (await ask(deleteQuestion)) && deletion.run()}
            />
          </>
        )}
      </div>
    </li>
  );
}

function PromoteMenu({ pv, isAdmin, onPromote }: PromoteMenuProps) {
  const targets = packageVersionPromotionTargets(pv.versionTag);
  if (targets.length === 0) return null;
  // A target can appear twice, so the key holds the flag as well: 'beta undefined' and 'beta true'
  // stay distinct.
  const item = (target: string, isForGroup?: true) => (
    <button
      key={`${target} ${isForGroup}`}
      type="button"
      className="dropdown-item"
      onClick={() => onPromote(target, isForGroup)}
    >
      {pv.versionTag || 'dev'} → {target}
      {isForGroup && ' and use for group'}
    </button>
  );
  // The plain entry and the group entry of a target stand side by side, so two targets give an
  // admin four entries. For others isAdmin leaves false in the list, which React does not draw.
  return (
    <div className="dropdown">
      <ActionButton
        label="Promote"
        icon="bi-arrow-up"
        title="Change version tag"
        data-bs-toggle="dropdown"
        aria-expanded="false"
      />
      <div className="dropdown-menu dropdown-menu-end shadow">
        {targets.flatMap((target) => [item(target), isAdmin && item(target, true)])}
      </div>
    </div>
  );
}

/**
 * Args passes the work's own parameters through to run, so promotion.run takes a tag and a flag
 * while pinning.run takes nothing.
 */
function useVersionAction<Args extends unknown[]>(
  verb: string,
  onNote: VersionRowProps['onNote'],
  work: (...args: Args) => Promise<unknown>,
) {
  return useTool((...args: Args) => {
    // Cleared before the work, so a warning from an earlier action does not stand beside the
    // outcome of this one.
    onNote('');
    return alertingFailure(`Failed to ${verb} version`, () => work(...args));
  });
}

/** Deletes a version that the group does not run: others would lose the app to a device that runs another one. */
async function deleteVersion({ packageId, packageVersionId }: PackageVersion): Promise<void> {
  // Read at the time of deletion, as the group may have switched since the list was drawn. A
  // package that is gone gives undefined, which matches no version.
  const groupsChoice = (await Packages().get(packageId))?.activePackageVersionId;
  if (packageVersionId === groupsChoice) {
    throw new Error('The group runs it. Activate another version for the group first');
  }
  if (!(await hasRole(GroupMemberRole.Writer)))
    throw new Error('Only a Writer can delete a version');
  await PackageVersions().delete(packageVersionId);
}

/** Pins the whole group if an Admin asks and this device follows the group, or else this device alone. */
async function pin({ packageId, packageVersionId }: PackageVersion): Promise<void> {
  const prefs = await readPackagePrefs(packageId);
  // A version or follow settings of its own mean that the device no longer follows the group. The
  // pin then concerns this device alone, even for an Admin.
  const followsGroup = !prefs.activePackageVersionId && !hasDeviceFollowOverride(prefs);
  const isForGroup = followsGroup && (await isGroupAdmin());
  // The group's pin changes only the range and leaves its active version as it is. The device's
  // pin stores the version along with it, so that the device holds to this one rather than to the
  // group's choice.
  if (isForGroup) await changePackage(packageId, { versionFollowRange: 'pinned' });
  else
    await updatePackagePrefs(packageId, { pinned: true, activePackageVersionId: packageVersionId });
}
