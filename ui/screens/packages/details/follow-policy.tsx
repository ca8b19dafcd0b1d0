/*
 * Draws a package's automatic update settings, once for the group and, when this device has an
 * override, once more for the device. Group choices go through changePackage onto the shared
 * package row, device choices through updatePackagePrefs into this device's preferences. There is
 * no draft or save button in between: a choice is written at once, and the menus show what the row
 * and the preferences hold.
 */
import type { Package } from '../../../../sdk/data/packages/packages';
import {
  getEffectivePackagePrefs,
  hasDeviceFollowOverride,
  type PackagePrefs,
  packagePrefsVar,
  updatePackagePrefs,
} from '../../../../sdk/data/packages/preferences';
import type { VersionFollowRange } from '../../../../sdk/data/packages/version-rules';
import { alertingFailure } from '../../../base/alerting-failure';
import { useObservable } from '../../../base/hooks/use-observable';
import { usePackageRuntimeStates } from '../../../clients/package-states';
import { ChoiceMenu } from '../../../components/choice-menu';
import { Tooltip } from '../../../mentions/tooltip';
import { changePackage } from './change-package';
import { InfoField } from './info-field';

interface ChoiceProps<Value extends string> {
  label: string;
  help: string;
  textsByValue: Record<Value, string>;
  value: Value;
  disabled?: boolean;
  onChoose(value: Value): void;
}

/**
 * The Record type makes the compiler ask for a text when VersionFollowRange gains a value. Choice
 * lists the entries in the order written here.
 */
const RANGES: Record<VersionFollowRange, string> = {
  latest: 'Latest (auto-update to newest)',
  minor: 'Minor (same major version)',
  patch: 'Patch (same major.minor version)',
  pinned: 'Pinned (no auto-updates)',
};
/**
 * The keys are the very strings that are saved as tags, so they must stay as tagsToChannel
 * compares them: 'stable,beta', with no space.
 */
const CHANNELS = { stable: 'Stable', 'stable,beta': 'Stable + Beta' };
/**
 * The keys are written out with undefined so that the spread in saveForDevice carries them into
 * the update. An empty object would name no setting to clear.
 */
const NO_OVERRIDE = { followRange: undefined, followTags: undefined, pinned: undefined };

const HELP = {
  range:
    "Controls which new versions are auto-activated for the group. When an admin device auto-upgrades, the group's active version advances for everyone. **Pinned** = never auto-update. **Patch** = same major.minor (e.g. 1.2.x). **Minor** = same major (e.g. 1.x.x). **Latest** = always auto-update to newest.",
  channel:
    'Which release channel the group follows. Devices using group settings will auto-upgrade within this channel. **Stable** = only fully promoted releases. **Stable + Beta** = also includes beta pre-releases for early testing.',
  override:
    "**Off:** This device follows the group's auto-update and channel settings. When an admin device upgrades, the group's active version advances for all devices.\n\n**On:** This device uses its own settings below. Upgrades only affect this device — the group's active version is not changed.",
  deviceRange:
    "Controls which new versions are auto-activated on **this device only**. Upgrades here do not change the group's active version.",
  deviceChannel:
    'Which release channel to follow on **this device only**, overriding the group setting.',
};

