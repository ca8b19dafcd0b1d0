// A signed-in user with one package, whose tool passes every check that a real one does.
import { registerContractResolver } from '../../sdk/contracts/provider/resolvers';
import { AccessLevel } from '../../sdk/system/levels';
import { newid } from '../../sdk/util/ids';
import { definitionOf, fieldOf, toolOf } from '../../test/support/contracts';
import { loaderOf, publishProvider } from '../../test/support/providers';
import { testUserContext } from '../../test/support/user-context';

export const ECHO_CONTRACT_ID = '000contract0echo000000001';

export async function echo(input: unknown): Promise<unknown> {
  return input;
}

/** Answers the id of the user, who is the process's user from then on. */
export async function provideEcho(): Promise<string> {
  const inputFields = [fieldOf('noteId', { type: 'id' }), fieldOf('text')];
  const definition = definitionOf({
    contractId: ECHO_CONTRACT_ID,
    tools: [toolOf('echo', { inputFields, outputFields: inputFields })],
  });
  const tools = { echo: { tool: { name: 'echo', accessLevel: AccessLevel.Writer }, toolFn: echo } };
  registerContractResolver(ECHO_CONTRACT_ID, 1, () => ({
    contractId: ECHO_CONTRACT_ID,
    version: 1,
    tools,
  }));
  const { userId, userDataContext } = await testUserContext({ isSingleton: true });
  await publishProvider(loaderOf(userDataContext).toolCatalog, newid(), [{ definition }]);
  return userId;
}
