/** What an administrator's prompt is asked for: one fixed script, in which no value of the request can change anything. */
import type { VpnDaemonStartArgs } from '../../../core-contracts/runner/hostRequest.ts';
import { shellWord } from '../../shared/platform/shellWord.ts';

/** Cleared at each start of the computer, and the daemons with it. */
export const VPN_DAEMON_PLIST_DIR = '/private/var/run/veskbrell-vpn';
export const VPN_DAEMON_OUTCOME = 'VESK_VPN:';

const placeOf = (label: string, ending: string) => `${VPN_DAEMON_PLIST_DIR}/${label}${ending}`;
/** Of the profile that was checked: the person's own file may change at any moment. */
const checkedProfile = (label: string) => placeOf(label, '.ovpn');

/** The one form of arguments that is run. */
export const expectedVpnDaemonArguments = ({
  configPath,
  managementPort,
  managementPasswordFile,
}: Pick<VpnDaemonStartArgs, 'configPath' | 'managementPort' | 'managementPasswordFile'>): string[] => [
  ...['--config', configPath],
  ...['--management', '127.0.0.1', String(managementPort), managementPasswordFile],
  ...['--management-hold', '--management-query-passwords', '--auth-retry', 'none', '--auth-nocache'],
  ...['--script-security', '1', '--verb', '3'],
];

const ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};
const escaped = (text: string) => text.replace(/[&<>"']/g, character => ESCAPES[character] ?? character);

/** launchd starts it once. `program` is its real path. */
export function vpnDaemonPlist(args: VpnDaemonStartArgs): string {
  const { label, program } = args;
  const words = [program, ...expectedVpnDaemonArguments({ ...args, configPath: checkedProfile(label) })];
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">',
    '<plist version="1.0">',
    '<dict>',
    '  <key>Label</key>',
    `  <string>${escaped(label)}</string>`,
    '  <key>ProgramArguments</key>',
    '  <array>',
    ...words.map(word => `    <string>${escaped(word)}</string>`),
    '  </array>',
    '  <key>RunAtLoad</key>',
    '  <true/>',
    '</dict>',
    '</plist>',
    '',
  ].join('\n');
}

/** A failed step tells its outcome and ends well: only a refused authentication ends with a code. */
export function vpnDaemonRootScript(args: VpnDaemonStartArgs, plist: string): string {
  const { label, program, configPath, programSha256, configSha256 } = args;
  const say = (outcome: string) => `/bin/echo ${VPN_DAEMON_OUTCOME}${outcome}`;
  const orEnd = (outcome: string, cleanUp = '') => `|| { ${cleanUp}${say(outcome)}; exit 0; }`;
  const hasDigest = (file: string, sha256: string) =>
    `vesk_h=$(/usr/bin/shasum -a 256 "$${file}") && [ "\${vesk_h%% *}" = ${shellWord(sha256)} ]`;
  const [copy, list] = [checkedProfile(label), placeOf(label, '.plist')];
  return [
    'umask 022',
    `vesk_p=${shellWord(program)}`,
    `vesk_c=${shellWord(configPath)}`,
    `vesk_k=${shellWord(copy)}`,
    `vesk_d=${shellWord(list)}`,
    `[ -f "$vesk_p" ] && [ "$(/usr/bin/stat -L -f %u "$vesk_p")" = 0 ] ${orEnd('program_untrusted')}`,
    `${hasDigest('vesk_p', programSha256)} ${orEnd('input_changed')}`,
    `/bin/mkdir -p ${VPN_DAEMON_PLIST_DIR} && /usr/sbin/chown root:wheel ${VPN_DAEMON_PLIST_DIR} && ` +
      `/bin/chmod 755 ${VPN_DAEMON_PLIST_DIR} ${orEnd('launchd_refused')}`,
    // Copied first and checked then, so that what runs is what was looked at.
    `/bin/rm -f "$vesk_k" && (umask 077; /bin/cat "$vesk_c" > "$vesk_k") && /usr/sbin/chown root:wheel "$vesk_k" && ` +
      `/bin/chmod 600 "$vesk_k" && ${hasDigest('vesk_k', configSha256)} ` +
      orEnd('input_changed', '/bin/rm -f "$vesk_k"; '),
    `/usr/bin/printf %s ${shellWord(Buffer.from(plist).toString('base64'))} | /usr/bin/base64 -D > "$vesk_d.tmp" && ` +
      '/usr/sbin/chown root:wheel "$vesk_d.tmp" && /bin/chmod 644 "$vesk_d.tmp" && ' +
      `/bin/mv -f "$vesk_d.tmp" "$vesk_d" ${orEnd('launchd_refused')}`,
    `/bin/launchctl bootout system/${label} > /dev/null 2>&1`,
    `/bin/launchctl bootstrap system "$vesk_d" > /dev/null 2>&1 ${orEnd('launchd_refused')}`,
    say('loaded'),
  ].join('; ');
}
