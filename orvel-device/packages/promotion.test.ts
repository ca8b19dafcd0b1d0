import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newid } from '../../sdk/util/ids';
import { openLoadingPerson } from '../../test/support/loading';
import { providedContract, storePackage, storeVersion } from '../../test/support/stored-packages';
import { configurePackagesHost, type PackagesHost } from './host';
import { promoteVersion } from './promotion';

test('the author hears of a release that changes a contract of the release before it', async (t) => {
  const { person, store } = await openLoadingPerson(t);
  const getSecretKey = () => person.keys.secretKey;
  configurePackagesHost({ getSecretKey } as Partial<PackagesHost> as PackagesHost);
  const contractId = newid();
  const providing = (tools: string[]) => ({
    provides: [{ ...providedContract('List', tools), contractId }],
  });
  const { packageId } = await storePackage(store, { version: '1.0.0', ...providing(['add']) });
  const warningsOf = async (version: string, tools: string[]) => {
    const dev = { version, versionTag: 'dev', ...providing(tools) };
    const { warnings } = await promoteVersion(
      store,
      await storeVersion(store, packageId, dev),
      'stable',
    );
    return warnings.join('\n');
  };

  assert.doesNotMatch(await warningsOf('1.0.1', ['add']), /changes/);
  assert.match(
    await warningsOf('1.0.2', ['add', 'clear']),
    /changes List v1 \(tool clear was added\)\. Devices that run v1\.0\.1 keep it until/,
  );
});
