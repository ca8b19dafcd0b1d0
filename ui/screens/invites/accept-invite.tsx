/*
 * Leads an invite token through three stages: the form, the offer, and the result. Tokens from a
 * paste, a scan, the `initialToken` prop or a captured link all go through `showPreview`, whose
 * outcome an effect copies into `previewed`. That state picks between `TokenForm` and `Decision`.
 * `Decision` makes the accepting call itself and swaps its buttons for the result panel once there
 * is a result. A token captured while an offer or a result is on show is checked as well and can
 * replace it.
 */
import { useCallback, useEffect, useId, useState } from 'react';
import type { InvitePreview, InviteResult } from '../../../sdk/contracts/system/invites-shape';
import { TrustLevel } from '../../../sdk/system/levels';
import { useTool } from '../../base/hooks/use-tool';
import { invitesContract } from '../../clients/invites';
import { ActionButton } from '../../components/action-button';
import { BusyForm } from '../../components/busy-form';
import { ErrorAlert } from '../../components/error-alert';
import { canScanQr, QrScanner } from '../../components/qr/qr-scanner';
import { type Choice, SelectField } from '../../components/select-field';
import { consumePendingInvite, inviteCaptured } from '../../navigation/invite-capture';
import { InvitePreviewCard } from './invite-preview-card';
import { InviteResultPanel } from './invite-result-panel';

export interface AcceptInviteProps {
  /**
   * Fills the field and is checked at once. While it is set, it goes before a captured invite.
   */
  initialToken?: string;
  /** What "Done" does. If absent, it leads back to the empty form. */
  onDone?(): void;
}

/** A preview with the token that it was asked for, since another may have been opened meanwhile. */
type Previewed = { token: string; preview: InvitePreview };

const TRUST_CHOICES: Choice<TrustLevel>[] = [
  { value: TrustLevel.NewUser, label: 'New user (default)' },
  { value: TrustLevel.Known, label: 'Known' },
  { value: TrustLevel.Trusted, label: 'Trusted' },
];

/** Takes a pasted, scanned or opened invite, shows what it offers, and then what became of accepting it. */
export function AcceptInvite({ initialToken, onDone }: AcceptInviteProps) {
  // Held here and not in the form, because a token that was opened from outside must also end up
  // in the field.
  const [text, setText] = useState(initialToken ?? '');
  const [previewed, setPreviewed] = useState<Previewed>();
  const [trustLevel, setTrustLevel] = useState<TrustLevel>(TrustLevel.NewUser);
  const check = useTool(previewToken);
  const { run: showPreview, result: checked, error: checkError } = check;

  // Copies the outcome of a check into state. With neither a result nor an error nothing changes,
  // so an offer on show can stay there while another token is being checked. The token goes into
  // the field too, so that a scanned or opened one can be seen there if the form returns.
  useEffect(() => {
    if (checked) setText(checked.token);
    if (checked || checkError) setPreviewed(checked);
  }, [checked, checkError]);

  // Takes what is there at mount, then listens for invites captured later. The `||` leaves a
  // pending invite unconsumed when there is an initial token. An empty or absent token is ignored
  // by `take`. React runs the returned function at unmount and before each rerun, so no listener
  // may outlive the component.
  useEffect(() => {
    const take = (token: string | undefined) => token && void showPreview(token);
    take(initialToken || consumePendingInvite());
    return inviteCaptured.add(() => take(consumePendingInvite()));
  }, [initialToken, showPreview]);

  // Clears the check along with the local state, since the form's error is derived from the check
  // and not from a field of its own.
  function reset(): void {
    check.reset();
    setText('');
    setPreviewed(undefined);
  }

  // Covers both the start and a failed check. The error's own message comes first, the general
  // sentence is used if that is empty, and an empty string stands for no error.
  if (!previewed) {
    return (
      <TokenForm
        text={text}
        isBusy={check.pending}
        error={checkError ? checkError.message || 'That is not a valid invite.' : ''}
        onText={setText}
        onToken={showPreview}
      />
    );
  }
  return (
    <Decision
      key={previewed.token}
      {...previewed}
      isChecking={check.pending}
      trustLevel={trustLevel}
      onTrustLevel={setTrustLevel}
      onBack={reset}
      onDone={onDone ?? reset}
    />
  );
}

/**
 * Joins the token to the reply, so the two cannot drift apart when several tokens are checked in a
 * row. Being declared at module level, it is the same function at every render.
 */
