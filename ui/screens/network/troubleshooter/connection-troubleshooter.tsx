/*
 * Runs the host's network checks on opening and on request, then shows a summary, one card per
 * layer and a report to copy. A single state drives it: no run means that checks are under way,
 * and a finished run holds the checks and the ids to open. Problems with running the checks are
 * turned into failed checks themselves, so they take the same path to the screen as real findings.
 */
import { useEffect, useState } from 'react';
import { copyToClipboard } from '../../../../sdk/util/copy-to-clipboard';
import { NETWORK_CHECK_LAYERS, type NetworkCheckResult } from '../../../../shared/network-checks';
import { tell } from '../../../base/message-boxes';
import { getNetworkViewerPlatformApi } from '../../../clients/network';
import { ActionButton } from '../../../components/action-button';
import { Badge } from '../../../components/badge';
import { Card } from '../../../components/card';
import { Icon } from '../../../components/icon';
import { StatusAlert } from '../../../components/status-alert';
import { SubscreenHeading } from '../parts';
import { useIdSet } from '../use-id-set';
import {
  type CheckStatus,
  checksByLayer,
  headlineOf,
  reportOf,
  tallyOf,
  verdictOf,
} from './check-report';

interface Run {
  checks: NetworkCheckResult[];
  /** The checks whose suggestion is open at first. */
  openIds?: string[];
}

/**
 * One look per status, shared by the summary, the layer badges and the icons, so that they agree.
 * A new status needs an entry here.
 */
const LOOKS_BY_STATUS = {
  pass: { icon: 'bi-check-circle-fill', tone: 'success' },
  fail: { icon: 'bi-x-circle-fill', tone: 'danger' },
  warn: { icon: 'bi-exclamation-triangle-fill', tone: 'warning' },
  skip: { icon: 'bi-dash-circle', tone: 'secondary' },
} as const;

/**
 * Stands in for the host's answer when there is no interface to ask. It has no suggestion, so its
 * row cannot be expanded.
 */
const NO_API: NetworkCheckResult = {
  id: 'no-api',
  layer: 'Local System',
  status: 'fail',
  label: 'Desktop network interface unavailable',
  detail:
    "The desktop host's network interface is not available. This tool only works in the desktop application.",
};

/** Has the host run its network checks, and shows them by layer. */
export function ConnectionTroubleshooter({ onBack }: { onBack(): void }) {
  const [run, setRun] = useState<Run>();
  // Clearing the run is what starts the checks: the first render has none, and the button sets it
  // back to undefined. Storing the outcome runs the effect once more, which then does nothing.
  useEffect(() => {
    if (!run) void runChecks().then(setRun);
  }, [run]);

  // Three outcomes are possible below the heading: progress without a run, results for a run with
  // checks, and nothing for a run whose list is empty.
  return (
    <div className="mx-auto" style={{ maxWidth: '56rem' }}>
      <SubscreenHeading title="Connection Troubleshooter" onBack={onBack}>
        <ActionButton
          label={run ? 'Re-run' : 'Running…'}
          icon="bi-arrow-clockwise"
          isBusy={!run}
          onClick={() => setRun(undefined)}
        />
      </SubscreenHeading>
      {run ? run.checks.length > 0 && <Results {...run} /> : <Progress />}
    </div>
  );
}

/**
 * A failing diagnostics call resolves to a failed check instead of rejecting. The effect that
 * calls this has no catch, so a rejection would leave the screen on its progress view.
 */
async function runChecks(): Promise<Run> {
  const api = getNetworkViewerPlatformApi();
  if (!api) return { checks: [NO_API] };
  try {
    const checks = await api.runDiagnostics();
    // Failures and warnings start with their suggestion open. Ids of checks without a suggestion
    // do no harm here, as their rows have nothing to open.
    const troubled = checks.filter(({ status }) => status === 'fail' || status === 'warn');
    return { checks, openIds: troubled.map(({ id }) => id) };
  } catch (error) {
    // Anything thrown that is not an Error is reported as "Unknown error". No ids to open are
    // returned with it, so the suggestion starts closed.
    const failure: NetworkCheckResult = {
      id: 'run-error',
      layer: 'Local System',
      status: 'fail',
      label: 'Diagnostics failed to run',
      detail: `Error: ${error instanceof Error ? error.message : 'Unknown error'}`,
      suggestion: 'Restart the application and try again.',
    };
    return { checks: [failure] };
  }
}

