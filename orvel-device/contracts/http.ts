/*
 * Answers the System HTTP contract: it sends requests, cancels them and tells which hosts and
 * credentials a package has declared. Request and cancel take the package from the context of the
 * call, not from its input, and share one PackageRequests per data context. That object is given a
 * secret reader, which looks a variable up in the user's personal store and returns its text only
 * once mayUseSecret has agreed. The policy tool reads just the package's declaration, and needs
 * neither the requests nor the secrets.
 */
import type { DataContext } from '../../sdk/context/data-context';
import { provideSystemContract, readerTool } from '../../sdk/contracts/provider/system-provider';
import { getHttpContractDefinition, type HttpContract } from '../../sdk/contracts/system/http';
import type { ToolRunContext } from '../../sdk/contracts/types';
import { packageScopedPersistentVarName } from '../../sdk/data/settings/names';
import { getPersistentVar } from '../../sdk/data/settings/persistent-vars-table';
import { PackageRequests, type SecretReader } from '../http/package-requests';
import { readDeclaredNetwork } from '../packages/descriptions';
import { mayUseSecret } from '../packages/entered-secrets';
import { getDeviceRuntime } from '../runtime/device-runtime';
import { decryptDataForGroup } from '../store/secrets';
import { variableText } from '../store/variable-text';

// A cancel may come on another endpoint than its request.
const requestsByDataContext = new WeakMap<DataContext, PackageRequests>();

export function provideHttp(): void {
  provideSystemContract<HttpContract>(getHttpContractDefinition, (dataContext) => {
    const { dataContextId } = dataContext;
    const requests =
      requestsByDataContext.get(dataContext) ??
      new PackageRequests(dataContextId, secretReaderOf(dataContext));
    // The secret reader inside the value refers back to the data context, but in a WeakMap that
    // does not keep the entry alive.
    requestsByDataContext.set(dataContext, requests);
    return {
      tools: {
        request: readerTool((input, context) => requests.request(callingPackageId(context), input)),
        cancel: readerTool(({ requestId }, context) => ({
          cancelled: requests.cancel(callingPackageId(context), requestId),
        })),
        describePolicy: readerTool(async ({ packageId }) => {
          // A package without a declaration gets two empty lists, not an error.
          const { allowedHosts = [], credentials = [] } =
            (await readDeclaredNetwork(dataContext, packageId)) ?? {};
          return {
            allowedHosts,
            credentials: credentials.map(({ ref, header, secretVar, scope = 'user' }) => {
              return { ref, header, secretVar, scope };
            }),
          };
        }),
      },
    };
  });
}

function callingPackageId({ callerPackageId }: ToolRunContext): string {
  // An empty id is refused like an absent one, so no request is filed under a nameless package.
  if (callerPackageId) return callerPackageId;
  throw new Error("Permission denied: only a package's provider can use System HTTP");
}

/** Variables of both scopes lie in the personal store, whatever the context of the call. */
function secretReaderOf(dataContext: DataContext): SecretReader {
  const { userContext, dataContextId } = dataContext;
  // The key is looked up when this is called, not when the reader is built.
  const getSecretKey = () =>
    getDeviceRuntime(userContext).connectionManager.localDevice.keys.secretKey;
  // Gives undefined for a missing variable, for one of another scope and for an empty text alike,
  // so that the caller can go on to its next name.
  const read = async (storedName: string, scope: string) => {
    const variable = await getPersistentVar(storedName, userContext.userDataContext);
    if (variable?.scope !== scope) return undefined;
    const text = await variableText(variable, (value) =>
      decryptDataForGroup(value, undefined, getSecretKey),
    );
    return text ? { variable, text } : undefined;
  };
  return async (packageId, name, scope) => {
    const commonName = packageScopedPersistentVarName(packageId, name);
    // For a common name N in data context g1, N_g1 is tried first and N only when that gave
    // nothing, so a group's own value wins.
    const groupsName = `${commonName}_${dataContextId}`;
    const secret = (await read(groupsName, scope)) ?? (await read(commonName, scope));
    if (!secret) return '';
    // The check concerns the variable that was found. A refused group variable throws, and does
    // not fall back to the common one.
    if (!(await mayUseSecret(dataContext, packageId, secret.variable))) {
      throw new Error(
        `Permission denied: "${commonName}" is kept for another group's package of this id, or for none. For this group's, set the ${scope} variable "${groupsName}" under Variables in Personal`,
      );
    }
    return secret.text;
  };
}
