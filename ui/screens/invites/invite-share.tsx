/*
 * Shows an issued invite as a QR code, as a copyable link and, folded away under a summary, as
 * copyable code text. The QR code, the link field and the system's share sheet carry the same
 * `url`, while the folded field carries `encoded`. The expiry and the number of uses are read from
 * `token` and stand under the QR code.
 */
import type { IssuedInvite } from '../../../sdk/contracts/system/invites-shape';
import { ActionButton } from '../../components/action-button';
import { CopyButton } from '../../components/copy-button';
import { QrCode } from '../../components/qr/qr-code';
import { expiryToText } from './expiry';

export interface InviteShareProps {
  invite: IssuedInvite;
  description?: string;
  /** The text that goes with the link through the system's share sheet. */
  shareText?: string;
  /**
   * Without it there is no Done button, and where the browser cannot share either, the whole
   * button row is left out.
   */
  onDone?(): void;
}

/** An issued invite in every form that it can be handed over in. */
export function InviteShare({
  invite: { url, encoded, token },
  description,
  shareText = 'Join me on Orvel:',
  onDone,
}: InviteShareProps) {
  // Not every browser has `navigator.share`, so the Share button is rendered only where calling it
  // is possible.
  const canShare = typeof navigator.share === 'function';
  // Closing the sheet counts as a failure too.
  const share = () =>
    navigator.share({ title: 'Orvel invite', text: shareText, url }).catch(() => {});
  return (
    <div className="d-flex flex-column gap-3">
      {description && <div className="text-body-secondary">{description}</div>}
      <div className="d-flex flex-column align-items-center gap-2">
        <QrCode text={url} label="Invite QR code" />
        <div className="small text-body-secondary">
          Expires {expiryToText(token.expiresAt)} ·{' '}
          {token.uses === 'unlimited' ? 'reusable' : 'single use'}
        </div>
      </div>
      <CopyField label="Invite link" text={url} buttonLabel="Copy link" />
      <details>
        <summary className="small text-body-secondary">
          No camera or link? Share the code text instead
        </summary>
        <div className="mt-2">
          <CopyField label="Invite code" text={encoded} buttonLabel="Copy" />
        </div>
      </details>
      {(canShare || onDone) && (
        <div className="d-flex justify-content-end gap-2">
          {canShare && (
            <ActionButton label="Share…" look="btn-primary" isLarge onClick={() => void share()} />
          )}
          {onDone && <ActionButton label="Done" isLarge onClick={() => onDone()} />}
        </div>
      )}
    </div>
  );
}

/**
 * The input may cut a long text off on screen, but its value is whole. Focusing it selects
 * everything, so the text can also be copied by keyboard without the button.
 */
function CopyField({ label, text, buttonLabel }: Record<'label' | 'text' | 'buttonLabel', string>) {
  return (
    <div className="input-group">
      <input
        readOnly
        className="form-control font-monospace text-truncate"
        aria-label={label}
        value={text}
        onFocus={({ target }) => target.select()}
      />
      <CopyButton text={text} label={buttonLabel} />
    </div>
  );
}
