/**
 * Clicks, types, presses keys and scrolls, and looks whether it did anything.
 * The evidence of typing, the distance of a scroll and `hitCheck` are assumed.
 */
import { pause } from '../../../shared/clock.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { sha256Hex } from '../../device-node/keys/coreDeviceSignatures.ts';
import { type DesktopCapture, noteDesktopScreenshotInput } from '../../shared/pictures/desktopScreenshotMask.ts';
import { type AxActionResult, recordOf } from '../companion/answers.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import { UnansweredRequest } from '../companion/nativeComputerHelper.ts';
import { axFailureCode } from '../screen/desktopAxTree.ts';
import {
  DESKTOP_HIT_ZOOM_LIMITS,
  desktopHitVerdict,
  desktopImageCodec,
  type HitFacts,
  hitAtPoint,
  hitElement,
  hitImageFacts,
  isAnother,
  picturesDiffer,
} from '../screen/desktopHitZoom.ts';
import { capture, shoot } from './capture.ts';
import { type FocusGuard, guardInput, ownAppRefusal, refuseOwnWindows, requireInput } from './focusGuard.ts';
import { isShortcut, isSystemShortcut, resolveKeyChord, typingChunks } from './keyChord.ts';
import { settleForObservation, storeObservation } from './observation.ts';
import { DESKTOP_OBSERVE_AFTER_LIMITS, type DesktopObserveAfterV1 } from './observeAfter.ts';
import { DesktopControlAborted, type Step } from './step.ts';
import type { StepStores } from './stepStores.ts';
import { displayIdOf, elementTarget, elementUnsupported, type PointTarget, placeOf, pointTarget } from './targets.ts';

export const DESKTOP_CONTROL_SCROLL_STEP_PX = 100;
/** Longer than the drawn pointer takes, also on a display where its page loads first. */
export const DESKTOP_CONTROL_PRESENTER_INPUT_BOUND_MS = 800;
const MOST_TYPED = 20_000;

/** Ready to be done, once nothing stands in its way. */
export interface Injection {
  kind: Hand;
  /** Where the pointer goes; null for keys and elements. */
  at: PointTarget | null;
  /** Where it lets go of what it drags. */
  to?: PointTarget;
  /** Does not reach the app in front: shortcuts of the system don't. */
  anywhere?: boolean;
  /** No picture can tell whether it worked. */
  isUnchecked?: true;
  outcomeCode: string;
  /** Every single input goes through `send`. */
  inject(send: Send, front: FocusGuard['front']): Promise<void>;
}
type Hand = 'mouse' | 'keys';
/** Does one input once nothing stands in its way. `hand` says what it is done with, where that is not the step's own. */
export type Send = <T>(input: () => Promise<T>, hand?: Hand) => Promise<T>;

const invalid = (message: string) => new DesktopControlError('desktop_control_params_invalid', message);

/** Tells an input that was refused from one of which nobody knows. */
export async function answered<T>(input: Promise<T>): Promise<T> {
  try {
    return await input;
  } catch (error) {
    if (!(error instanceof UnansweredRequest)) throw error;
    throw new DesktopControlError(
      'desktop_input_unconfirmed',
      'The input was sent, but nobody confirmed it. Look at the screen before it is repeated.',
    );
  }
}

async function delivered(input: Promise<boolean>): Promise<void> {
  let isDone: boolean;
  try {
    isDone = await answered(input);
  } catch (error) {
    if (error instanceof DesktopControlError) throw error;
    throw new DesktopControlError('desktop_input_not_delivered', `The input was not delivered: ${messageOf(error)}`);
  }
  if (!isDone) throw new DesktopControlError('desktop_input_not_delivered', 'The input was not delivered.');
}

function injectionOf(step: Step): Injection {
  switch (step.capability) {
    case 'desktop.click':
      return clickOf(step);
    case 'desktop.type':
      return typingOf(step);
    case 'desktop.key':
      return keyOf(step);
    default:
      return scrollOf(step);
  }
}

