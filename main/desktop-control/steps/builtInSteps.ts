/** The kinds of step that the executor does by itself, with the companion and the shell. */
import { pause } from '../../../shared/clock.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { sha256Hex } from '../../device-node/keys/coreDeviceSignatures.ts';
import { recordOf } from '../companion/answers.ts';
import { ONLY_LOOKS } from '../companion/computerGate.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import type { DesktopFeature } from '../screen/desktopControlPlatform.ts';
import { DESKTOP_HIT_ZOOM_LIMITS, desktopImageCodec, greyThumb, thumbDiff } from '../screen/desktopHitZoom.ts';
import {
  chooseDesktopMenu,
  type DesktopDc16Operations,
  dragOnDesktop,
  goToFolderInDialog,
  listDesktopWindows,
  operateDesktopWindow,
  waitOnDesktop,
} from '../step-kinds/desktopWindowWaitDrag.ts';
import { capture } from './capture.ts';
import {
  DESKTOP_CONTROL_APP_ACTIVATION_TIMEOUT_MS,
  frontmost,
  frontmostOrNull,
  reactivateRecentApp,
  requireInput,
  resolveApp,
  waitForFrontmost,
} from './focusGuard.ts';
import { afterInput, answered, type Injection, inputStep, observeMerged, sentInput } from './inputStep.ts';
import { observeScreen, settleForObservation } from './observation.ts';
import type { DesktopObserveAfterV1 } from './observeAfter.ts';
import { type Step, tellPresenter } from './step.ts';
import type { StepStores } from './stepStores.ts';
import { displayIdOf, type PointTarget, placeOf } from './targets.ts';
import { safeDesktopUrl } from './webAddress.ts';

/** In the order in which a claim names them. */
export const DESKTOP_CONTROL_CAPABILITIES = [
  'desktop.observe_screen',
  'desktop.click',
  'desktop.type',
  'desktop.key',
  'desktop.scroll',
  'desktop.open_app',
  'desktop.open_url',
  'desktop.clipboard_read',
  'desktop.clipboard_write',
] as const;
type BuiltIn = (typeof DESKTOP_CONTROL_CAPABILITIES)[number];

/** These need the companion, or the system's own way to open apps. */
const OF_MACOS: ReadonlySet<string> = new Set([
  'desktop.click',
  'desktop.type',
  'desktop.key',
  'desktop.scroll',
  'desktop.open_app',
] satisfies BuiltIn[]);

export const builtInCapabilities = (platform: string): string[] =>
  DESKTOP_CONTROL_CAPABILITIES.filter(capability => platform === 'darwin' || !OF_MACOS.has(capability));
export const isBuiltIn = (capability: string): boolean =>
  DESKTOP_CONTROL_CAPABILITIES.some(known => known === capability);

export interface BuiltInStep {
  step: Step;
  stores: StepStores;
  observeAfter: DesktopObserveAfterV1 | null;
  /** Keeps bytes at Core for the receipt. */
  attach(purpose: string, mimeType: string, bytes: Uint8Array): Promise<string>;
}

/** Some capabilities stand for several kinds of work, and the person reads which one it is. */
export function kindOfWork(capability: string, params: JsonRecord): string {
  switch (capability as BuiltIn) {
    case 'desktop.observe_screen':
      return isRecord(params['wait']) ? 'desktop.wait' : capability;
    case 'desktop.open_app':
      return isRecord(params['window']) ? 'desktop.window' : capability;
    case 'desktop.click':
      if (isRecord(params['drag'])) return 'desktop.drag';
      return recordOf(params['target'])['kind'] === 'menu' ? 'desktop.menu' : capability;
    case 'desktop.type':
      return params['fileDialog'] === true ? 'desktop.file_dialog' : capability;
    default:
      return capability;
  }
}

