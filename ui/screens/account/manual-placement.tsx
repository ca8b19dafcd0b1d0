import type { AnchorDocument } from '../../../sdk/identity/anchor-document';
import { Muted } from '../../components/muted';
import { Buttons, CardButton } from './card-parts';
import type { CardAction } from './use-card-action';

export interface ManualPlacementProps {
  document: AnchorDocument;
  action: CardAction;
}

/** The second half of a rotation, for anchors that only the user can write to. */
export function ManualPlacement({ document, action }: ManualPlacementProps) {
  return (
    <>
      <pre
        className="small text-break user-select-all bg-body-tertiary border rounded p-2 mb-0"
        style={{ whiteSpace: 'pre-wrap', maxHeight: 'none' }}
      >
        {JSON.stringify(document, null, 2)}
      </pre>
      <Muted>
        Place this document at every https anchor listed above, then confirm. This device waits
        until every anchor lists the new key before it changes anything.
      </Muted>
      <Buttons>
        <CardButton
          action={action}
          step="publish"
          work={(tools) => tools.rotateKey({ publish: 'anchors', confirm: true })}
          label="I've published this"
          busyLabel="Waiting for the anchors..."
          look="btn-primary"
          isLast
        />
      </Buttons>
    </>
  );
}
