import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { recordingLog } from '../../../shared/log.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';
import { createJsonFileHostStore } from '../folders/hostStore.ts';
import { boundDesk } from '../testing/boundDesk.ts';
import { createRunnerSessionEnd } from './sessionEnd.ts';

/** Answers with these codes in turn, then well. */
function desk(t: TestContext, ...codes: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'session-end-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const log = recordingLog();
  const asked: unknown[] = [];
  const connection = {
    rpc: {
      closed: false,
      async request(_method: string, { reason }: { reason: string }) {
        asked.push(reason);
        const code = codes.shift();
        if (code) throw Object.assign(new Error(code), { code });
        return { approvals: 1, grants: 2, note: 'x' };
      },
    },
  } as unknown as RunnerConnection;
  let current: RunnerConnection | null = connection;
  const open = () =>
    createRunnerSessionEnd({
      log,
      timings: { healthTimeoutMs: 10 },
      store: createJsonFileHostStore(join(folder, 'host.json'), log),
      link: { current: () => current },
    });
  return { open, log, asked, connection, disconnect: () => void (current = null) };
}

test('a session end that nobody heard outlives the application, and is told once', async t => {
  const { open, asked, connection, disconnect } = desk(t);
  disconnect();
  assert.deepEqual(await open().endIdentitySession('account_switch'), { ended: false, deferred: true });
  await open().deliver(connection);
  await open().deliver(connection);
  assert.deepEqual(asked, ['account_switch']);
});

test('it is tried twice, and told again after a connection that took it along', async t => {
  const late = desk(t, 'runner_request_timeout');
  assert.deepEqual(await late.open().endIdentitySession('logout'), {
    ended: true,
    counts: { approvals: 1, grants: 2 },
  });
  const lost = desk(t, 'runner_disconnected', 'runner_disconnected');
  assert.deepEqual(await lost.open().endIdentitySession('logout'), { ended: false, deferred: true });
  await lost.open().deliver(lost.connection);
  assert.equal(lost.asked.length, 3);
  const older = desk(t, 'runner_method_unsupported');
  assert.deepEqual(await older.open().endIdentitySession('logout'), { ended: false });
  await older.open().deliver(older.connection);
  assert.equal(older.asked.length, 1);
  assert.match(older.log.lines[0] ?? '', /predates identity.sessionEnded/);
});

test("Core's folders are compared with those here, and the switches are Core's", async t => {
  const { handlers, ...rest } = await boundDesk(t);
  const { binding } = await rest.bind();
  const view = async () => {
    const listed = await handlers['localRunner:listCoreBindings'](null);
    return listed.ok ? listed.value[0] : assert.fail(listed.code);
  };
  assert.deepEqual([(await view())?.local, (await view())?.revoked], [true, false]);
  rest.services.records.change(binding.rootId, { generation: 3 });
  assert.equal((await view())?.generationMismatch, true);
  const [shown] = handlers['localRunner:listBindings'](null);
  assert.equal(shown?.coreRegistration.code, 'workspace_binding_generation_conflict');

  const saved = await handlers['localRunner:setRemoteSettings'](null, { allowRemoteControl: false, other: true });
  assert.equal(saved.ok && saved.value.allowRemoteControl, false);
  const refused = await handlers['localRunner:setRemoteSettings'](null, { allowRemoteControl: 'no' });
  assert.deepEqual(refused, { ok: false, code: 'runner_settings_invalid' });
});

test('what the switches of one account say reaches nobody once another is signed in', async t => {
  const { handlers, services, device, owner } = await boundDesk(t);
  const told: unknown[] = [];
  services.onRemoteControlSwitch(allowed => told.push(allowed));
  const asked = {
    GET: () => services.getRemoteSettings(),
    PUT: () => handlers['localRunner:setRemoteSettings'](null, { allowRemoteControl: true }),
  };
  for (const [method, ask] of Object.entries(asked)) {
    owner.key = 'owner-a';
    const answer = Promise.withResolvers<void>();
    device.core.steer(LOCAL_RUNNER_CONTROL_ROUTES.settings, { until: answer.promise, times: 1 });
    const settings = ask();
    await device.core.requestTo(LOCAL_RUNNER_CONTROL_ROUTES.settings, one => one.method === method);
    owner.key = 'owner-b';
    answer.resolve();
    assert.deepEqual(await settings, { ok: false, code: 'account_changed' }, method);
  }
  assert.deepEqual(told, []);
});

test('a switch whose answer is lost is looked for at Core, by all that go by it', async t => {
  const heard: unknown[] = [];
  const { handlers, services, device } = await boundDesk(t, {
    syncRemoteApprovalKey: (...allowed) => void heard.push(allowed),
  });
  services.onRemoteSettingsSaved(() => heard.push('saved'));
  device.core.steer(LOCAL_RUNNER_CONTROL_ROUTES.settings, { lose: 'cut', times: 1 });
  assert.equal((await handlers['localRunner:setRemoteSettings'](null, { allowRemoteControl: false })).ok, false);
  assert.deepEqual(heard, [[], 'saved']);
});
