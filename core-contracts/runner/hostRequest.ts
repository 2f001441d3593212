/**
 * What the Runner asks of this application about things that only it has: terminals, its log, windows, bound folders.
 * The forms of a session's and an operation's id, and the defaults and bounds of the arguments, are assumed.
 */
import { defaulted, ifReads, isRecord, or, own, type Read, type Reader, record } from '../../shared/reading/read.ts';
import { bool, int, is, like, object, oneOf, text } from '../../shared/reading/values.ts';
import { folderPath, rootId, workspaceBindingId } from './forms.ts';
import { hostPreviewCaptureArgs } from './hostCapture.ts';

/** Why this application doesn't do it. */
const HOST_RESPONSE_CODES = [
  /** It has no such thing, or not for this account: both read alike. */
  'app_target_not_owned',
  'app_state_conflict',
  'app_invalid_input',
  'app_source_unavailable',
] as const;
export type HostResponseCode = (typeof HOST_RESPONSE_CODES)[number];
export type HostResponseV1 =
  { requestId: string; ok: true; result: unknown } | { requestId: string; ok: false; code: HostResponseCode };

export const LOCAL_RUNNER_V1_HOST_REQUEST_LIMITS = {
  /** Of a terminal's end. */
  tailBytes: 16 * 1024,
  logLimit: 200,
} as const;

const readRequestId = like(/^[A-Za-z0-9_.:-]{1,128}$/);
/** Null when nobody could be answered. */
export const hostRequestIdOf = (value: unknown): string | null =>
  isRecord(value) ? (readRequestId(own(value, 'requestId')) ?? null) : null;

const sessionId = like(/^[A-Za-z0-9_.:-]{1,128}$/);
const operationId = like(/^[A-Za-z0-9_.:-]{1,128}$/);
const { logLimit } = LOCAL_RUNNER_V1_HOST_REQUEST_LIMITS;

/** Of whatever form: left out, it would mean all projects. */
const projectId = ifReads(text(200));

const ARGUMENTS = {
  'terminal.list': record({ projectId }),
  'terminal.tail': record({
    sessionId,
    tailBytes: defaulted(int(1), () => LOCAL_RUNNER_V1_HOST_REQUEST_LIMITS.tailBytes),
    stripAnsi: or(bool, true),
  }),
  'terminal.send': record({
    explicitPanelRequest: or(bool, false),
    input: text(2_001),
    sessionId: ifReads(sessionId),
    projectId,
    waitMs: defaulted(int(0), () => 10_000),
    quietMs: defaulted(int(0), () => 800),
  }),
  'terminal.resume': record({ sessionId }),
  'log.tail': record({
    sinceMs: defaulted(int(0), () => 10 * 60_000),
    level: defaulted(oneOf(['debug', 'info', 'warn', 'error']), () => 'info' as const),
    limit: defaulted(int(1), () => logLimit),
    grep: ifReads(text(200)),
  }),
  'command.privileged.start': object,
  'command.privileged.status': record({ operationId }),
  'command.privileged.cancel': record({ operationId }),
  'binding.reattach': record({ rootId, workspaceBindingId, bindingGeneration: int(1) }),
  'preview.open': record({ rootId, path: folderPath, line: ifReads(int(1)) }),
  'preview.capture': hostPreviewCaptureArgs,
} satisfies Record<string, Reader<unknown>>;

export type HostRequestKind = keyof typeof ARGUMENTS;
export type HostRequestOf<Kind extends HostRequestKind> = {
  requestId: string;
  kind: Kind;
  args: Read<(typeof ARGUMENTS)[Kind]>;
};
export type HostRequest = { [Kind in HostRequestKind]: HostRequestOf<Kind> }[HostRequestKind];

export function sanitizeHostRequest(
  value: unknown,
): { request: HostRequest } | { invalid: true; requestId: string | null } {
  const requestId = hostRequestIdOf(value);
  const { kind, args } = isRecord(value) ? value : {};
  const read = typeof kind === 'string' && Object.hasOwn(ARGUMENTS, kind) ? ARGUMENTS[kind as HostRequestKind] : null;
  const given = read?.(args ?? {});
  if (requestId === null || given === undefined) return { invalid: true, requestId };
  return { request: { requestId, kind, args: given } as HostRequest };
}

const programPath = like(/^\/(?!.*(?:^|\/)\.\.(?:\/|$))[^\0-\x1f\x7f]{1,1023}$/);
const hex64 = like(/^[0-9a-f]{64}$/);
const vpnStart = record({
  operationId: hex64,
  approvalId: like(/^runner_approval_[0-9a-f]{32}$/),
  label: like(/^com\.veskbrell\.vpn\.openvpn\.[0-9a-f]{16}$/),
  program: programPath,
  configPath: programPath,
  managementPasswordFile: programPath,
  programSha256: hex64,
  configSha256: hex64,
  managementPort: int(1024, 65_535),
  programArguments: (value: unknown) =>
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= 24 &&
    value.every(item => typeof item === 'string' && /^[^\0-\x1f\x7f]{1,1024}$/.test(item))
      ? (value as string[])
      : undefined,
});
export type VpnDaemonStartArgs = Read<typeof vpnStart>;
export const VPN_DAEMON_HOST_REQUEST_KIND = 'vpn.openvpn.start';
const VPN_KEYS = 10;

/** Nothing but what is known here goes to the administrator's prompt. */
export function sanitizeVpnDaemonStartRequest(
  value: unknown,
): { requestId: string; args: VpnDaemonStartArgs } | { invalid: true; requestId: string | null } {
  const requestId = hostRequestIdOf(value);
  const request = isRecord(value) ? value : {};
  const args = own(request, 'args');
  const isExact = Object.keys(request).length === 3 && isRecord(args) && Object.keys(args).length === VPN_KEYS;
  const read = isExact && is(VPN_DAEMON_HOST_REQUEST_KIND)(own(request, 'kind')) ? vpnStart(args) : undefined;
  return requestId !== null && read ? { requestId, args: read } : { invalid: true, requestId };
}