/** Presses or fills an element itself. False after a clear refusal: only then may its point follow, or it is done twice. */
async function onElement(
  step: Step,
  action: 'ax_press' | 'ax_set_value',
  act: () => Promise<AxActionResult>,
  hasFallback: boolean,
): Promise<boolean> {
  let result: AxActionResult;
  try {
    result = await act();
  } catch (error) {
    if (error instanceof DesktopControlError) throw error;
    throw new DesktopControlError('desktop_element_ax_failed', 'The element did not answer.');
  }
  if (result.ok) {
    step.evidence['elementAction'] = action;
    return true;
  }
  const code = axFailureCode(result.code);
  step.evidence['elementFailure'] = code;
  // What was agreed to has gone from there, and its point alone doesn't tell what lies there now.
  const isGone = code === 'desktop_element_stale' && labelOf(step) === null;
  if (!hasFallback || isGone || code === 'desktop_element_secure_field') {
    throw new DesktopControlError(code, 'The element could not be used.');
  }
  return false;
}

function labelOf({ params }: Step): string | null {
  const { label } = recordOf(params['target']);
  return typeof label === 'string' && label.trim() !== '' ? label : null;
}

/** Between the look at the screen, the person's yes and this input, something else may have come to that place. */
async function mustLieThere(step: Step, at: PointTarget, front: FocusGuard['front']): Promise<void> {
  const label = labelOf(step);
  const lying = label === null ? null : hitAtPoint((await probe(step, at))?.['at'], front);
  if (label === null || !isAnother(lying, label)) return;
  throw new DesktopControlError('desktop_element_stale', 'Something else lies there now. Nothing was pressed.');
}

function clickOf(step: Step): Injection {
  const { platform, params } = step;
  const { input } = platform;
  const { button, clickCount } = params;
  if (button !== undefined && !['left', 'right', 'middle'].includes(String(button))) {
    throw invalid('The mouse button is invalid.');
  }
  if (
    clickCount !== undefined &&
    !(Number.isInteger(clickCount) && Number(clickCount) >= 1 && Number(clickCount) <= 3)
  ) {
    throw invalid('The number of clicks is invalid.');
  }
  const element = elementTarget(platform, params['target']);
  const at = element ? element.fallback : pointTarget(platform, params['target']);
  // An element can only be pressed.
  const pressesElement = element?.axUsable && (button ?? 'left') === 'left' && (clickCount ?? 1) === 1;
  if (!at && !pressesElement) throw elementUnsupported();
  const clickAt = ({ globalX: x, globalY: y }: PointTarget) =>
    input.click({
      x,
      y,
      ...(button !== undefined && { button: String(button) }),
      ...(clickCount !== undefined && { clickCount: Number(clickCount) }),
    });
  return {
    kind: 'mouse',
    at,
    outcomeCode: 'desktop_clicked',
    async inject(send, front) {
      const click = () => send(() => mustLieThere(step, at!, front).then(() => delivered(clickAt(at!))));
      if (!pressesElement) return click();
      const press = () => onElement(step, 'ax_press', () => input.axPress(element.ref), at !== null);
      if (!(await send(press))) await click();
    },
  };
}