export function runBuiltIn(of: BuiltInStep): Promise<void> {
  const { step, stores, observeAfter } = of;
  switch (kindOfWork(step.capability, step.params)) {
    case 'desktop.observe_screen':
    case 'desktop.wait':
      return observationStep(of);
    case 'desktop.open_app':
      return openAppStep(of);
    case 'desktop.window':
      return windowStep(of);
    case 'desktop.open_url':
      return openUrlStep(of);
    case 'desktop.clipboard_read':
      return readClipboardStep(of);
    case 'desktop.clipboard_write':
      return writeClipboardStep(of);
    case 'desktop.drag':
      return inputStep(step, stores, null, dragOf);
    case 'desktop.menu':
      return inputStep(step, stores, null, menuOf);
    case 'desktop.file_dialog':
      return inputStep(step, stores, null, fileDialogOf);
    default:
      return inputStep(step, stores, observeAfter);
  }
}

/** What windows, waits, drags, menus and dialogs are done with. */
function operationsOf(step: Step): DesktopDc16Operations {
  const { platform, clock } = step;
  return {
    supports: feature => platform.input.supports(feature as DesktopFeature),
    helper(method, params) {
      const told = platform.input.desktopHelper(method, params);
      return ONLY_LOOKS.has(method) ? told : answered(told);
    },
    checkpoint: step.checkpoint,
    isSelf: app => platform.isSelfApp({ ...app, name: null }),
    accessibility: platform.input.accessibility,
    frontmost: () => frontmost(step),
    async glance(displayId) {
      const { bytes, mimeType } = await capture(step, displayId);
      const picture = desktopImageCodec()?.decode(bytes, mimeType);
      return picture ? greyThumb(picture, { x: 0, y: 0, ...picture }) : null;
    },
    hasChanged: (before, after) => thumbDiff(before, after) >= DESKTOP_HIT_ZOOM_LIMITS.changedDiff,
    now: () => performance.now(),
    wait: ms => pause(clock, ms),
  };
}

async function observationStep({ step, stores }: BuiltInStep): Promise<void> {
  const { params, evidence } = step;
  const { include, wait } = params;
  if (Array.isArray(include) && include.includes('windows')) {
    evidence['windows'] = await listDesktopWindows(operationsOf(step));
  } else if (isRecord(wait)) {
    await reactivateRecentApp(step);
    evidence['wait'] = await waitOnDesktop(operationsOf(step), wait, displayIdOf(params));
  } else return observeScreen(step, stores);
  evidence['outcomeCode'] = 'desktop_screen_observed';
}

async function openAppStep({ step, stores, observeAfter }: BuiltInStep): Promise<void> {
  const { params, evidence, platform } = step;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const [appName, bundleId] = [text(params['appName']), text(params['bundleId'])];
  const { app, candidateCount } = await resolveApp(step, appName || bundleId, bundleId);
  if (platform.isSelfApp({ pid: null, bundleId: app.bundleId, name: null })) {
    throw new DesktopControlError('desktop_target_app_not_frontmost', 'VeskBrell itself is not operated.');
  }
  // Nobody could tell whether it came to the front, and Core would have it opened again.
  await frontmost(step);
  step.checkpoint();
  step.begin();
  await platform.openApp({ appName: app.name ?? appName, bundleId: app.bundleId });
  const startedAt = performance.now();
  const { matched, app: front } = await waitForFrontmost(
    step,
    { bundleIds: [app.bundleId] },
    DESKTOP_CONTROL_APP_ACTIVATION_TIMEOUT_MS,
  );
  Object.assign(evidence, {
    frontmostApp: { bundleId: front.bundleId, name: front.name },
    resolvedApp: app,
    appCandidateCount: candidateCount,
  });
  if (!matched) {
    const name = app.name ?? app.bundleId;
    throw new DesktopControlError('desktop_target_app_not_frontmost', `"${name}" was opened, but is not in front.`);
  }
  evidence['outcomeCode'] = 'desktop_app_opened';
  const shown = app.name ?? front.name;
  if (shown) tellPresenter(step, overlay => overlay.appKnown(shown));
  step.acted();
  await observeDone(step, stores, observeAfter, startedAt);
}

