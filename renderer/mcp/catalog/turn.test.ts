import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Connector } from './catalog.ts';
import { keyGiven, lacksKey, noteKeys, turnOf } from './turn.ts';

const ref = 'cred:keychain:maps.key';
const connector = ({
  reason = null as string | null,
  transport = 'streamable_http',
  at = '1',
  status = 'needs_auth',
}) =>
  ({
    entry: { lifecycle: 'active', config: { transport }, credentials: [{ ref, store: 'keychain', configured: null }] },
    server: { transport, grant: {}, state: { status, detail: { reason }, updatedAt: at } },
  }) as unknown as Connector;
const MISSING = { reason: 'keychain_credential_missing' };

test('a connector waits for a sign-in or for a key, and no longer for one that was given', () => {
  assert.equal(turnOf(connector({})), 'signIn');
  assert.equal(turnOf(connector({ transport: 'stdio' })), 'key');
  assert.equal(turnOf(connector({ status: 'ready' })), null);
  assert.equal(turnOf(connector(MISSING)), 'key');
  keyGiven(ref, connector(MISSING));
  assert.deepEqual([turnOf(connector(MISSING)), lacksKey(connector(MISSING))], [null, false]);
  // It was used since then, and the key was gone again.
  assert.equal(turnOf(connector({ ...MISSING, at: '2' })), 'key');

  // Nobody has used it yet, and the keychain was looked into.
  const ready = connector({ status: 'ready' });
  const told = (outcome: 'granted' | 'keychain_item_missing') => noteKeys([{ credentialRef: ref, outcome }]);
  assert.deepEqual([told('keychain_item_missing'), turnOf(ready), told('keychain_item_missing')], [true, 'key', false]);
  assert.deepEqual([told('granted'), turnOf(ready), told('granted')], [true, null, false]);
});
