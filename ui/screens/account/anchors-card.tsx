import { useState } from 'react';
import type { AnchorRef } from '../../../sdk/identity/anchors';
import { Muted } from '../../components/muted';
import { AccountCard, CardButton, Code, Outcome } from './card-parts';
import { type CardWork, useCardAction } from './use-card-action';
import { useKeyInfo } from './use-key-info';

export function AnchorsCard() {
  const info = useKeyInfo();
  const [published, setPublished] = useState<AnchorRef[]>();
  const [typedUrl, setTypedUrl] = useState('');
  const action = useCardAction();
  const shown = published ?? info?.anchors?.onRecord ?? [];
  const url = typedUrl.trim();

  const publish =
    (change: (onRecord: AnchorRef[]) => AnchorRef[]): CardWork =>
    async (tools) => {
      // The list is read anew: binding an email may have added an anchor since, which would be dropped.
      const current = await tools.getKeyInfo().catch(() => undefined);
      const onRecord = current?.anchors?.onRecord ?? shown;
      setPublished((await tools.setAnchors({ anchors: change(onRecord) })).anchors);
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
