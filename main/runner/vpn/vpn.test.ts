import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { test } from 'node:test';
import type { VpnDaemonStartArgs } from '../../../core-contracts/runner/hostRequest.ts';
import { createVpnDaemonHost, type VpnDaemonHostOptions } from './vpnDaemonHost.ts';
import { expectedVpnDaemonArguments, vpnDaemonPlist, vpnDaemonRootScript } from './vpnDaemonScript.ts';
import { createVpnStatusReader, parseScutilConnected } from './vpnStatusReader.ts';

const label = `com.veskbrell.vpn.openvpn.${'0'.repeat(16)}`;
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

function request(changed: Partial<VpnDaemonStartArgs> = {}): VpnDaemonStartArgs {
  const args = {
    operationId: 'a'.repeat(64),
    approvalId: `runner_approval_${'b'.repeat(32)}`,
    label,
    program: '/usr/local/sbin/openvpn',
    programSha256: sha256('program'),
    configPath: "/Users/me/it's & mine.OVPN",
    configSha256: sha256('profile'),
    managementPort: 7_505,
    managementPasswordFile: `/Users/me/runner/vpn/${label}.pw`,
    ...changed,
  };
  return { ...args, programArguments: changed.programArguments ?? expectedVpnDaemonArguments(args) };
}

/** A disk on which root owns everything but the person's own files. */
function setUp(answer = { code: 0 as number | null, stdout: 'VESK_VPN:loaded\n' }) {
  const asked: string[] = [];
  const modes: Record<string, number> = {};
  const files = {
    realpathSync: (path: string) => path.replace('/usr/local/', '/opt/'),
    statSync: (path: string) =>
      ({ uid: 0, mode: modes[path] ?? 0o755, size: 7, isFile: () => /openvpn$|\.OVPN/.test(path) }) as Stats,
    readFileSync: (path: string) => Buffer.from(path.endsWith('openvpn') ? 'program' : 'profile'),
  } as unknown as NonNullable<VpnDaemonHostOptions['files']>;
  const host = createVpnDaemonHost({
    files,
    platform: 'darwin',
    administrator: {
      async runAdministratorScript(script) {
        asked.push(script);
        return answer;
      },
    },
  });
  return { host, asked, modes, answer };
}

test('one approved connection is asked for once, and only as it was looked at', async () => {
  const { host, asked, modes } = setUp();
  const both = await Promise.all([host.start(request()), host.start(request())]);
  assert.deepEqual(both, [{ loaded: true }, { loaded: true }]);
  assert.equal(asked.length, 1);
  assert.ok(asked[0]?.includes("'/opt/sbin/openvpn'"));
  const cases: [Partial<VpnDaemonStartArgs>, string][] = [
    [{ managementPort: 7_506 }, 'input_changed'],
    [
      { operationId: 'c'.repeat(64), programArguments: ['--config', '/x.ovpn', '--up', '/bin/sh'] },
      'program_untrusted',
    ],
    [{ operationId: 'd'.repeat(64), managementPasswordFile: `/Users/me/${label}.pw` }, 'program_untrusted'],
    [{ operationId: 'e'.repeat(64), configPath: '/Users/me/a.ovpn.sh' }, 'program_untrusted'],
    [{ operationId: 'f'.repeat(64), configSha256: sha256('else') }, 'input_changed'],
  ];
  for (const [changed, reason] of cases) {
    assert.deepEqual(await host.start(request(changed)), { loaded: false, reason }, JSON.stringify(changed));
  }
  modes['/opt'] = 0o775;
  const open = await host.start(request({ operationId: '1'.repeat(64) }));
  assert.deepEqual(open, { loaded: false, reason: 'program_untrusted' });
  assert.equal(asked.length, 1);
});

test('a cancelled prompt and an unknown outcome are told apart', async () => {
  const { host, answer } = setUp({ code: 1, stdout: '' });
  assert.deepEqual(await host.start(request()), { loaded: false, reason: 'authentication_cancelled' });
  Object.assign(answer, { code: 0, stdout: 'else' });
  const next = await host.start(request({ operationId: 'c'.repeat(64) }));
  assert.deepEqual(next, { loaded: false, reason: 'launchd_refused' });
});

test('the script is one that a shell reads, ends at its first check, and runs the copy that it checked', () => {
  const args = request({ program: "/none'; echo VESK_VPN:loaded; '" });
  const plist = vpnDaemonPlist(args);
  assert.ok(plist.includes(`<string>/private/var/run/veskbrell-vpn/${label}.ovpn</string>`));
  assert.ok(!plist.includes('/Users/me/it'));
  const script = vpnDaemonRootScript(args, plist);
  assert.equal(execFileSync('/bin/sh', ['-c', script]).toString(), 'VESK_VPN:program_untrusted\n');
});

test('the VPNs through which this computer is connected', async () => {
  const list = [
    '* (Connected)      1-2 VPN (com.wireguard.macos) "Office\tEast" [VPN/com.wireguard.macos]',
    '* (Disconnected)   1-3 IPSec "Home" [IPSec]',
    '* (Connected)      1-4 IPSec "Old" [IPSec]',
  ].join('\n');
  const services = [
    { provider: 'wireguard', name: 'Office East' },
    { provider: 'system', name: 'Old' },
  ];
  assert.deepEqual(parseScutilConnected(list), services);
  const states = { [label]: 'state = running' } as Record<string, string>;
  const reader = createVpnStatusReader({
    platform: 'darwin',
    async exec(program, args) {
      if (program.endsWith('scutil')) return { code: 0, stdout: list };
      const state = states[String(args[1]).slice('system/'.length)];
      return { code: state ? 0 : 113, stdout: `\t${state}\n` };
    },
  });
  reader.noteDaemon({ label, profile: '' });
  reader.noteDaemon({ label: 'com.other', profile: 'x' });
  const daemon = { provider: 'openvpn', name: 'OpenVPN' };
  assert.deepEqual((await reader.read()).connected, [...services, daemon]);
  states[label] = 'state = waiting';
  assert.deepEqual((await reader.read()).connected, services);
  delete states[label];
  await reader.read();
  states[label] = 'state = running';
  assert.deepEqual((await reader.read()).connected, services, 'forgotten');
});