/** The host answers all checks at once, so no layer is finished before the others. */
function Progress() {
  // The count and the bar stay at 0 for as long as this is shown; the results then replace it as a
  // whole.
  return (
    <>
      <div className="d-flex justify-content-between small text-body-secondary mb-1" role="status">
        <span>Running diagnostics…</span>
        <span>0 / {NETWORK_CHECK_LAYERS.length}</span>
      </div>
      <div
        className="progress mb-3"
        style={{ height: 4 }}
        role="progressbar"
        aria-label="Diagnostics"
        aria-valuenow={0}
      />
      <div className="card py-2">
        {NETWORK_CHECK_LAYERS.map((layer) => (
          <div key={layer} className="orvel-check-row align-items-center">
            <span className="spinner-border spinner-border-sm text-primary" aria-hidden />
            Checking {layer}…
          </div>
        ))}
      </div>
    </>
  );
}

function Results({ checks, openIds }: Run) {
  // The ids count only at mount. A re-run shows the progress in between and so unmounts this
  // component, which lets the next results start with their own open rows.
  const open = useIdSet(openIds);
  const verdict = verdictOf(checks);
  // A run of skips only takes the look of a pass, to match its headline "All checks passed." The
  // layer cards below keep the grey look for such a layer.
  const { icon, tone } = LOOKS_BY_STATUS[verdict === 'skip' ? 'pass' : verdict];

  async function copy(): Promise<void> {
    const isCopied = await copyToClipboard(reportOf(checks));
    await tell(
      isCopied
        ? 'Diagnostic report copied to the clipboard.'
        : 'Could not copy the diagnostic report.',
    );
  }

  // One element placed twice, in the summary and below the cards, so that both buttons do the
  // same.
  const copyButton = <ActionButton label="Copy details" icon="bi-clipboard" onClick={copy} />;
  return (
    <>
      <div className={`alert alert-${tone} d-flex flex-wrap align-items-center gap-2 py-2`}>
        <div className="me-auto" role="status">
          <Icon name={icon} className="me-2" />
          <strong>{headlineOf(checks)}</strong>{' '}
          <span className="small d-inline-block">{tallyOf(checks)}</span>
        </div>
        <span className="bg-body rounded-1">{copyButton}</span>
      </div>
      {checksByLayer(checks).map(([layer, ofLayer]) => {
        // Judged from this layer's checks alone: a layer can be marked as passed while the summary
        // shows a failure.
        const status = verdictOf(ofLayer);
        return (
          <Card
            key={layer}
            title={layer}
            icon={<StatusIcon status={status} />}
            actions={<Badge tone={LOOKS_BY_STATUS[status].tone}>{status}</Badge>}
            bodyClassName="px-0 py-1"
          >
            {ofLayer.map((check) => (
              <CheckRow
                key={check.id}
                check={check}
                isOpen={open.has(check.id)}
                onToggle={() => open.toggle(check.id)}
              />
            ))}
          </Card>
        );
      })}
      <div className="d-flex flex-wrap align-items-center gap-2">
        {copyButton}
        <span className="small text-body-secondary">
          Copies the full diagnostic report, to paste wherever you're getting help.
        </span>
      </div>
    </>
  );
}

/**
 * The open state belongs to the parent, which keeps it by check id; this row only reports the
 * click.
 */
function CheckRow({
  check: { status, label, detail, suggestion },
  isOpen,
  onToggle,
}: {
  check: NetworkCheckResult;
  isOpen: boolean;
  onToggle(): void;
}) {
  // Shared by the plain row and the button. The status is also written out as hidden text, since
  // otherwise only the icon would tell it.
  const finding = (
    <>
      <StatusIcon status={status} />
      <span className="me-auto text-break">
        <span className="visually-hidden">{status}: </span>
        {label}
        <span className="d-block small text-body-secondary">{detail}</span>
      </span>
    </>
  );
  // Without a suggestion there is nothing to unfold, so the row is no button.
  if (!suggestion) return <div className="orvel-check-row">{finding}</div>;
  return (
    <>
      <button type="button" className="orvel-check-row" aria-expanded={isOpen} onClick={onToggle}>
        {finding}
        <Icon name={isOpen ? 'bi-chevron-up' : 'bi-chevron-down'} />
      </button>
      {isOpen && (
        <StatusAlert tone="info" icon="bi-lightbulb" className="ms-5 me-3 mb-2">
          {suggestion}
        </StatusAlert>
      )}
    </>
  );
}

function StatusIcon({ status }: { status: CheckStatus }) {
  const { icon, tone } = LOOKS_BY_STATUS[status];
  return <Icon name={icon} className={`text-${tone}`} />;
}
