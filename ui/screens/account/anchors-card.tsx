/*
 * Lists the anchors of the account and publishes a changed list when one is added or removed. Both
 * ways go through `publish`, which reads the list again, applies the change and stores the result
 * as a whole. The list on show is never altered by hand: it follows the watched profile.
 */
import { useState } from 'react';
import { getMe } from '../../../sdk/data/users/users';
import type { AnchorRef } from '../../../sdk/identity/anchors';
import { useLiveQuery } from '../../base/hooks/use-live-query';
import { Muted } from '../../components/muted';
import { AccountCard, CardButton, Code, Outcome } from './card-parts';
import { type CardWork, useCardAction } from './use-card-action';
import { watchOwnProfile } from './use-key-info';

export function AnchorsCard() {
  const { value: me } = useLiveQuery({ read: getMe, watch: watchOwnProfile });
  const [typedUrl, setTypedUrl] = useState('');
  // Shared by all the buttons of the card, so they are disabled together while one publishes. Two
  // changes started here cannot overlap and overwrite each other's list.
  const action = useCardAction();
  const shown = me?.anchors ?? [];
  const url = typedUrl.trim();

  // Takes a function and not a finished list, because the list on show may be old. If it shows A
  // and another device has since added B, removing A publishes B alone instead of an empty list.
  const publish =
    (change: (onRecord: AnchorRef[]) => AnchorRef[]): CardWork =>
    async (tools) => {
      const { anchors: onRecord = [] } = await getMe(); // whatever is not in the new list is dropped
      await tools.setAnchors({ anchors: change(onRecord) });
      // Not reached when publishing throws, so the typed address is still there for another try.
      setTypedUrl('');
    };

  return (
    <AccountCard title="Anchors">
      <Muted>
        Other devices ask these places before they believe a different key. Adding one publishes the
        new list at an anchor already here. An https anchor has to be updated first. Removing the
        last one means a lost key cannot be recovered.
      </Muted>
      {shown.length === 0 && <p className="small mb-0">None yet.</p>}
      {shown.map((anchor) => (
        <div
          key={`${anchor.type} ${anchor.url}`}
          className="d-flex align-items-center justify-content-between gap-2 small"
        >
          <Code>{anchor.url}</Code>
          <CardButton
            action={action}
            step="publish"
            work={publish((anchors) => anchors.filter((each) => each.url !== anchor.url))}
            label="Remove"
            look="btn-outline-danger"
          />
        </div>
      ))}
      <div className="d-flex gap-2">
        <input
          type="url"
          className="form-control form-control-sm"
          aria-label="Anchor URL"
          placeholder="https://example.com/.well-known/orvel-identity.json"
          value={typedUrl}
          onChange={(event) => setTypedUrl(event.target.value)}
        />
        <CardButton
          action={action}
          step="publish"
          work={publish((anchors) => [...anchors, { type: 'https', url }])}
          label="Add"
          busyLabel="Publishing..."
          isDisabled={!url}
        />
      </div>
      <Outcome action={action} />
    </AccountCard>
  );
}
