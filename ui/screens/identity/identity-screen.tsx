/*
 * Lays out the identity area: section tabs with badges, the toolbar, and the body that the current
 * path asks for. The path is parsed into a location, and that location decides both the active tab
 * and what `SectionBody` renders. Choosing a tab only navigates, so the choice comes back through
 * the path and is not kept in state. The state held here is a counter which toolbar clicks raise;
 * it reaches the accept page as its key and the contact list as a prop.
 */
import { useState } from 'react';
import { classifyInvite } from '../../../sdk/data/invite-standing';
import { BackLink } from '../../components/back-link';
import { ResponsiveSectionNav } from '../../components/responsive-section-nav';
import { SectionHeading } from '../../components/section-heading';
import { mainContentPath } from '../../navigation/main-content-path';
import { navigateTo } from '../../navigation/navigate';
import {
  type ActivityFilterType,
  IDENTITY_ACTIVITY_PATH,
  IDENTITY_APP_PATH,
  IDENTITY_GROUPS_PATH,
  IDENTITY_PEOPLE_PATH,
  type IdentityLocation,
  parseIdentityLocation,
} from '../../navigation/routes/identity-routes';
import { useTabPath } from '../../navigation/tabs/tab-context';
import { AccountScreen } from '../account/account-screen';
import { DevicesSection } from '../devices/devices-section';
import { GroupDetails } from '../groups/group-details';
import { GroupList } from '../groups/group-list';
import { AcceptInvite } from '../invites/accept-invite';
import { ActivityView } from '../invites/activity-view';
import { useInviteRows } from '../invites/invite-rows';
import { ContactDetails } from '../people/contact-details';
import { ContactList } from '../people/contact-list';
import { IdentityToolbar } from './identity-toolbar';

/** The frame of every `identity` route. It follows its own tab, which stays mounted while hidden. */
export function IdentityScreen({ path }: { path?: string }) {
  const tabPath = useTabPath();
  // An explicit `path` wins over the tab's own. A path that does not parse falls back to Activity,
  // so `location` is always set; the `!` relies on that constant being parseable.
  const location =
    parseIdentityLocation(path ?? tabPath) ?? parseIdentityLocation(IDENTITY_ACTIVITY_PATH)!;
  // "Use invite" and "Add person" begin anew, also while the result of an earlier one is on show.
  const [startCount, setStartCount] = useState(0);
  // Called without arguments, the query reads pending invites of every type. The result is
  // undefined until they have been read, and then no badge shows.
  const toDecide = useInviteRows()?.rows.filter((row) => classifyInvite(row) === 'attention');
  // The `||` turns a count of 0 into undefined, so an empty section passes no badge. With two
  // contact rows and one group row to decide, Activity gets 3, People 2, Groups 1 and Devices
  // undefined.
  const count = (type?: ActivityFilterType) =>
    toDecide?.filter((row) => !type || row.type === type).length || undefined;
  return (
    <ResponsiveSectionNav
      label="Identity"
      sections={[
        { id: 'activity', label: 'Activity', iconClassName: 'bi bi-inbox', badge: count() },
        { id: 'people', label: 'People', iconClassName: 'bi bi-person', badge: count('contact') },
        { id: 'groups', label: 'Groups', iconClassName: 'bi bi-people', badge: count('group') },
        { id: 'devices', label: 'Devices', iconClassName: 'bi bi-laptop', badge: count('device') },
        { id: 'account', label: 'Account', iconClassName: 'bi bi-person-gear' },
      ]}
      activeSectionId={location.section}
      onSelect={(section) => navigateTo(`${IDENTITY_APP_PATH}/${section}`)}
      toolbar={<IdentityToolbar onStart={() => setStartCount(startCount + 1)} />}
    >
      <div className="mx-auto p-3" style={{ maxWidth: '56rem' }}>
        <SectionBody location={location} startCount={startCount} />
      </div>
    </ResponsiveSectionNav>
  );
}

function SectionBody({ location, startCount }: { location: IdentityLocation; startCount: number }) {
  switch (location.section) {
    case 'account':
      return <AccountScreen />;
    case 'activity':
      // The count serves as key: when a click raises it from 0 to 1, React mounts a new
      // `AcceptPage`, and the old text, preview and result are gone. Without the key, a click
      // while this page is on show would keep them.
      return location.accepting ? (
        <AcceptPage key={startCount} />
      ) : (
        <ActivityView filter={location.activityFilter} />
      );
    case 'groups':
      // A group id wins over `creatingGroup`, which matters only for the list.
      if (!location.groupId) return <GroupList creating={location.creatingGroup} />;
      return (
        <>
          <BackLink route={IDENTITY_GROUPS_PATH} label="Back to groups" />
          <GroupDetails groupId={location.groupId} />
        </>
      );
    case 'people':
      if (!location.personId) {
        return <ContactList action={location.peopleAction} startCount={startCount} />;
      }
      return (
        <>
          <BackLink route={IDENTITY_PEOPLE_PATH} label="Back to people" />
          <ContactDetails userId={location.personId} />
        </>
      );
    case 'devices': {
      // Pairing wins over both modes, even when a device id is present.
      const mode = location.deviceId ? 'detail' : 'list';
      return (
        <DevicesSection mode={location.pairing ? 'pair' : mode} deviceId={location.deviceId} />
      );
    }
  }
}

/**
 * Passes its own `onDone`, so that "Done" leads to Activity and not back to an empty form.
 */
function AcceptPage() {
  return (
    <>
      <BackLink route={IDENTITY_ACTIVITY_PATH} label="Back to Activity" />
      <SectionHeading title="Accept an invite" />
      <div className="card card-body">
        <AcceptInvite onDone={() => mainContentPath(IDENTITY_ACTIVITY_PATH)} />
      </div>
    </>
  );
}
