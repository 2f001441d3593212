import {
  processSandboxState,
  SANDBOX_DISABLING_SWITCHES,
  sandboxDisablingSwitch,
} from '../shared/platform/sandboxPolicy.ts';

/** Whether no page of this process has a sandbox. */
export const sandboxDisabledByCommandLine = (
  commandLine: { hasSwitch(name: string): boolean } | null,
  argv: readonly string[],
): boolean =>
  (commandLine !== null && sandboxDisablingSwitch(commandLine) !== null) ||
  SANDBOX_DISABLING_SWITCHES.some(name => argv.includes(`--${name}`));

/** What the system says of one process; null when it says nothing. */
export function processSandboxedFromMetrics(metrics: unknown, pid: number): boolean | null {
  const state = processSandboxState(metrics, pid);
  if (state === 'sandboxed') return true;
  return state === 'unsandboxed' ? false : null;
}
