/** What Core says of a command that a desktop step runs, read as strictly as it was confirmed. */
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import { either, exact, isRecord, type JsonRecord, own, type Read, type Reader } from '../../../shared/reading/read.ts';
import { byteLength, int, is, like } from '../../../shared/reading/values.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';

export const DESKTOP_RUN_COMMAND = 'desktop.run_command';

export const DESKTOP_COMMAND_LIMITS = {
  commandBytes: 8192,
  minTimeoutMs: 1000,
  maxTimeoutMs: 120_000,
  cwdPathBytes: 1024,
  /** Of each output, while the command runs. */
  captureTailBytes: 8192,
  /** Of each output, in the receipt. */
  receiptTailBytes: 4096,
  killGraceMs: 3000,
  checkpointMs: 500,
} as const;

/** Below a base folder; the empty path is the base itself. */
export function relativePathValid(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  if (value === '') return true;
  if (byteLength(value) > DESKTOP_COMMAND_LIMITS.cwdPathBytes || /[\u0000-\u001f\u007f\\]|^~/.test(value)) return false;
  return value.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..');
}

const path: Reader<string> = value => (relativePathValid(value) ? value : undefined);
const readCwd = either(
  exact({ base: is('home'), path }),
  exact({ base: is('project'), projectId: like(ID_FORMS.projectId), path }),
);
export type DesktopCommandCwd = Read<typeof readCwd>;
const readTimeout = int(DESKTOP_COMMAND_LIMITS.minTimeoutMs, DESKTOP_COMMAND_LIMITS.maxTimeoutMs);

export interface DesktopCommandParams {
  command: string;
  timeoutMs: number;
  cwd: DesktopCommandCwd;
  network?: boolean;
}

const isCommandLine = (value: unknown): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  value === value.trim() &&
  !/[\u0000-\u0008\u000b-\u001f\u007f]/.test(value) &&
  byteLength(value) <= DESKTOP_COMMAND_LIMITS.commandBytes;

export function parseDesktopCommandParams(params: unknown): DesktopCommandParams {
  const given: JsonRecord = isRecord(params) ? params : {};
  const invalid = (message: string) => new DesktopControlError('desktop_control_params_invalid', message);
  if (own(given, 'action') !== DESKTOP_RUN_COMMAND) throw invalid('Not a desktop.run_command step.');
  const command = own(given, 'command');
  if (!isCommandLine(command)) throw invalid('The command is not a single trimmed line.');
  const timeoutMs = readTimeout(own(given, 'timeoutMs'));
  if (timeoutMs === undefined) throw invalid('The command timeout must be 1 to 120 seconds.');
  const network = own(given, 'network');
  if (network !== undefined && typeof network !== 'boolean') throw invalid('network must be boolean.');
  const cwd = readCwd(own(given, 'cwd'));
  if (!cwd) throw invalid('The working directory is not a valid home or project path.');
  return { command, timeoutMs, cwd, ...(network !== undefined && { network }) };
}
