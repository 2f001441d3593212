/** Through which VPNs this computer is connected. It only looks. */
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { ConnectedVpn } from '../../../window-contract/requests/runner/runnerRuns.ts';
import { runTool } from '../../shared/platform/toolRunner.ts';

const LABEL = /^com\.veskbrell\.vpn\.openvpn\.[0-9a-f]{16}$/;
const CONNECTED = /\(Connected\)\s.*?"([^"\n]{1,128})"\s*\[([^\]\n]{1,128})\]/;
const PROVIDERS = ['tailscale', 'wireguard', 'openvpn'] as const;
const LIMIT = 8;
const NAME_CHARS = 128;

/** Of the system's list of its services. */
export function parseScutilConnected(text: string): ConnectedVpn[] {
  return text
    .split('\n')
    .flatMap((line): ConnectedVpn[] => {
      const [, name, type = ''] = CONNECTED.exec(line) ?? [];
      if (name === undefined) return [];
      const provider = PROVIDERS.find(one => type.toLowerCase().includes(one)) ?? 'system';
      return [{ provider, name: name.replace(/[\u0000-\u001f\u007f]/g, ' ').trim() }];
    })
    .slice(0, LIMIT);
}

export interface VpnStatusReaderOptions {
  platform?: string;
  exec?(program: string, args: readonly string[]): Promise<{ code: number | null; stdout: string }>;
}

/** Its words stay the same whatever the person's language. */
const runSystemTool: NonNullable<VpnStatusReaderOptions['exec']> = (program, args) =>
  runTool(program, args, { extra: { LC_ALL: 'en_US.UTF-8' }, timeoutMs: 3_000, maxOutputBytes: 256 * 1024 });

export function createVpnStatusReader({
  platform = process.platform,
  exec = runSystemTool,
}: VpnStatusReaderOptions = {}) {
  /** Started by this application: launchd alone knows them. */
  const daemons = new BoundedMap<string, string>(LIMIT, { repeated: 'keeps-place' });
  return {
    noteDaemon({ label, profile }: { label: string; profile: string }): void {
      if (LABEL.test(label)) daemons.set(label, profile.slice(0, NAME_CHARS) || 'OpenVPN');
    },
    async read(): Promise<{ connected: ConnectedVpn[] }> {
      if (platform !== 'darwin') return { connected: [] };
      const services = await exec('/usr/sbin/scutil', ['--nc', 'list']);
      const connected = services.code === 0 ? parseScutilConnected(services.stdout) : [];
      for (const [label, name] of [...daemons]) {
        const { code, stdout } = await exec('/bin/launchctl', ['print', `system/${label}`]);
        if (code !== 0) daemons.delete(label);
        else if (/\bstate = running\b/.test(stdout)) connected.push({ provider: 'openvpn', name });
      }
      return { connected };
    },
  };
}
