/*
 * Asks the host for a package's network policy and lists the hosts it may reach and the
 * credentials that the host adds. The answer is only displayed; nothing here changes the policy.
 */
import { hostContract } from '../../../../sdk/contracts/host-client/host-contract';
import type { HttpContract } from '../../../../sdk/contracts/system/http';
import { httpContractId } from '../../../../sdk/system/ids';
import { useLiveQuery } from '../../../base/hooks/use-live-query';
import { usePackageRuntimeStates } from '../../../clients/package-states';
import { ACTIVE_STORE } from '../../../clients/target-store';

const httpContract = hostContract<HttpContract>(httpContractId, 1, ACTIVE_STORE);

/** The hosts that the running version may reach. Shows nothing when the host cannot tell. */
export function PackageNetworkPanel({ packageId }: { packageId: string }) {
  // Only packageId is sent to the host, but the running version is a dependency of the query too:
  // another version may declare other hosts, so a switch has to read the policy again.
  const runningId = usePackageRuntimeStates()?.[packageId]?.running?.packageVersionId;
  const { value: policy } = useLiveQuery(
    { read: () => httpContract.tools.describePolicy({ packageId }) },
    [packageId, runningId],
  );
  // This is also the state before the first answer, so nothing is drawn while loading.
  if (!policy) return null;
  const { allowedHosts, credentials } = policy;
  // An empty policy is an answer of its own and gets a sentence, unlike one that could not be
  // read.
  if (allowedHosts.length + credentials.length === 0) {
    return (
      <p className="small text-body-secondary">
        This package does not declare outbound network access.
      </p>
    );
  }
  return (
    <div className="small text-break">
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
