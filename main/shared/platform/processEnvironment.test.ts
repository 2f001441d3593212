import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import {
  capturedMainProcessEnv,
  keptInMainProcess,
  launchedWith,
  scrubMainProcessEnv,
  withProxyPasswords,
} from './processEnvironment.ts';

test('the scrub keeps settings, system names and harness markers, and no credential', () => {
  assert.deepEqual(capturedMainProcessEnv(), { sshAuthSock: null });
  const kept = {
    PATH: '/usr/bin',
    LC_CTYPE: 'UTF-8',
    DISPLAY: ':0',
    KDE_SESSION_VERSION: '6',
    VESKBRELL_CORE_GATEWAY_URL: 'http://127.0.0.1:1',
    VESKBRELL_E2E: '1',
    PW_TEST_ANYTHING: '1',
    SSL_CERT_FILE: '/etc/company.pem',
    no_proxy: 'localhost',
  };
  const proxies = { HTTPS_PROXY: 'http://user:se@cret/@proxy:3128', http_proxy: 'user:secret@proxy:3128' };
  const env: NodeJS.ProcessEnv = {
    ...kept,
    SSH_AUTH_SOCK: '/tmp/agent',
    VESK_CORE_GATEWAY_TOKEN: 'secret',
    VESKBRELL_UNKNOWN: '1',
    AWS_SECRET_ACCESS_KEY: 'secret',
    ...proxies,
    NODE_OPTIONS: '--inspect',
    Path: 'other',
  };
  scrubMainProcessEnv(env, 'linux');
  assert.deepEqual(env, { ...kept, HTTPS_PROXY: 'http://proxy:3128', http_proxy: 'proxy:3128' });
  assert.deepEqual(capturedMainProcessEnv(), { sshAuthSock: '/tmp/agent' });

  assert.equal(launchedWith('AWS_SECRET_ACCESS_KEY'), 'secret');
  assert.equal(launchedWith('constructor'), null);

  scrubMainProcessEnv(env, 'linux');
  assert.deepEqual(capturedMainProcessEnv(), { sshAuthSock: '/tmp/agent' });
  assert.equal(launchedWith('AWS_SECRET_ACCESS_KEY'), 'secret');

  const scrubbed = { ...env };
  withProxyPasswords(() => assert.deepEqual(env, { ...scrubbed, ...proxies }), env);
  assert.deepEqual(env, scrubbed);
  assert.ok(keptInMainProcess('Path', 'win32'));
});

test('every variable that the application reads outlives the scrub', () => {
  const sources = globSync('{main,core-adapter,core-contracts,shared,window-contract}/**/*.ts', {
    exclude: name => name.endsWith('.test.ts'),
  });
  assert.ok(sources.length > 0);
  const lost = sources.flatMap(file => {
    const text = readFileSync(file, 'utf8');
    const names = text.matchAll(
      /\benv(?:ironment)?(?:\.|\[['"])([A-Z][A-Z0-9_]+)\b|['"](VESK(?:BRELL)?_[A-Z0-9_]+)['"]/g,
    );
    return (
      [...names]
        .map(([, read, named]) => (read ?? named)!)
        // These are given to the Runner's process, not read here.
        .filter(name => !keptInMainProcess(name) && !/^VESK_(?:LOCAL_)?RUNNER_/.test(name))
    );
  });
  // The Local Runner is given these; nothing here reads them.
  const read = lost.filter(name => !/^VESK_(?:LOCAL_)?RUNNER_/.test(name));
  // Captured by the scrub itself.
  assert.deepEqual(new Set(read), new Set(['SSH_AUTH_SOCK']));
});
