import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hostError } from '../runner/connection/hostError.ts';
import { keychainForPeople, openConnectorSignIn } from './connectorSignIn.ts';

const connector = (serverId: string, ref: string) => ({
  config: { serverId, executionSite: { kind: 'runner' }, headerRefs: { 'X-Key': ref } },
});

test('clearing this computer takes the keys of all connectors, also when one can’t be removed', async () => {
  const removed: string[] = [];
  const keychain = {
    available: () => true,
    async remove(ref: string) {
      removed.push(ref);
      if (ref.endsWith('stuck')) throw hostError('keychain_delete_failed');
    },
  };
  const isForgotten = { oauth: false };
  const { allDataClearing } = openConnectorSignIn({
    keychain: keychainForPeople(keychain as never, async () => {}),
    registrar: { forgetAll: () => ['cred:keychain:stuck', 'cred:keychain:on'] } as never,
    oauth: { forgetAll: async () => void (isForgotten.oauth = true) } as never,
    coreConfigs: async () => [
      connector('on', 'cred:keychain:on'),
      connector('off', 'cred:keychain:off'),
      connector('signed-in', 'cred:keychain:mcp.signed-in.oauth.0123abcd.1'),
      null,
    ],
    isStopping: () => false,
    importFrom: {} as never,
  });
  await assert.rejects(allDataClearing(), { code: 'keychain_delete_failed' });
  assert.deepEqual(removed.sort(), ['cred:keychain:off', 'cred:keychain:on', 'cred:keychain:stuck']);
  assert(isForgotten.oauth);
});
