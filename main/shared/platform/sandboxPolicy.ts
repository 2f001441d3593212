/** What every page of this application runs under. */
export const HARDENED_WEB_PREFERENCES = Object.freeze({
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  nodeIntegrationInSubFrames: false,
  nodeIntegrationInWorker: false,
  webviewTag: false,
  webSecurity: true,
  allowRunningInsecureContent: false,
  navigateOnDragDrop: false,
});

/** Nothing is created: there is no second try without the sandbox. */
export class SandboxPolicyViolation extends Error {
  override name = 'SandboxPolicyViolation';
  readonly code = 'sandbox_policy_violation';
}

/** The preferences with the hardened ones over them. Throws when the caller wishes for a weaker one. */
export function enforceSandboxedWebPreferences<P extends object>(
  preferences: P,
  label: string,
): P & typeof HARDENED_WEB_PREFERENCES {
  const wishes = new Map<string, unknown>(Object.entries(preferences));
  const weaker = Object.entries(HARDENED_WEB_PREFERENCES)
    .filter(([key, value]) => wishes.get(key) !== undefined && wishes.get(key) !== value)
    .map(([key]) => key);
  if (wishes.get('offscreen')) weaker.push('offscreen');
  if (weaker.length > 0) {
    throw new SandboxPolicyViolation(
      `${label}: refused web preferences that weaken the sandbox (${weaker.join(', ')})`,
    );
  }
  return { ...preferences, ...HARDENED_WEB_PREFERENCES };
}

/** Views show what lies below them until their owner gives them a colour. */
export const CHILD_VIEW_DEFAULT_BACKGROUND = '#00000000';

/** The one way to a view: without hardened preferences none is made. */
export function createSandboxedChildView<P extends object, V extends { setBackgroundColor(color: string): void }>(
  create: (preferences: P & typeof HARDENED_WEB_PREFERENCES) => V,
  preferences: P,
  label: string,
): V {
  const view = create(enforceSandboxedWebPreferences(preferences, label));
  view.setBackgroundColor(CHILD_VIEW_DEFAULT_BACKGROUND);
  return view;
}

/** Switches of the command line that take the sandbox from every page. */
export const SANDBOX_DISABLING_SWITCHES = ['no-sandbox'] as const;

/** The first such switch, also one that code added. A command line that cannot be read counts as clean. */
export function sandboxDisablingSwitch(commandLine: { hasSwitch(name: string): boolean }): string | null {
  try {
    return SANDBOX_DISABLING_SWITCHES.find(name => commandLine.hasSwitch(name)) ?? null;
  } catch {
    return null;
  }
}

export type ProcessSandboxState = 'missing' | 'sandboxed' | 'unsandboxed' | 'unreported';

/** What the system says of one process. `metrics` is the platform's list; anything else counts as empty. */
export function processSandboxState(metrics: unknown, pid: number): ProcessSandboxState {
  const entries: unknown[] = Array.isArray(metrics) ? metrics : [];
  const entry = entries.find(
    (it): it is { pid: number; sandboxed?: unknown } =>
      typeof it === 'object' && it !== null && 'pid' in it && it.pid === pid,
  );
  if (!entry) return 'missing';
  if (typeof entry.sandboxed !== 'boolean') return 'unreported';
  return entry.sandboxed ? 'sandboxed' : 'unsandboxed';
}
