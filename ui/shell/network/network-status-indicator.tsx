/*
 * Draws the network button at the end of the tab strip and opens the popover from it. The network
 * status passes through `useSyncingLook` and `getNetworkStatusPresentation`, and the app update is
 * laid over the result. The button uses that presentation for its label and its sign, while the
 * popover gets the raw network state and the update.
 */
import { classNames } from '../../base/class-names';
import { useDropdown } from '../../base/hooks/use-dropdown';
import { APP_UPDATE_ICON_CLASS, useAppUpdateStatus } from '../../clients/app-updates';
import { useNetworkStatus } from '../../clients/network-status';
import { Icon } from '../../components/icon';
import { NotificationBell } from '../notification-bell';
import { NetworkPopover } from './network-popover';
import {
  getNetworkStatusPresentation,
  type NetworkStatusPresentation,
  withAppUpdate,
} from './presentation';
import { useSyncingLook } from './use-syncing-look';

/** The end of the tab strip. */
export function TabsStripIndicators({ compact = false, notifications = true }) {
  return (
    <fieldset className="d-flex flex-shrink-0" aria-label="Application status">
      {notifications && <NotificationBell compact={compact} />}
      <NetworkStatusIndicator compact={compact} />
    </fieldset>
  );
}

export function NetworkStatusIndicator({ compact = false }: { compact?: boolean }) {
  const network = useNetworkStatus();
  // Before the first status arrives the state is undefined, and the hook must be called all the
  // same.
  const look = useSyncingLook(network.status?.state);
  const update = useAppUpdateStatus();
  // The update comes last because it extends a finished label and leaves colour and icon as they
  // are.
  const shown = withAppUpdate(getNetworkStatusPresentation(network, look), update);
  const { isOpen, close, rootProps, toggleProps } = useDropdown();

  // The popover lies inside the element that carries `rootProps`, next to its button, so both
  // belong to the same dropdown.
  return (
    <div className="d-flex" {...rootProps}>
      <button
        type="button"
        className="orvel-strip-button orvel-network-button"
        title={shown.label}
        aria-label={shown.label}
        aria-haspopup="dialog"
        {...toggleProps}
      >
        <StatusSign {...shown} />
        {!compact && (
          <span>
            {network.status?.connectionCount ?? 0}
            <span className="visually-hidden"> connections</span>
          </span>
        )}
      </button>
      {isOpen && <NetworkPopover network={network} update={update} onClose={close} />}
    </div>
  );
}

function StatusSign(shown: NetworkStatusPresentation) {
  const {
    mark,
    connectedGroupsOverlay: connected,
    disconnectedGroupsOverlay: disconnected,
  } = shown;
  // Hidden from screen readers, since the button's label says the same in words. The overlays are
  // compared with `undefined` because 0 is drawn too: no connected groups despite a connection
  // shows a 0 in the danger colour.
  return (
    <span className={`orvel-network-sign is-${shown.colorClass}`} aria-hidden>
      {mark && <span className={`orvel-network-mark is-${mark}`} />}
      <Icon
        name={shown.iconClass}
        className={classNames(shown.spinning && 'spin', shown.compactIcon && 'is-compact')}
      />
      {connected !== undefined && (
        <sup className={connected > 0 ? 'text-success-emphasis' : 'text-danger-emphasis'}>
          {connected}
        </sup>
      )}
      {disconnected !== undefined && <sub className="text-warning-emphasis">{disconnected}</sub>}
      {shown.updateAvailableOverlay && (
        <Icon name={APP_UPDATE_ICON_CLASS} className="orvel-network-update text-warning-emphasis" />
      )}
    </span>
  );
}
