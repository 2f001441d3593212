/** Whether a program may be at the controls. What only a person may confirm is refused then, without a question. */
import { AUTOMATION_MARKER_PREFIX, AUTOMATION_MARKERS } from '../platform/processEnvironment.ts';

export type AutomationReason =
  | 'node_inspect_flag'
  | 'remote_debugging_flag'
  | 'automation_switch'
  | 'inspector_active'
  | 'navigator_webdriver'
  | 'test_harness_env';

export interface AutomationContext {
  automated: boolean;
  /** Each once, sorted. */
  reasons: AutomationReason[];
}

export interface AutomationSigns {
  /** Of the process and of the runtime itself. */
  args: readonly string[];
  /** Whether the application's own command line has a switch, also one that code has added. */
  hasSwitch(name: string): boolean;
  inspectorUrl: string | undefined;
  /** What the window's page says of itself. */
  webdriver: boolean;
  env: Readonly<Record<string, string | undefined>>;
}

export const AUTOMATION_SWITCHES = [
  'remote-debugging-port',
  'remote-debugging-pipe',
  'remote-debugging-address',
  'remote-debugging-targets',
  'enable-automation',
  'inspect',
  'inspect-brk',
  'inspect-port',
  'inspect-publish-uid',
  'inspect-wait',
] as const;

const MODE = 'NODE_ENV';
const MARKERS = AUTOMATION_MARKERS.filter(name => name !== MODE);
const SWITCHED_OFF = ['', '0', 'false'];

/** To be asked before each question: a debugger may have come since the last one. */
export function detectAutomationContext(signs: AutomationSigns): AutomationContext {
  const { args, hasSwitch, inspectorUrl, webdriver, env } = signs;
  const reasons = new Set<AutomationReason>();
  for (const argument of args) {
    if (argument.startsWith('--inspect')) reasons.add('node_inspect_flag');
    if (argument.startsWith('--remote-debugging-')) reasons.add('remote_debugging_flag');
    if (argument === '--enable-automation') reasons.add('automation_switch');
  }
  for (const name of AUTOMATION_SWITCHES) if (isSet(hasSwitch, name)) reasons.add(reasonOf(name));
  if (inspectorUrl) reasons.add('inspector_active');
  if (webdriver === true) reasons.add('navigator_webdriver');
  const isMarked =
    MARKERS.some(name => !SWITCHED_OFF.includes(env[name]?.toLowerCase() ?? '')) ||
    env[MODE]?.toLowerCase() === 'test' ||
    Object.keys(env).some(name => name.startsWith(AUTOMATION_MARKER_PREFIX));
  if (isMarked) reasons.add('test_harness_env');
  return { automated: reasons.size > 0, reasons: [...reasons].sort() };
}

function isSet(hasSwitch: AutomationSigns['hasSwitch'], name: string): boolean {
  try {
    return hasSwitch(name);
  } catch {
    return false;
  }
}

function reasonOf(name: (typeof AUTOMATION_SWITCHES)[number]): AutomationReason {
  if (name.startsWith('remote-debugging')) return 'remote_debugging_flag';
  return name === 'enable-automation' ? 'automation_switch' : 'node_inspect_flag';
}
