import { hostContract } from '../../../../sdk/contracts/host-client/host-contract';
import type { HttpContract } from '../../../../sdk/contracts/system/http';
import { httpContractId } from '../../../../sdk/system/ids';
import { useLiveQuery } from '../../../base/hooks/use-live-query';
import { usePackageRuntimeStates } from '../../../clients/package-states';
import { isPackagePrivileged } from '../../../clients/package-versions';
import { ACTIVE_STORE } from '../../../clients/target-store';

const httpContract = hostContract<HttpContract>(httpContractId, 1, ACTIVE_STORE);

/** The hosts that the version may reach which runs, or would if it could. Shows nothing when the host cannot tell. */
export function PackageNetworkPanel({ packageId }: { packageId: string }) {
  const running = usePackageRuntimeStates()?.[packageId]?.running;
  const { value: policy } = useLiveQuery(
    {
      read: async () => ({
        ...(await httpContract.tools.describePolicy({ packageId })),
        isPrivileged: await isPackagePrivileged(packageId),
      }),
      watch: () => [],
    },
    [packageId, running?.packageVersionId],
  );
  if (!policy) return null;
  const { allowedHosts, credentials, isPrivileged } = policy;
  // What it declares is for its requests through the host, and holds nothing else of it back.
  const summary = isPrivileged
    ? `This package ${running ? 'can' : 'could'} do all that you can on this computer, and reach any address.`
    : 'This package does not declare outbound network access.';
  if (allowedHosts.length + credentials.length === 0) {
    return <p className="small text-body-secondary">{summary}</p>;
  }
  return (
    <div className="small text-break">
      {isPrivileged && <p className="text-body-secondary">{summary}</p>}
      <div className="fw-semibold mb-1">Network access</div>
      <ul className="font-monospace">
        {allowedHosts.map((host) => (
          <li key={host}>{host}</li>
        ))}
      </ul>
      {credentials.length > 0 && (
        <>
          <div className="fw-semibold mb-1">Credentials injected by the host</div>
          <ul>
            {credentials.map(({ ref, header, secretVar, scope }) => (
              <li key={ref}>
                <samp>{ref}</samp> sets <samp>{header}</samp> from <samp>{secretVar}</samp> ({scope}
                )
              </li>
            ))}
          </ul>
        </>
      )}
    </div>
  );
}
