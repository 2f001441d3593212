/** The steps that the assistant proposes in a browser or on the desktop, in the one vocabulary that the policy judges. */
import { compact, fold, isFilled, listOf, payload, recordOf, vocabulary } from '../../../shared/reading/loose.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { actionTruth } from '../../truths.ts';
import { type HighRiskGate, normalizeSharedHighRiskAutomationGateContract } from './highRiskGate.ts';

const VESK_USE_EXECUTION_SURFACES = ['preview_browser', 'browser_cloud', 'browser_extension', 'desktop_local'] as const;
export type VeskUseExecutionSurface = (typeof VESK_USE_EXECUTION_SURFACES)[number];

const surface = vocabulary({
  preview_browser: 'preview browser_preview browser_panel',
  browser_cloud: 'cloud_browser runtime_browser',
  browser_extension: 'extension chrome_extension browser_ext',
  desktop_local: 'local_desktop desktop',
} satisfies Record<VeskUseExecutionSurface, string>);
/** Where an action runs; absent for a word that is not known. */
export const normalizeVeskUseExecutionSurface = (value: unknown): VeskUseExecutionSurface | undefined => surface(value);

const ALIASES = {
  navigate: 'goto go_to open_url open_page visit browser_navigate browser_open_url browser_open',
  back: 'go_back',
  forward: 'go_forward',
  reload: 'refresh',
  click: 'tap press_mouse mouse_click click_mouse browser_click',
  double_click: 'doubleclick dblclick',
  scroll: 'wheel mouse_scroll desktop_scroll browser_scroll',
  type: 'type_text keyboard_type input fill browser_type',
  select: 'choose browser_select',
  focus: 'browser_focus',
  hover: '',
  check: 'checkbox_on browser_check',
  uncheck: 'checkbox_off browser_uncheck',
  wait: 'pause browser_wait_for',
  keypress: 'key_press press browser_keypress',
  drag: '',
  move: 'mouse_move mouse mousemove',
  screenshot:
    'screen_capture screen_shot desktop_screen_capture desktop_screenshot capture browser_snapshot browser_screenshot page_screenshot inspect_page',
  screen_info: 'display_info desktop_screen_info',
  evaluate: 'eval js javascript',
  extract: 'read dom_read browser_dom_read',
  focus_tab: 'browser_focus_tab',
  close_session: 'close_browser_session browser_close_session browser_close',
  open_app: 'app_open desktop_app_open desktop_open_app computer_open_app launch_app',
  activate_app: 'focus_app app_focus',
  quit_app: 'close_app',
  app_status: '',
  list_apps: 'app_list desktop_app_list',
  list_windows: 'window_list desktop_window_list',
  focus_window: 'window_focus desktop_window_focus',
  clipboard_read: 'read_clipboard',
  selection_read: 'selected_text_read read_selection selected_text',
  clipboard_write: 'write_clipboard',
  notification_send: 'send_notification notify',
  media_control: 'music_control music_shuffle_play apple_music_control',
  record_screen: 'start_recording',
  stop_recording: '',
} as const;
export type VeskUseActionKind = keyof typeof ALIASES;

/** Every accepted name of an action, with its kind. */
export const ACTION_KIND_ALIASES: ReadonlyMap<string, VeskUseActionKind> = new Map(
  (Object.entries(ALIASES) as [VeskUseActionKind, string][]).flatMap(([kind, aliases]) =>
    [kind, ...aliases.split(' ').filter(Boolean)].map(name => [name, kind] as const),
  ),
);

/** A record, also as JSON text; anything else is an empty one. */
export const readPayloadRecord = (value: unknown): JsonRecord => payload(value) ?? {};

export interface VeskUseAction extends JsonRecord {
  kind: VeskUseActionKind;
  /** A step with grave effects. */
  sensitive: boolean;
  highRiskGate?: HighRiskGate;
}

const KIND_KEYS = ['kind', 'action', 'actionKind', 'action_kind', 'toolName', 'tool_name', 'tool', 'type', 'name'];
const ARGUMENT_KEYS = ['arguments', 'args', 'input', 'parameters', 'params'];

const kindIn = (step: JsonRecord): VeskUseActionKind | undefined =>
  KIND_KEYS.map(key => ACTION_KIND_ALIASES.get(fold(own(step, key)))).find(kind => kind !== undefined);

/** One proposed step with all its own fields, also as a tool call; null when it names no known kind of action. */
export function normalizeVeskUseAction(value: unknown): VeskUseAction | null {
  if (!isRecord(value)) return null;
  const call = recordOf(own(value, 'function'));
  const given = [value, call].flatMap(one => ARGUMENT_KEYS.map(key => readPayloadRecord(own(one, key)))).find(isFilled);
  const step = { ...call, ...given, ...value };
  const kind = kindIn(value) ?? kindIn(call) ?? (given && kindIn(given));
  if (kind === undefined) return null;
  const sources = [value, call, given ?? {}];
  const isSensitive = sources.some(one =>
    ['sensitive', 'isSensitive', 'is_sensitive'].some(key => actionTruth(own(one, key))),
  );
  const gate = sources.map(one => own(one, 'highRiskGate') ?? own(one, 'high_risk_gate')).find(isFilled);
  return compact({
    ...step,
    kind,
    sensitive: isSensitive,
    highRiskGate: normalizeSharedHighRiskAutomationGateContract(gate),
  }) as VeskUseAction;
}

export interface VeskUseActionBatch {
  surface: VeskUseExecutionSurface;
  phase: 'execute';
  actions: VeskUseAction[];
  requiresObservationAfter: true;
}

const readActions = listOf(normalizeVeskUseAction);

/** A list of steps, a record that holds one, or a single step. */
export function normalizeVeskUseActionBatch(
  value: unknown,
  fallbackSurface: VeskUseExecutionSurface = 'browser_cloud',
): VeskUseActionBatch {
  const holder = recordOf(value);
  const lists = [value, ...['actions', 'toolCalls', 'tool_calls'].map(key => own(holder, key))];
  const actions = readActions(lists.find(Array.isArray));
  const asOne = actions.length === 0 ? normalizeVeskUseAction(value) : null;
  return {
    surface: surface(own(holder, 'surface') ?? own(holder, 'executionSurface')) ?? fallbackSurface,
    phase: 'execute',
    actions: asOne ? [asOne] : actions,
    requiresObservationAfter: true,
  };
}

/** Addresses are left out: opening a page changes nothing. So is what is typed or copied, which may speak of anything. */
const CONTENT_KEYS = ['text', 'value', 'message', 'key', 'keys'];
const WRITES: ReadonlySet<string> = new Set<VeskUseActionKind>(['type', 'clipboard_write']);
const READ_KEYS =
  'target label element text value description title name ariaLabel placeholder summary reason message button field option key keys'.split(
    ' ',
  );

/** What a person would read of the step, on a line of its own. */
export function actionText(action: VeskUseAction): string {
  const read = WRITES.has(action.kind) ? READ_KEYS.filter(key => !CONTENT_KEYS.includes(key)) : READ_KEYS;
  const texts = read.flatMap(key => {
    const value = own(action, key);
    return isRecord(value) ? READ_KEYS.map(inner => own(value, inner)) : [value];
  });
  return [`\n${fold(action.kind).replaceAll('_', ' ')}`, ...texts.filter(text => typeof text === 'string')]
    .join(' ')
    .toLowerCase();
}
