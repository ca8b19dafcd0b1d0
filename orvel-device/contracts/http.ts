import type { DataContext } from '../../sdk/context/data-context';
import type { UserContext } from '../../sdk/context/user-context';
import { provideSystemContract } from '../../sdk/contracts/provider/system-provider';
import { getHttpContractDefinition, type HttpContract } from '../../sdk/contracts/system/http';
import type { ToolRunContext } from '../../sdk/contracts/types';
import { packageScopedPersistentVarName } from '../../sdk/data/settings/names';
import { getPersistentVar } from '../../sdk/data/settings/persistent-vars-table';
import { getPackageNetworkPolicy } from '../../sdk/package-runtime/network-policies';
import { AccessLevel } from '../../sdk/system/levels';
import { PackageRequests, type SecretReader } from '../http/package-requests';
import { getDeviceRuntime } from '../runtime/device-runtime';
import { decryptDataForGroup } from '../store/secrets';
import { variableText } from '../store/variable-text';

// A cancel may come on another endpoint than its request.
const requestsByDataContext = new WeakMap<DataContext, PackageRequests>();

export function provideHttp(): void {
  provideSystemContract<HttpContract>(getHttpContractDefinition, (dataContext) => {
    const { dataContextId, userContext } = dataContext;
    const requests =
      requestsByDataContext.get(dataContext) ??
      new PackageRequests(dataContextId, secretReaderOf(userContext));
    requestsByDataContext.set(dataContext, requests);
    return {
      tools: {
        request: {
          accessLevel: AccessLevel.Reader,
          run: (input, context) => requests.request(callingPackageId(context), input),
        },
        cancel: {
          accessLevel: AccessLevel.Reader,
          run: ({ requestId }, context) => ({
            cancelled: requests.cancel(callingPackageId(context), requestId),
          }),
        },
        describePolicy: {
          accessLevel: AccessLevel.Reader,
          run({ packageId }) {
            const { allowedHosts = [], credentials = [] } =
              getPackageNetworkPolicy(dataContextId, packageId) ?? {};
            return {
              allowedHosts,
              credentials: credentials.map(({ ref, header, secretVar, scope = 'user' }) => {
                return { ref, header, secretVar, scope };
              }),
            };
          },
        },
      },
    };
  });
}

function callingPackageId({ callerPackageId }: ToolRunContext): string {
  if (callerPackageId) return callerPackageId;
  throw new Error("Permission denied: only a package's provider can use System HTTP");
}

/** Variables of both scopes lie in the personal store, whatever the context of the call. */
function secretReaderOf(userContext: UserContext): SecretReader {
  const getSecretKey = () =>
    getDeviceRuntime(userContext).connectionManager.localDevice.keys.secretKey;
  return async (packageId, name, scope) => {
    const storedName = packageScopedPersistentVarName(packageId, name);
    const variable = await getPersistentVar(storedName, userContext.userDataContext);
    return variableText(variable?.scope === scope ? variable : undefined, (value) =>
      decryptDataForGroup(value, undefined, getSecretKey),
    );
  };
}
