/*
 * Displays what is known about the account's signing keys, without changing any of it. The
 * registry may be missing, unreachable or without a record of the account. In such cases the
 * badges beside the keys are simply left out when no keys came with it, and the sentence at the
 * bottom tells which case it is.
 */
import type { ReactNode } from 'react';
import type { KeyInfo } from '../../../sdk/contracts/system/identity-shape';
import { Badge, QuietBadge, type Tone } from '../../components/badge';
import { Muted } from '../../components/muted';
import { Code } from './card-parts';

type Registry = KeyInfo['registry'];

/**
 * A status that is not listed here is still shown, in a quiet badge without a tone.
 */
const TONES_BY_STATUS = new Map<string, Tone>([
  ['active', 'primary'],
  ['revoked', 'danger'],
]);

export interface KeyInfoViewProps {
  info: KeyInfo;
  /** Another device has replaced the key that this one holds. */
  isReplaced: boolean;
}

/** This device's key, the earlier ones, the anchors on record and the registry's view of them. */
export function KeyInfoView({ info, isReplaced }: KeyInfoViewProps) {
  const { publicKey, previousPublicKeys, anchors, registry } = info;
  // The earlier keys are copied before they are reversed, since `reverse` works in place and would
  // reorder the caller's data. A key without a reason counts as rotated and reads "retired"; any
  // other reason reads "revoked".
  return (
    <>
      <Line>
        <Code>{publicKey}</Code>
        {isReplaced ? <Badge>retired</Badge> : <Badge tone="success">current</Badge>}
        <RegistryStatusBadge registry={registry} publicKey={publicKey} />
      </Line>
      {[...previousPublicKeys].reverse().map(({ publicKey, replacedAt, reason = 'rotation' }) => (
        <Line key={publicKey} className="text-body-secondary">
          <Code>{publicKey}</Code>
          <Badge>{reason === 'rotation' ? 'retired' : 'revoked'}</Badge>
          <RegistryStatusBadge registry={registry} publicKey={publicKey} />
          {new Date(replacedAt).toLocaleDateString()}
        </Line>
      ))}
      {anchors?.onRecord.map(({ type, url }) => (
        <Line key={`${type} ${url}`}>
          <QuietBadge>{type}</QuietBadge>
          <Code>{url}</Code>
          <span className="text-warning-emphasis text-break">
            {anchors.views.find((view) => view.url === url)?.error}
          </span>
        </Line>
      ))}
      <Muted>
        <span className="text-break">{registryToText(registry)}</span>
      </Muted>
    </>
  );
}

function Line({ className = '', children }: { className?: string; children: ReactNode }) {
  return (
    <div
      className={`d-flex flex-wrap align-items-center column-gap-2 row-gap-1 small ${className}`}
    >
      {children}
    </div>
  );
}

function RegistryStatusBadge({ registry, publicKey }: { registry: Registry; publicKey: string }) {
  // Stays undefined without a registry, without keys, or when the registry does not list this key;
  // no badge is drawn then.
  const status = registry?.keys?.find((key) => key.publicKey === publicKey)?.status;
  if (!status) return null;
  const tone = TONES_BY_STATUS.get(status);
  const StatusBadge = tone ? Badge : QuietBadge;
  return <StatusBadge tone={tone}>registry: {status}</StatusBadge>;
}

function registryToText(registry: Registry): string {
  if (!registry) return 'No key registry is configured (orvel-services disabled).';
  const { url, error, keys } = registry;
  // The error has to be tested before the keys: an unreachable registry would otherwise be
  // reported as having no record of the account.
  if (error) return `Key registry at ${url} is not reachable: ${error}`;
  // An empty list of keys is truthy and counts as a record, so only an absent list reaches the
  // last sentence.
  if (keys) return `Key registry: ${url}`;
  return `The key registry at ${url} has no record of this account yet; it is created on the first rotation.`;
}