function typingOf(step: Step): Injection {
  const { platform, params, evidence } = step;
  const { input } = platform;
  const { text } = params;
  if (typeof text !== 'string' || text === '' || text.length > MOST_TYPED)
    throw invalid('The text to type is invalid.');
  const element = params['target'] === undefined ? null : elementTarget(platform, params['target']);
  const at = element
    ? element.fallback
    : params['target'] === undefined
      ? null
      : pointTarget(platform, params['target']);
  if (element && !at && !element.axUsable) throw elementUnsupported();

  async function type(send: Send, front: FocusGuard['front']) {
    const click = async (to: PointTarget) => {
      await mustLieThere(step, to, front);
      await delivered(input.click({ x: to.globalX, y: to.globalY }));
    };
    if (at) await send(() => click(at), 'mouse');
    await withAsciiInput(step, async () => {
      for (const piece of typingChunks(text as string)) {
        // No key has these letters.
        const pastes = /[^\n\t -~]/.test(piece) && input.supports('paste-text');
        const paste = async () => recordOf(await input.desktopHelper('paste-text', { text: piece }))['ok'] === true;
        await send(() => delivered(pastes ? paste() : input.typeText(piece)));
      }
    });
  }
  return {
    kind: 'keys',
    at,
    outcomeCode: 'desktop_text_typed',
    async inject(send, front) {
      const bytes = new TextEncoder().encode(text);
      // Never the text itself.
      Object.assign(evidence, { textBytes: bytes.byteLength, textSha256: sha256Hex(text) });
      if (!element?.axUsable) return type(send, front);
      const fill = () => onElement(step, 'ax_set_value', () => input.axSetValue(element.ref, text), at !== null);
      if (!(await send(fill))) await type(send, front);
    },
  };
}

function keyOf(step: Step): Injection {
  const { keys } = step.params;
  const chord = resolveKeyChord(Array.isArray(keys) ? keys : []);
  return {
    kind: 'keys',
    at: null,
    anywhere: isSystemShortcut(keys),
    outcomeCode: 'desktop_key_pressed',
    inject: send => withAsciiInput(step, () => send(() => delivered(step.platform.input.pressKey(chord)))),
  };
}

/** By direction and number of steps, or by distances of its own. */
function scrollDistance({ direction, amount = 3, deltaX, deltaY }: JsonRecord): { deltaX: number; deltaY: number } {
  const steps = (value: unknown) =>
    Number.isInteger(value) && Math.abs(value as number) <= 100 ? (value as number) : null;
  const [across, down] = [steps(deltaX ?? 0), steps(deltaY ?? 0)];
  const length = steps(amount);
  const px = DESKTOP_CONTROL_SCROLL_STEP_PX;
  if (direction === undefined && across !== null && down !== null && (across !== 0 || down !== 0)) {
    return { deltaX: across * px, deltaY: down * px };
  }
  const ways: Record<string, [number, number]> = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] };
  const way = Object.hasOwn(ways, String(direction)) ? ways[String(direction)] : undefined;
  if (!way || length === null || length < 1) throw invalid('The scroll distance is invalid.');
  return { deltaX: way[0] * length * px, deltaY: way[1] * length * px };
}

function scrollOf(step: Step): Injection {
  const { platform, params } = step;
  const at = placeOf(platform, params['target']);
  const distance = scrollDistance(params);
  return {
    kind: 'mouse',
    at,
    isUnchecked: true,
    outcomeCode: 'desktop_scrolled',
    inject: send => send(() => delivered(platform.input.scroll({ x: at.globalX, y: at.globalY, ...distance }))),
  };
}

/** Under an input method keys would begin a composition. The person's own one comes back in any case. */
export async function withAsciiInput(step: Step, action: () => Promise<void>): Promise<void> {
  const { input } = step.platform;
  const fail = (code: string, message: string) => new DesktopControlError(code, message);
  if (!input.supports('input-source')) {
    throw fail(
      'desktop_input_source_unsupported',
      'This desktop bridge cannot check the keyboard input source, so it will not type.',
    );
  }
  step.checkpoint();
  const source = await input.ensureAsciiInput().catch(() => {
    throw fail('desktop_input_source_unavailable', 'The keyboard input source could not be read.');
  });
  if (!source.ok) throw fail('desktop_input_source_switch_failed', 'Could not switch to an ABC / U.S. input source.');
  step.evidence['inputSourceSwitched'] = source.switched;
  try {
    await action();
  } finally {
    const isBack =
      !source.switched || !source.previousId || (await input.restoreInputSource(source.previousId).catch(() => false));
    if (!isBack) step.log.warn('Desktop control: the previous keyboard input source could not be restored.');
  }
}

