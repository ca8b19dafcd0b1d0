/*
 * Provides a contract of two tools that need only Reader access and touch no table: one returns a
 * fresh id, the other throws the message it was given. The package registers that contract and
 * adds one navigation entry for the id screen.
 */
import {
  AccessLevel,
  defineContract,
  definePackage,
  defineTool,
  newid,
  z,
  zodPeerId,
} from '@orvel-app/orvel-sdk/define';
import { version } from '../package.json';
import { generalToolsContractId, packageId } from './consts';

const newId = defineTool({
  name: 'new-id',
  usageDescription: 'Makes a new id, such as a row or a screen needs.',
  accessLevel: AccessLevel.Reader,
  inputSchema: z.object({}),
  outputSchema: z.object({ id: zodPeerId }),
  handler: () => ({ id: newid() }),
});

const throwError = defineTool({
  name: 'throw-error',
  usageDescription: 'Fails with the given message, to see how a caller handles a failure.',
  accessLevel: AccessLevel.Reader,
  inputSchema: z.object({ message: z.string().describe('The text of the error.') }),
  outputSchema: z.object({}),
  handler({ message }) {
    throw new Error(message);
  },
});

export const generalTools = defineContract({
  contractId: generalToolsContractId,
  version: 1,
  name: 'General Tools',
  tools: [newId, throwError],
});

/**
 * `navigationPath` has to equal the end of the path in `routes.ts`, or the entry leads to no
 * screen.
 */
const appNavs = [{ name: 'New Id', iconClassName: 'bi bi-hash', navigationPath: 'new-id' }];

export default definePackage({ packageId, version, appNavs }, (pkg) => pkg.provides(generalTools));
