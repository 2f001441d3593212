/** Which scripts a desktop step may run for which application, and what the Local Runner's refusals mean. */
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { int, like } from '../../../shared/reading/values.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';

export const DESKTOP_APP_SCRIPT = 'desktop.app_script';

export const DESKTOP_APP_SCRIPT_NATIVE_APPS = ['notes', 'reminders', 'calendar', 'mail'] as const;
export const DESKTOP_APP_SCRIPT_APPS = [
  'blender',
  'keynote',
  'finder',
  'music',
  ...DESKTOP_APP_SCRIPT_NATIVE_APPS,
] as const;
type App = (typeof DESKTOP_APP_SCRIPT_APPS)[number];

const languagesOf = (app: App): readonly string[] => (app === 'blender' ? ['python'] : ['applescript', 'jxa']);

export const DESKTOP_APP_SCRIPT_LIMITS = {
  scriptChars: 32_768,
  minTimeoutMs: 1000,
  blenderMaxTimeoutMs: 600_000,
  osascriptMaxTimeoutMs: 120_000,
  /** So much longer may the Runner take. */
  marginMs: 30_000,
  attachments: 4,
  attachmentBytes: 5 * 1024 * 1024,
  outputs: 64,
  tailBytes: 4096,
  durationMs: 600_000,
} as const;

export interface DesktopAppScriptParams extends JsonRecord {
  app: App;
  language: string;
  script: string;
  timeoutMs: number;
  cwd?: string;
  outputFolder?: string;
  blender?: JsonRecord;
  taskRunId?: string;
}

const KEYS = [
  'action',
  'intentLabel',
  'app',
  'language',
  'script',
  'timeoutMs',
  'cwd',
  'outputFolder',
  'blender',
] as const;

/** Below the home, and nowhere else. */
const isHomeFolder = (value: unknown): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  [...value].length <= 512 &&
  !/[\u0000-\u001f\u007f\\]|^[/~]|\/\//.test(value) &&
  !value.split('/').some(segment => segment === '.' || segment === '..');

const readTaskRunId = like(/^[A-Za-z0-9_.:-]{1,128}$/);

export function parseDesktopAppScriptParams(params: unknown, commandId: unknown): DesktopAppScriptParams {
  const given: JsonRecord = isRecord(params) ? params : {};
  const invalid = (message: string) => new DesktopControlError('desktop_control_params_invalid', message);
  if (own(given, 'action') !== DESKTOP_APP_SCRIPT) throw invalid('Not a desktop.app_script step.');
  if (!Object.keys(given).every(key => KEYS.some(known => known === key))) {
    throw invalid('The app script step has unknown parameters.');
  }
  const app = DESKTOP_APP_SCRIPT_APPS.find(known => known === own(given, 'app'));
  if (!app) throw invalid('The app is not allow-listed.');
  const language = languagesOf(app).find(known => known === own(given, 'language'));
  if (!language) throw invalid('The language does not fit the app.');
  const { scriptChars, minTimeoutMs, blenderMaxTimeoutMs, osascriptMaxTimeoutMs } = DESKTOP_APP_SCRIPT_LIMITS;
  const script = own(given, 'script');
  if (typeof script !== 'string' || script.trim() === '' || script.length > scriptChars || script.includes('\0')) {
    throw invalid('The script is empty or too long.');
  }
  const isBlender = app === 'blender';
  const timeoutMs = int(minTimeoutMs, isBlender ? blenderMaxTimeoutMs : osascriptMaxTimeoutMs)(own(given, 'timeoutMs'));
  if (timeoutMs === undefined) throw invalid('The timeout is out of range.');
  const read: DesktopAppScriptParams = { app, language, script, timeoutMs };
  for (const key of ['cwd', 'outputFolder'] as const) {
    const folder = own(given, key);
    if (folder === undefined) continue;
    if (!isBlender || !isHomeFolder(folder)) throw invalid(`${key} is not a valid home folder.`);
    read[key] = folder;
  }
  const blender = own(given, 'blender');
  if (blender !== undefined) {
    if (!isBlender || !isRecord(blender)) throw invalid('blender options are only for Blender.');
    read.blender = { ...blender };
  }
  const taskRunId = readTaskRunId(commandId);
  return { ...read, ...(taskRunId !== undefined && { taskRunId }) };
}

const readReason = like(/^[a-z0-9_]{1,64}$/);

/** Why the Runner refused a script, in its own word. */
export function desktopAppScriptRunnerReason(error: unknown): string | null {
  let held: unknown = error;
  for (const key of ['data', 'details', 'reason'])
    held = isRecord(held) || held instanceof Error ? Reflect.get(held, key) : null;
  return readReason(held) ?? null;
}

const RUNNER_REFUSAL_REASONS = ['other_app_not_allowed', 'shell_not_allowed', 'objc_bridge_not_allowed'];
/** What the Runner does not know at all. */
const OUTDATED_CODES = [
  'rpc_method_not_found',
  'runner_method_unsupported',
  'method_not_found',
  'socket_method_unknown',
];
/** The script was on its way: nobody knows whether it ran. */
const UNKNOWN_OUTCOME_CODES = ['runner_disconnected', 'runner_request_timeout'];
const PLAIN: Readonly<Record<string, readonly [code: string, message: string]>> = {
  sandbox_unavailable: ['sandbox_unavailable', 'The Local Runner sandbox is unavailable, so the script did not run.'],
  app_script_disabled: [
    'disabled',
    "App scripts are turned off in this computer's Local Runner settings; nothing ran.",
  ],
  app_script_program_missing: ['program_missing', 'Blender is not installed on this computer; nothing ran.'],
};

export function desktopAppScriptRunnerError(
  code: string,
  reason: string | null = null,
  app: string | null = null,
): DesktopControlError {
  const failed = (name: string, message: string) => new DesktopControlError(`desktop_app_script_${name}`, message);
  if (code === 'app_script_invalid') {
    // It was started before this application learned the app, and kept running.
    if (reason === 'app_not_allowed' && DESKTOP_APP_SCRIPT_APPS.some(known => known === app)) {
      return failed(
        'runner_outdated',
        "This computer's Local Runner is older than VeskBrell and does not know this app yet; restart VeskBrell. Nothing ran.",
      );
    }
    if (reason !== null && RUNNER_REFUSAL_REASONS.includes(reason)) {
      return failed(reason, `The Local Runner refused the script (${reason}); nothing ran.`);
    }
  }
  if (Object.hasOwn(PLAIN, code)) return failed(...PLAIN[code]!);
  if (OUTDATED_CODES.includes(code)) {
    return failed(
      'runner_outdated',
      "This computer's Local Runner is too old for app scripts; update VeskBrell. Nothing ran.",
    );
  }
  if (UNKNOWN_OUTCOME_CODES.includes(code)) {
    return failed('outcome_unknown', `The Local Runner did not say how the script ended (${code}).`);
  }
  if (code.startsWith('runner_')) {
    return failed('runner_unavailable', 'The Local Runner is not available, so the script did not run.');
  }
  return failed('refused', `The Local Runner refused the script (${code.slice(0, 64)}).`);
}