async function previewToken(token: string): Promise<Previewed> {
  return { token, ...(await invitesContract.tools.previewInvite({ token })) };
}

interface TokenFormProps {
  text: string;
  isBusy: boolean;
  error: string;
  onText(text: string): void;
  /** Takes the text or the scanned code. Another function at each render would start the camera again. */
  onToken(token: string): unknown;
}

function TokenForm({ text, isBusy, error, onText, onToken }: TokenFormProps) {
  const id = useId();
  const [isScanning, setIsScanning] = useState(false);
  const [scanError, setScanError] = useState('');
  // The common end of pasting and scanning. It leaves the scanner before handing on the token, so
  // that the form is back while the check runs, and it drops the message of an earlier failed
  // scan. The callback stays the same as long as `onToken` does.
  const submit = useCallback(
    (token: string) => {
      setIsScanning(false);
      setScanError('');
      onToken(token);
    },
    [onToken],
  );
  // Used for a failed scan and for "Cancel". The latter passes an empty message, so the form
  // returns without an error.
  const endScan = useCallback((message: string) => {
    setIsScanning(false);
    setScanError(message);
  }, []);

  if (isScanning) {
    return (
      <div className="d-flex flex-column align-items-center gap-3">
        <QrScanner onScan={submit} onError={endScan} />
        <ActionButton label="Cancel" isLarge onClick={() => endScan('')} />
      </div>
    );
  }
  // A scan error is shown in place of a check error, as it is the more recent event: `submit`
  // clears it before any new check.
  return (
    <BusyForm isBusy={isBusy} onSubmit={() => submit(text)}>
      <label className="form-label small fw-semibold mb-1" htmlFor={id}>
        Paste an invite link or code
      </label>
      <textarea
        id={id}
        className="form-control font-monospace mb-3"
        rows={3}
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: the user has come here to paste
        autoFocus
        placeholder="https://orvel.example/i#… or orvel://i#…"
        disabled={isBusy}
        value={text}
        onChange={({ target }) => onText(target.value)}
      />
      <ErrorAlert text={scanError || error} />
      <div className="d-flex gap-2">
        <ActionButton
          label={isBusy ? 'Checking…' : 'Continue'}
          look="btn-primary"
          isLarge
          type="submit"
          disabled={isBusy || !text.trim()}
        />
        {canScanQr() && (
          <ActionButton
            label="Scan QR"
            icon="bi-qr-code-scan"
            isLarge
            disabled={isBusy}
            onClick={() => setIsScanning(true)}
          />
        )}
      </div>
    </BusyForm>
  );
}

interface DecisionProps extends Previewed {
  isChecking: boolean;
  trustLevel: TrustLevel;
  onTrustLevel(level: TrustLevel): void;
  onBack(): void;
  onDone(): void;
}

/** The offer with its buttons, and then the result. Each token has its own, or a result could show under another. */
function Decision(props: DecisionProps) {
  const { token, preview, isChecking, trustLevel, onTrustLevel, onBack, onDone } = props;
  const { run, result, error, pending } = useTool(
    async (): Promise<InviteResult> =>
      (await invitesContract.tools.acceptInvite({ token, trustLevel })).result,
  );
  // The preview is passed on because the result's wording needs the group's name and mode.
  if (result) return <InviteResultPanel preview={preview} result={result} onDone={onDone} />;

  // Checking another token also counts as busy. Otherwise this offer could be accepted just before
  // the next one takes its place.
  const isBusy = pending || isChecking;
  const label = preview.type === 'group' ? 'Join' : 'Accept';
  return (
    <BusyForm isBusy={isBusy} onSubmit={() => void run()}>
      <InvitePreviewCard preview={preview} />
      {!preview.knownContact && (
        <fieldset className="mb-3 text-break" disabled={isBusy}>
          <SelectField
            label={`Trust level for ${preview.inviter.displayName || 'this contact'}`}
            choices={TRUST_CHOICES}
            value={trustLevel}
            onChoose={onTrustLevel}
          />
        </fieldset>
      )}
      <ErrorAlert text={error ? error.message || 'Could not accept the invite.' : ''} />
      <div className="d-flex gap-2">
        <ActionButton
          label={isBusy ? 'Working…' : label}
          look="btn-primary"
          isLarge
          type="submit"
          disabled={isBusy || preview.expired || preview.group?.alreadyMember}
        />
        <ActionButton label="Back" isLarge onClick={onBack} />
      </div>
    </BusyForm>
  );
}