async function glide({ presenter, clock }: Step, { globalX: x, globalY: y }: PointTarget, kind: string): Promise<void> {
  if (!presenter) return;
  const bound = new AbortController();
  const shown = (async () => presenter.beforeInput({ x, y, kind }))().catch(() => {});
  await Promise.race([shown, pause(clock, DESKTOP_CONTROL_PRESENTER_INPUT_BOUND_MS, bound.signal)]);
  bound.abort();
}

/** Before each single input it is asked anew whether anything has changed since it was looked at. */
function sendFor(step: Step, stores: StepStores, guard: FocusGuard, { kind, at, to, anywhere }: Injection): Send {
  const points = [at, to ?? null].filter(one => one !== null);
  let isFirst = true;
  return async (input, hand = kind) => {
    if (isFirst) await stores.flush({ mayLose: false });
    isFirst = false;
    const front = await guard.check();
    for (const { globalX: x, globalY: y } of points) await refuseOwnWindows(step, { x, y });
    if (kind === 'keys' && !anywhere && step.platform.isSelfApp(front)) throw ownAppRefusal();
    return sentInput(step, hand, input);
  };
}

/** Until it has arrived, presses of this kind are not taken for the person's. */
export async function sentInput<T>(step: Step, hand: Hand, input: () => Promise<T>): Promise<T> {
  step.checkpoint();
  step.begin();
  noteDesktopScreenshotInput();
  const arrived = step.presenter?.injecting(hand);
  try {
    return await input();
  } finally {
    arrived?.();
  }
}

type HitMode = 'report' | 'stop' | null;
/** Of what only a later step would show. */
const hitModeOf = ({ params: { hitCheck } }: Step): HitMode =>
  hitCheck === 'stop' || hitCheck === 'report' ? hitCheck : null;

async function probe(step: Step, at: PointTarget | null): Promise<JsonRecord | null> {
  const { input } = step.platform;
  if (!input.supports('ax-focused')) return null;
  const answer = recordOf(await input.axFocused(at ? { x: at.globalX, y: at.globalY } : {}).catch(() => null));
  return answer['status'] === 'ok' ? answer : null;
}

export async function inputStep(
  step: Step,
  stores: StepStores,
  observeAfter: DesktopObserveAfterV1 | null,
  prepare: (step: Step) => Injection = injectionOf,
): Promise<void> {
  const { params, evidence } = step;
  await requireInput(step);
  const injection = prepare(step);
  const { at, kind } = injection;
  const guard = await guardInput(step);
  const displayId = at ? at.displayId : displayIdOf(params);
  const before = await pictureOf(step, stores, 'screenshot_before', displayId);
  const hitMode = injection.isUnchecked ? null : hitModeOf(step);
  const probed = hitMode && (await probe(step, at));
  if (at) {
    evidence['target'] = at.evidence;
    await glide(step, at, step.capability === 'desktop.scroll' ? 'scroll' : kind === 'mouse' ? 'click' : 'type');
  }
  await injection.inject(sendFor(step, stores, guard, injection), guard.front);
  const actionEndedAt = performance.now();
  evidence['outcomeCode'] = injection.outcomeCode;
  step.acted();

  await afterInput(step, async () => {
    await (observeAfter
      ? settleForObservation(step, observeAfter.settleMaxMs, actionEndedAt)
      : pause(step.clock, DESKTOP_OBSERVE_AFTER_LIMITS.settleMinMs));
    if (step.isCutShort()) return;
    const after = await pictureOf(step, stores, 'screenshot_after', displayId);
    if (hitMode) {
      const facts = { before: before.taken, after: after.taken, probed, at, front: guard.front };
      await finishHit(step, hitMode, facts);
    }
    if (observeAfter && !step.isCutShort()) {
      await observeMerged(step, stores, observeAfter, { ...after, displayId: displayId ?? 0 });
    }
  });
}