async function openUrlStep({ step, stores, observeAfter }: BuiltInStep): Promise<void> {
  const url = safeDesktopUrl(step.params['url']);
  step.checkpoint();
  step.begin();
  await step.platform.openExternal(url.href);
  const openedAt = performance.now();
  step.evidence['outcomeCode'] = 'desktop_url_opened';
  step.acted();
  await observeDone(step, stores, observeAfter, openedAt);
}

async function observeDone(step: Step, stores: StepStores, after: DesktopObserveAfterV1 | null, endedAt: number) {
  if (!after) return;
  await afterInput(step, async () => {
    await settleForObservation(step, after.settleMaxMs, endedAt);
    if (step.isCutShort()) return;
    await observeMerged(step, stores, after, null);
    const front = step.evidence['frontmostApp'] ? null : await frontmostOrNull(step);
    if (front) step.evidence['frontmostApp'] = { bundleId: front.bundleId, name: front.name };
  });
}

const CLIPBOARD_MAX_BYTES = 1024 * 1024;

async function readClipboardStep({ step, attach }: BuiltInStep): Promise<void> {
  const bytes = new TextEncoder().encode(await step.platform.readClipboardText());
  if (bytes.byteLength > CLIPBOARD_MAX_BYTES) {
    throw new DesktopControlError('desktop_clipboard_too_large', 'The clipboard holds more than 1 MiB of text.');
  }
  step.checkpoint();
  // The text leaves as an attachment alone; an empty one has nothing to attach.
  const clipboardAttachmentId = bytes.byteLength === 0 ? null : await attach('clipboard_text', 'text/plain', bytes);
  Object.assign(step.evidence, { clipboardAttachmentId, outcomeCode: 'desktop_clipboard_read' });
}

async function writeClipboardStep({ step }: BuiltInStep): Promise<void> {
  const { text } = step.params;
  if (typeof text !== 'string' || text.length > CLIPBOARD_MAX_BYTES) {
    throw new DesktopControlError('desktop_control_params_invalid', 'The text for the clipboard is invalid.');
  }
  step.checkpoint();
  step.begin();
  await step.platform.writeClipboardText(text);
  const textBytes = new TextEncoder().encode(text).byteLength;
  Object.assign(step.evidence, { textBytes, textSha256: sha256Hex(text), outcomeCode: 'desktop_clipboard_written' });
  step.acted();
}

function dragOf(step: Step): Injection {
  const { platform, params } = step;
  const drag = recordOf(params['drag']);
  const [at, to] = [params['target'], drag['to'] ?? drag].map(
    end => placeOf(platform, { kind: 'point', ...recordOf(end) }), // assumed, and so is `menuPath` in the evidence
  ) as [PointTarget, PointTarget];
  const global = ({ globalX: x, globalY: y }: PointTarget) => ({ x, y });
  return {
    kind: 'mouse',
    at,
    to,
    isUnchecked: true,
    outcomeCode: 'desktop_dragged',
    inject: send => send(() => dragOnDesktop(operationsOf(step), global(at), global(to))),
  };
}

function menuOf(step: Step): Injection {
  const { path } = recordOf(step.params['target']);
  return {
    kind: 'keys',
    at: null,
    isUnchecked: true,
    outcomeCode: 'desktop_menu_chosen',
    async inject(send, { pid }) {
      const pressed = await send(() => chooseDesktopMenu(operationsOf(step), path, pid ?? undefined));
      step.evidence['menuPath'] = pressed;
    },
  };
}

function fileDialogOf(step: Step): Injection {
  return {
    kind: 'keys',
    at: null,
    isUnchecked: true,
    outcomeCode: 'desktop_file_dialog_moved',
    async inject(send) {
      step.evidence['fileDialog'] = await send(() => goToFolderInDialog(operationsOf(step), step.params['text']));
    },
  };
}

async function windowStep({ step, stores }: BuiltInStep): Promise<void> {
  await requireInput(step);
  await stores.flush({ mayLose: false });
  const operate = () => operateDesktopWindow(operationsOf(step), step.params['window']);
  step.evidence['window'] = await sentInput(step, 'mouse', operate);
  step.evidence['outcomeCode'] = 'desktop_window_operated';
  step.acted();
}