/** Which new versions the group takes by itself, and which this device takes instead. */
export function FollowPolicy({ pkg }: { pkg: Package }) {
  // A row without a range counts as 'latest', so the menu has a text to show and a new override
  // starts from the same value.
  const { packageId, versionFollowRange: groupRange = 'latest', followVersionTags } = pkg;
  const [prefs] = useObservable(packagePrefsVar(packageId));
  const hasOverride = hasDeviceFollowOverride(prefs);
  const device = getEffectivePackagePrefs(pkg, prefs);
  const runningId = usePackageRuntimeStates()?.[packageId]?.running?.packageVersionId;

  function saveForGroup(changes: Partial<Package>): void {
    void alertingFailure('Failed to save follow policy', () => changePackage(packageId, changes));
  }

  /** With it, this device keeps the version that runs, in place of whatever its group selects. */
  function saveForDevice(changes: PackagePrefs): void {
    // A version chosen earlier on this device wins over the one now running. With neither, kept is
    // falsy, and spreading it below adds no fields.
    const activePackageVersionId = prefs.activePackageVersionId ?? runningId;
    const kept = activePackageVersionId && { activePackageVersionId, isAheadOfGroup: true };
    void alertingFailure('Failed to save follow policy', () =>
      updatePackagePrefs(packageId, { ...kept, ...changes }),
    );
  }

  // Ticking the override copies the group's settings, so the device's menus start from the same
  // choices: a group on 'minor' with 'stable,beta' gives followRange 'minor', pinned undefined and
  // followTags 'stable,beta'. A channel menu is disabled while its range is pinned, since no new
  // version is then taken from any channel.
  return (
    <>
      <div className="row gx-3">
        <Choice
          label="Auto-Update Range:"
          help={HELP.range}
          textsByValue={RANGES}
          value={groupRange}
          onChoose={(versionFollowRange) => saveForGroup({ versionFollowRange })}
        />
        <Choice
          label="Following:"
          help={HELP.channel}
          textsByValue={CHANNELS}
          value={tagsToChannel(followVersionTags)}
          disabled={groupRange === 'pinned'}
          onChoose={(tags) => saveForGroup({ followVersionTags: tags })}
        />
      </div>
      <div className="d-flex align-items-center mb-3">
        <label className="d-flex gap-2">
          <input
            type="checkbox"
            className="form-check-input"
            checked={hasOverride}
            onChange={() =>
              saveForDevice(
                hasOverride
                  ? NO_OVERRIDE
                  : { ...rangeToPrefs(groupRange), followTags: followVersionTags },
              )
            }
          />
          Override on this device
        </label>
        <Tooltip markdownContent={HELP.override} />
      </div>
      {hasOverride && (
        <div className="ms-2 ps-3 border-start">
          <div className="row gx-3">
            <Choice
              label="Auto-Update Range (this device):"
              help={HELP.deviceRange}
              textsByValue={RANGES}
              value={device.isPinned ? 'pinned' : device.followRange}
              onChoose={(range) => saveForDevice(rangeToPrefs(range))}
            />
            <Choice
              label="Following (this device):"
              help={HELP.deviceChannel}
              textsByValue={CHANNELS}
              value={tagsToChannel(device.followTags)}
              disabled={device.isPinned}
              onChoose={(followTags) => saveForDevice({ followTags })}
            />
          </div>
        </div>
      )}
    </>
  );
}

function Choice<Value extends string>(props: ChoiceProps<Value>) {
  const { label, help, textsByValue, value, disabled, onChoose } = props;
  return (
    <div className="col-md-6">
      <InfoField label={label} help={help}>
        <ChoiceMenu
          label={label}
          text={textsByValue[value]}
          choices={Object.entries<string>(textsByValue).map(([id, name]) => ({
            id: id as Value,
            name,
          }))}
          chosenId={value}
          disabled={disabled}
          onChoose={onChoose}
        />
      </InfoField>
    </div>
  );
}

/**
 * Only the exact text 'stable,beta' selects the second channel. Undefined, or another list such as
 * 'beta', is shown as 'stable', so that the menu has a valid id.
 */
function tagsToChannel(tags?: string): keyof typeof CHANNELS {
  return tags === 'stable,beta' ? tags : 'stable';
}

/**
 * Each result sets one of the two fields and clears the other by an explicit undefined, so an
 * earlier pin does not outlive a new range: 'patch' gives pinned undefined and followRange
 * 'patch', while 'pinned' gives pinned true and followRange undefined.
 */
function rangeToPrefs(range: VersionFollowRange): PackagePrefs {
  return range === 'pinned'
    ? { pinned: true, followRange: undefined }
    : { pinned: undefined, followRange: range };
}
