import type { ReactNode } from 'react';
import type { KeyInfo } from '../../../sdk/contracts/system/identity-shape';
import { Code, Muted } from './card-parts';

type Registry = KeyInfo['registry'];

const QUIET_BADGE = 'bg-body-secondary text-body border';
const LOOKS_BY_STATUS = new Map([
  ['active', 'text-bg-primary'],
  ['revoked', 'text-bg-danger'],
]);

/** The current key, the earlier ones, the anchors on record and the registry's view of them. */
export function KeyInfoView({ info }: { info: KeyInfo }) {
  const { publicKey, previousPublicKeys, anchors, registry } = info;
  return (
    <>
      <Line>
        <Code>{publicKey}</Code>
        <span className="badge text-bg-success">current</span>
        <RegistryStatusBadge registry={registry} publicKey={publicKey} />
      </Line>
      {[...previousPublicKeys].reverse().map(({ publicKey, replacedAt, reason = 'rotation' }) => (
        <Line key={publicKey} className="text-body-secondary">
          <Code>{publicKey}</Code>
          <span className="badge text-bg-secondary">
            {reason === 'rotation' ? 'retired' : 'revoked'}
          </span>
          <RegistryStatusBadge registry={registry} publicKey={publicKey} />
          {new Date(replacedAt).toLocaleDateString()}
        </Line>
      ))}
      {anchors?.onRecord.map(({ type, url }) => (
        <Line key={`${type} ${url}`}>
          <span className={`badge ${QUIET_BADGE}`}>{type}</span>
          <Code>{url}</Code>
          <span className="text-warning-emphasis text-break">
            {anchors.views.find((view) => view.url === url)?.error}
          </span>
        </Line>
      ))}
      <Muted>{registryToText(registry)}</Muted>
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
  const status = registry?.keys?.find((key) => key.publicKey === publicKey)?.status;
  if (!status) return null;
  const look = LOOKS_BY_STATUS.get(status) ?? QUIET_BADGE;
  return <span className={`badge ${look}`}>registry: {status}</span>;
}

function registryToText(registry: Registry): string {
  if (!registry) return 'No key registry is configured (orvel-services disabled).';
  const { url, error, keys } = registry;
  if (error) return `Key registry at ${url} is not reachable: ${error}`;
  if (keys) return `Key registry: ${url}`;
  return `The key registry at ${url} has no record of this account yet; it is created on the first rotation.`;
}
