/** What may be asked of the Runner's command runner. Whatever is not named here never reaches it. */
import { isLocalRootId, isTaskRunId } from '../../../core-contracts/runner/forms.ts';
import { isRecord } from '../../../shared/reading/read.ts';

export interface ProcessRunParams {
  argv: string[];
  purpose: 'user_run' | 'desktop_step';
  wait: true;
  privilegedChatCommands?: true;
  rootId?: string;
  cwd?: string;
  network: true | 'package_registries' | 'off';
  writable?: true;
  timeoutMs?: number;
  outputLimitBytes?: number;
  taskRunId?: string;
  /** From the home on; the empty text is the home itself. */
  homeCwd?: string;
  homeAccess?: 'read' | 'read_write';
}

const HOUR_MS = 3_600_000;
const isGiven = (value: unknown) => value !== undefined && value !== null;
const leadsUp = (path: string, ...names: string[]) => path.split('/').some(name => names.includes(name));
const isFolderBelow = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 1_024 && !value.startsWith('/') && !leadsUp(value, '..');
/** A value that is no number counts as the least. */
const clamped = (value: unknown, min: number, max: number) => {
  const amount = typeof value === 'number' || typeof value === 'string' ? Math.floor(Number(value)) : 0;
  return Math.min(max, Math.max(min, Number.isNaN(amount) ? 0 : amount));
};

export function sanitizeProcessRunInput(input: unknown): ProcessRunParams | null {
  if (!isRecord(input)) return null;
  const { argv, rootId, cwd, purpose, network, taskRunId, homeCwd, homeAccess, timeoutMs, outputLimitBytes } = input;
  const isArgument = (item: unknown) => typeof item === 'string' && item.length <= 8_192 && !item.includes('\0');
  if (!Array.isArray(argv) || argv.length < 1 || argv.length > 64 || !argv.every(isArgument)) return null;
  if (isGiven(rootId) && !isLocalRootId(rootId)) return null;
  if (isGiven(cwd) && !isFolderBelow(cwd)) return null;
  if (purpose !== 'user_run' && purpose !== 'desktop_step') return null;
  const isStep = purpose === 'desktop_step';
  if (isGiven(network) && network !== 'off' && network !== 'package_registries' && !(network === true && isStep)) {
    return null;
  }
  if (isGiven(taskRunId) && !isTaskRunId(taskRunId)) return null;
  const isInFolder = isGiven(rootId) || isGiven(cwd);
  if (isGiven(homeCwd)) {
    if (!isStep || isInFolder || !isFolderBelow(homeCwd) || homeCwd.includes('\0') || leadsUp(homeCwd, '.'))
      return null;
  }
  if (isGiven(homeAccess)) {
    if (!isStep || isInFolder || input['writable'] === true) return null;
    if (homeAccess !== 'read' && homeAccess !== 'read_write') return null;
  }
  const params = {
    argv: [...argv],
    purpose,
    wait: true,
    ...(input['privilegedChatCommands'] === true && { privilegedChatCommands: true }),
    ...(isGiven(rootId) && { rootId }),
    ...(isGiven(cwd) && { cwd }),
    network: network ?? 'off',
    ...(input['writable'] === true && { writable: true }),
    ...(isGiven(timeoutMs) && { timeoutMs: clamped(timeoutMs, 1_000, 8 * HOUR_MS) }),
    ...(isGiven(outputLimitBytes) && { outputLimitBytes: clamped(outputLimitBytes, 1_024, 1024 * 1024) }),
    ...(isGiven(taskRunId) && { taskRunId }),
    ...(isGiven(homeCwd) && { homeCwd }),
    ...(isGiven(homeAccess) && { homeAccess }),
  };
  return params as ProcessRunParams;
}
