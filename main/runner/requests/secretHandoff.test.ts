import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import { RUNNER_EVENT_NOTIFICATION } from '../../../core-contracts/runner/eventLedger.ts';
import type { HostResponseV1 } from '../../../core-contracts/runner/hostRequest.ts';
import { recordingLog } from '../../../shared/log.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';
import { boundDesk } from '../testing/boundDesk.ts';
import { createDeviceLocalRequests } from './deviceLocal.ts';
import { createSecretHandoff } from './secretHandoff.ts';
import { createVpnStartGate } from './vpnStartGate.ts';

const CHANNELS = ['ssh.secret_channel.v1', 'vpn.secret_channel.v1'];

function setUp(card: object, capabilities = CHANNELS) {
  const approvalId = 'runner_approval_1';
  const log = recordingLog();
  const sent: unknown[] = [];
  const held = {
    token: 'token' as string | null,
    accepted: true,
    connected: true,
    picked: '/home/me/office.ovpn' as string | null,
  };
  const connection = {
    hello: { capabilities },
    unsupported: new Set(),
    rpc: {
      async request(_method: string, params: unknown) {
        sent.push(params);
        return { accepted: held.accepted };
      },
    },
  } as unknown as RunnerConnection;
  const settled: string[] = [];
  const opened: string[] = [];
  const handoff = createSecretHandoff({
    log,
    link: { current: () => (held.connected ? connection : null) },
    pickFile: async () => held.picked,
    openExternal: async url => opened.push(url),
    cards: {
      find: id => (id === approvalId ? ({ approvalId, ...card } as LocalApprovalRequest) : null),
      hasSecretToken: () => held.token !== null,
      takeSecretToken() {
        const { token } = held;
        held.token = null;
        return token;
      },
      settle: id => settled.push(id),
    },
  });
  return { approvalId, handoff, held, sent, settled, opened, log };
}
const codeOf = (result: { ok: boolean; code?: string }) => (result.ok ? 'ok' : result.code);

test('a typed secret goes to the Runner once, and nowhere else', async () => {
  const { approvalId, handoff, held, sent, settled, log } = setUp({ kind: 'ssh_credential' });
  held.connected = false;
  assert.equal(codeOf(await handoff.provideSshSecret(approvalId, 'hunter2')), 'runner_unavailable');
  held.connected = true;
  assert.equal(codeOf(await handoff.provideSshSecret(approvalId, 'two\nlines')), 'ssh_secret_invalid');
  assert.equal(codeOf(await handoff.provideVpnSecret(approvalId, 'hunter2')), 'approval_not_found');
  held.accepted = false;
  assert.equal(codeOf(await handoff.provideSshSecret(approvalId, 'hunter2')), 'ssh_secret_not_accepted');
  assert.equal(codeOf(await handoff.provideSshSecret(approvalId, 'hunter2')), 'ssh_secret_token_unknown');
  assert.deepEqual([sent, settled], [[{ token: 'token', secret: 'hunter2' }], []]);
  Object.assign(held, { token: 'next', accepted: true });
  const given = await handoff.provideSshSecret(approvalId, 'hunter2');
  assert.deepEqual(given, { ok: true, value: { approvalId, accepted: true } });
  assert.deepEqual(settled, [approvalId]);
  assert.ok(!log.lines.join().includes('hunter2') && !log.lines.join().includes('token'));
  assert.equal(
    codeOf(await setUp({ kind: 'ssh_credential' }, []).handoff.provideSshSecret(approvalId, 'x')),
    'ssh_secret_channel_unavailable',
  );
});

test('a VPN profile is picked here, and its sign-in opens over https alone', async () => {
  const picker = setUp({ kind: 'vpn_takeover', vpn: { takeover: 'profile_path' } });
  const { approvalId, handoff, held, sent } = picker;
  held.picked = null;
  assert.deepEqual(await handoff.pickVpnProfile(approvalId), { ok: true, value: { approvalId, accepted: false } });
  held.picked = '/home/me/notes.txt';
  assert.equal(codeOf(await handoff.pickVpnProfile(approvalId)), 'vpn_profile_invalid');
  held.picked = '/home/me/OFFICE.OVPN';
  assert.equal(codeOf(await handoff.pickVpnProfile(approvalId)), 'ok');
  assert.deepEqual(sent, [{ token: 'token', secret: held.picked }]);
  for (const [authUrl, expected] of [
    ['http://vpn.example', 'vpn_sign_in_invalid'],
    ['https://vpn.example/in?x=1', 'ok'],
  ]) {
    const page = setUp({ kind: 'vpn_takeover', vpn: { takeover: 'login_url', authUrl } });
    assert.equal(codeOf(await page.handoff.openVpnSignIn(approvalId)), expected);
    assert.equal(page.opened.length, expected === 'ok' ? 1 : 0);
  }
});