const MISSED = 'desktop_hit_missed_';

/**
 * What only looks at a finished input must not turn it into a failure, or it would be done again. Told are only a step
 * that Core took back, and a missed target where Core wants to stop at one.
 */
export async function afterInput(step: Step, look: () => Promise<void>): Promise<void> {
  try {
    await look();
  } catch (error) {
    if (error instanceof DesktopControlAborted) throw error;
    if (error instanceof DesktopControlError && error.code.startsWith(MISSED)) throw error;
    step.log.warn(`Desktop control: the input is done, but looking at it failed (${messageOf(error)}).`);
  }
}

async function pictureOf(
  step: Step,
  stores: StepStores,
  purpose: 'screenshot_before' | 'screenshot_after',
  displayId: number | undefined,
): Promise<{ taken: DesktopCapture; captureMs: number }> {
  const startedAt = performance.now();
  const taken = await capture(step, displayId);
  const captureMs = performance.now() - startedAt;
  const key = purpose === 'screenshot_before' ? 'beforeScreenshotAttachmentId' : 'afterScreenshotAttachmentId';
  step.evidence[key] = null;
  await shoot(step, stores, {
    purpose,
    taken,
    grid: false,
    displayId,
    captureMs,
    assign: id => void (step.evidence[key] = id),
  });
  return { taken, captureMs };
}

async function finishHit(
  step: Step,
  mode: HitMode,
  of: {
    before: DesktopCapture;
    after: DesktopCapture;
    probed: JsonRecord | null;
    at: PointTarget | null;
    front: FocusGuard['front'];
  },
): Promise<void> {
  const { params, evidence, capability } = step;
  const after = await probe(step, null);
  const codec = desktopImageCodec();
  // As they were taken: these never leave this process.
  const [was, is] = [of.before, of.after].map(({ bytes, mimeType }) => codec?.decode(bytes, mimeType) ?? null);
  const images = hitImageFacts(was ?? null, is ?? null, of.before, of.at?.evidence ?? null);
  // Without a point nobody knows on which of several displays the keys have shown.
  const mayBeElsewhere = !of.at && displayIdOf(params) === undefined && step.platform.display(1) !== null;
  const isStill = images.screenDiff !== null && images.screenDiff < DESKTOP_HIT_ZOOM_LIMITS.changedDiff;
  // And a few letters are smaller than what the thumbnails look at.
  if (isStill && (mayBeElsewhere || (was && is && picturesDiffer(was, is)))) images.screenDiff = null;
  const facts: HitFacts = {
    atPoint: of.at ? hitAtPoint(of.probed?.['at'], of.front) : null,
    focusBefore: hitElement(of.probed?.['focused']),
    focusAfter: hitElement(after?.['focused']),
    ...images,
  };
  const { result, reason } = desktopHitVerdict({
    action: capability,
    expected: labelOf(step),
    elementAction: (evidence['elementAction'] as 'ax_press' | 'ax_set_value' | undefined) ?? null,
    modifierChord: isShortcut(params['keys']),
    hit: facts,
  });
  evidence['hit'] = { ...facts, verdict: { result, reason } };
  if (mode === 'stop' && result === 'missed') {
    throw new DesktopControlError(MISSED + reason, 'The action ran but missed its target; the batch stops here.');
  }
}

/** Core's next look at the screen, within the step that changed it. */
export async function observeMerged(
  step: Step,
  stores: StepStores,
  observeAfter: DesktopObserveAfterV1,
  after: { taken: DesktopCapture; displayId: number } | null,
): Promise<void> {
  const { displayId, grid, elements } = observeAfter;
  const isSame = after !== null && after.displayId === (displayId ?? 0);
  const startedAt = performance.now();
  const taken = isSame ? after.taken : await capture(step, displayId);
  step.checkpoint();
  const captureMs = isSame ? 0 : performance.now() - startedAt;
  await storeObservation(step, stores, taken, { grid, elements, displayId, captureMs });
}
