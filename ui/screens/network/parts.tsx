// The small pieces that the network viewer's screens are made of.
import type { ReactNode } from 'react';
import { TrustLevel } from '../../../sdk/system/levels';
import { abridged } from '../../base/abridged';
import { ActionButton } from '../../components/action-button';
import { Badge } from '../../components/badge';
import { Muted } from '../../components/muted';
import { SectionHeading, type SectionHeadingProps } from '../../components/section-heading';
import { TrustLevelBadge } from '../../components/trust-level';
import { errorRateTone, latencyTone } from './formats';

export interface DisclosureButtonProps {
  /** What it shows and hides, for assistive technology. */
  subject: string;
  labels?: [closed: string, open: string];
  isOpen: boolean;
  onToggle(): void;
}

export function DisclosureButton(props: DisclosureButtonProps) {
  const { subject, labels: [closed, open] = ['Details', 'Hide details'], isOpen, onToggle } = props;
  return (
    <button
      type="button"
      className="btn btn-link btn-sm d-block p-0"
      aria-label={`${isOpen ? 'Hide' : 'Show'} ${subject}`}
      aria-expanded={isOpen}
      onClick={onToggle}
    >
      {isOpen ? open : closed}
    </button>
  );
}

export function Id({ id }: { id: string }) {
  return <code className="orvel-id">{id}</code>;
}

export function IdList({ ids }: { ids: readonly string[] }) {
  return ids.map((id) => (
    <div key={id}>
      <Id id={id} />
    </div>
  ));
}

/** A name with its id under it, or the id alone. */
export function NamedId({ name, id }: { name?: ReactNode; id: string }) {
  if (!name) return <Id id={id} />;
  return (
    <>
      <div className="text-break">{name}</div>
      <Muted>
        <Id id={id} />
      </Muted>
    </>
  );
}

export function Trust({ level = TrustLevel.Unknown }: { level?: TrustLevel }) {
  return <TrustLevelBadge level={level} />;
}

export function LatencyBadge({ latencyMs }: { latencyMs: number }) {
  return <Badge tone={latencyTone(latencyMs)}>{Math.round(latencyMs)}ms</Badge>;
}

export function ErrorRateBadge({ errorRate, suffix }: { errorRate: number; suffix?: string }) {
  return (
    <Badge tone={errorRateTone(errorRate)}>
      {(errorRate * 100).toFixed(1)}%{suffix}
    </Badge>
  );
}

/** Preformatted text in a box of limited height. */
export function Preview({ text }: { text: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
    <pre className="orvel-preview" tabIndex={0}>
      {abridged(text)}
    </pre>
  );
}

/** The heading of a screen that stands in for the main view. */
export function SubscreenHeading({ onBack, ...heading }: SectionHeadingProps & { onBack(): void }) {
  return (
    <>
      <div className="mb-2">
        <ActionButton label="Back" icon="bi-arrow-left" onClick={onBack} />
      </div>
      <SectionHeading {...heading} />
    </>
  );
}