const approvalId = (at: number) => `runner_approval_${String(at).padStart(32, '0')}`;
const request = (at: number) => ({
  requestId: 'r1',
  kind: 'vpn.openvpn.start',
  args: {
    operationId: 'a'.repeat(64),
    approvalId: approvalId(at),
    label: `com.veskbrell.vpn.openvpn.${'b'.repeat(16)}`,
    program: '/usr/sbin/openvpn',
    configPath: '/home/me/office.conf',
    managementPasswordFile: '/tmp/p',
    programSha256: 'c'.repeat(64),
    configSha256: 'd'.repeat(64),
    managementPort: 5_000,
    programArguments: ['--x'],
  },
});

test('a VPN becomes a service only for a connection that was approved within the hour', async () => {
  const hour = 60 * 60_000;
  const held = { now: 10 * hour };
  const noted: unknown[] = [];
  const gate = createVpnStartGate({
    log: recordingLog(),
    now: () => held.now,
    noteDaemon: daemon => noted.push(daemon),
    vpnDaemon: { available: () => true, start: async () => ({ loaded: true }) },
  });
  const start = async (params: unknown) => {
    const answer = (await gate.answerVpnDaemonStart(params, undefined!)) as HostResponseV1 | null;
    return answer === null ? null : answer.ok || answer.code;
  };
  assert.equal(await start(request(1)), 'app_state_conflict');
  gate.noteVpnConnectApproved(approvalId(1), held.now);
  held.now += 59 * 60_000;
  assert.equal(await start(request(1)), true);
  assert.deepEqual(noted, [{ label: `com.veskbrell.vpn.openvpn.${'b'.repeat(16)}`, profile: 'office' }]);
  held.now += 2 * 60_000;
  assert.equal(await start(request(1)), 'app_state_conflict');
  gate.noteVpnConnectApproved(approvalId(2), held.now - 7 * 24 * hour);
  assert.equal(await start(request(2)), 'app_state_conflict', 'approved last week, and told again');
  for (let at = 3; at < 68; at++) gate.noteVpnConnectApproved(approvalId(at), held.now);
  assert.deepEqual([await start(request(3)), await start(request(4))], ['app_state_conflict', true]);
  gate.forgetApprovals();
  assert.equal(await start(request(4)), 'app_state_conflict', 'another account never approved it');

  const { args } = request(4);
  assert.equal(await start({ ...request(4), args: { ...args, program: '/usr/../x' } }), 'app_invalid_input');
  assert.equal(await start({ ...request(4), args: { ...args, more: 1 } }), 'app_invalid_input');
  assert.equal(await start({ ...request(4), requestId: 'a b' }), null);
});

test('who signs in next has approved no VPN', async t => {
  // Only there it becomes a service.
  const real = Object.getOwnPropertyDescriptor(process, 'platform')!;
  Object.defineProperty(process, 'platform', { ...real, value: 'darwin' });
  const administrator = { runAdministratorScript: async () => ({ code: 1, stdout: '' }) } as never;
  const desk = await boundDesk(t, { administrator }).finally(() => Object.defineProperty(process, 'platform', real));
  const { connection, intake } = desk.runner;
  const isApproved = async () => {
    const answer = await desk.services.requests.answer(connection, 'host.request', request(1));
    return (answer as HostResponseV1).ok;
  };
  const payload = { approvalId: approvalId(1), kind: 'vpn_connect', decision: 'approved' };
  intake.take(connection, RUNNER_EVENT_NOTIFICATION, { kind: 'approval.decided', payload });
  assert.equal(await isApproved(), true);
  await desk.services.sessionEnded('logout');
  assert.equal(await isApproved(), false);
});

test('only the three methods for documents that stay here are passed on', async () => {
  const asked: string[] = [];
  const rpc = {
    async request(method: string) {
      asked.push(method);
      if (method.endsWith('query')) throw Object.assign(new Error(), { code: 'device_local_handle_unknown' });
      return { refId: 1 };
    },
  };
  const request = createDeviceLocalRequests({ current: () => ({ rpc }) as unknown as RunnerConnection }, 1);
  assert.deepEqual(await request('documents.localHandle.register', {}), { ok: true, value: { refId: 1 } });
  assert.equal(codeOf(await request('documents.localHandle.query', {})), 'device_local_handle_unknown');
  assert.equal(codeOf(await request('files.read', {})), 'device_local_method_invalid');
  assert.equal(asked.length, 2);
  const alone = createDeviceLocalRequests({ current: () => null }, 1);
  assert.equal(codeOf(await alone('documents.localHandle.revoke', {})), 'runner_unavailable');
});
