/** How the assistant points and presses: on what it means, where that is when the press comes. */
import { type OutOfBounds, stricter } from '../../../core-contracts/browser/actionRisk.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { BrowserCursorCommand } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import { clickOutOfBounds, isLight } from './actionRisks.ts';
import type { Agreement, AgreementOptions } from './agreement.ts';
import type { BrowserRuns } from './browserRuns.ts';
import {
  type ActionResult,
  type Call,
  CallRefused,
  CLIPBOARD,
  Failure,
  OutOfView,
  orNull,
  sleep,
  stopIfAborted,
} from './calls.ts';
import type { ShowCursor } from './cursor.ts';
import type { Effects } from './effects.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import type { Agreed } from './page/memory.ts';
import {
  type Cdp,
  type HeldElement,
  type InspectFacts,
  inFrame,
  inspectHeld,
  inspectLying,
  type PageAccess,
  type PageTab,
} from './pageAccess.ts';
import { type Point, pointRatio, quadBox, type Targets, type Viewport, viewportOf } from './targets.ts';

const BUTTON_BITS = { left: 1, right: 2, middle: 4 } as const;
const SAME_PLACE_PX = 1;
const MAX_LOOKS = 5;
const MAX_MISSES = 2;
const CLOSES_WITHIN_MS = 500;
const SHOWS_WITHIN_MS = 300;
const SLIDES_WITHIN_MS = 500;
const TURN_LOOK_MS = 200;
const DISABLED = 'This element is disabled: a click sets nothing off. See what the page wants first.';
const UNHEARD = 'Nothing tells that the page took the press: take a new browser.snapshot to see.';
const MOVES_AWAY = 'Not clicked: it moves away from the pointer. Take a new browser.snapshot, then retry.';
const ONLY_ONCE = 'Clicked once: then something else was there, which only the user may set off.';
const CHOOSES_FILES =
  'Only the user chooses files, in a box of their system: take a new browser.snapshot to see whether they have.';
const isFrame = ({ tag }: InspectFacts) => /^i?frame$/.test(tag);

type PointerCall = Call<'browser.click' | 'browser.hover'>;

type Hold = (cdp: Cdp, node: number, readAt?: [number]) => Promise<HeldElement | null>;

interface Pressed {
  point: Point;
  viewport: Viewport;
  /** What lies there; null when nobody can tell. */
  hit: number | null;
  /** What is pressed with it. */
  element: HeldElement | null;
  facts: InspectFacts | null;
  /** Of what lies there, where a press may set off more than the element says. */
  shared: InspectFacts | null;
  name: string;
  rect: BrowserCursorCommand['rect'];
  extra: object;
}

export interface PressOptions {
  runs: BrowserRuns;
  access: PageAccess;
  targets: Targets;
  agreement: Agreement;
  effects: Effects;
  showCursor: ShowCursor;
  clock: Clock;
  timings: AgreementOptions['timings'];
}

export function createPointer(options: PressOptions) {
  const { runs, access, targets, agreement, effects, showCursor, clock, timings } = options;

  /** What lies at a point, also within a frame of another site. */
  async function lyingAt({ cdp, frames }: PageTab, point: Point, viewport: Viewport, hold: Hold, agreed: Agreed) {
    const hit = await targets.hitTest(cdp, point, viewport);
    const element = hit === null ? null : await hold(cdp, hit);
    const facts = element && (await inspectLying(element, agreed));
    if (hit === null || !facts || !isFrame(facts)) return { hit, element, facts };
    const inner = await orNull(frames().then(all => lyingWithin(all, cdp, hit, point, agreed)));
    return { hit, element: null, facts: inner ? inFrame(inner, facts, agreed) : facts };
  }

  async function lyingWithin(
    frames: Awaited<ReturnType<PageTab['frames']>>,
    cdp: Cdp,
    holder: number,
    point: Point,
    agreed: Agreed,
  ): Promise<InspectFacts | null> {
    const { frameId } = (await cdp('DOM.describeNode', { backendNodeId: holder })).node;
    const frame = frames.find(one => one.frameId === frameId);
    const place = quadBox((await cdp('DOM.getBoxModel', { backendNodeId: holder })).model.content);
    if (!frame || !place) return null;
    const at = { x: point.x - place.x, y: point.y - place.y };
    const found = await targets.hitTest(frame.cdp, at, await viewportOf(frame.cdp));
    const facts = found === null ? null : await access.inspectLying(frame.cdp, found, agreed);
    return found !== null && facts && isFrame(facts)
      ? ((await orNull(lyingWithin(frames, frame.cdp, found, at, agreed))) ?? facts)
      : facts;
  }

  /** Where to press, and what that would press. */
  const pressedBy = (call: PointerCall, tab: PageTab, hold: Hold, agreed?: Agreed): Promise<Pressed> =>
    agreement.whenSame(call, tab.tabId, () => pressedNow(call, tab, hold, agreed));

  async function pressedNow(
    call: PointerCall,
    tab: PageTab,
    hold: Hold,
    agreed = agreement.of(call, tab.tabId),
  ): Promise<Pressed> {
    const { ref, x = -1, y = -1, element: described = '' } = call.args;
    if (ref !== undefined) {
      return targets.whileThere(tab, ref, async ({ backendNodeId, readAt }) => {
        const held = hold(tab.cdp, backendNodeId, readAt);
        const [target, element, facts] = await Promise.all([
          targets.actionableBoxOf(tab.cdp, tab.tabId, ref, held),
          held,
          held.then(one => one && inspectHeld(one, agreed, agreement.bears(call))),
        ]);
        const { point, hit, viewport, rect, isShared } = target;
        const name = target.name || described;
        // Words of other languages are known to whoever asked the person before the call came.
        const category = stricter(clickOutOfBounds(facts, name), call.request.confirmation?.category ?? null);
        agreement.mustHold(call, tab.tabId, facts, true, isLight(category, facts, name));
        const shared = isShared && hit !== null ? await access.inspect(tab.cdp, { backendNodeId: hit }, null) : null;
        const extra = { rect, targetRef: ref };
        return { point, viewport, hit, element, facts, shared, name, rect, extra };
      });
    }
    const viewport = await viewportOf(tab.cdp);
    if (x < 0 || y < 0 || x > viewport.width || y > viewport.height) {
      throw new Failure('point_outside_viewport', 'The point is outside the visible page.');
    }
    const point = { x, y };
    const lying = await lyingAt(tab, point, viewport, hold, agreed);
    agreement.mustHold(call, tab.tabId, lying.facts, false);
    const extra = { point: pointRatio(point, viewport) };
    return { point, viewport, ...lying, shared: null, name: described, rect: null, extra };
  }

  /** Of slides one is shown after the other. Whether it was another one's turn, and has become its own. */
  async function comesRound(call: PointerCall, { tabId, cdp }: PageTab, hold: Hold): Promise<boolean> {
    if (runs.snapshots.get(tabId)?.isWorkedOn) return false;
    const element = await hold(cdp, targets.refOf(tabId, call.args.ref!).backendNodeId);
    const since = clock.now();
    let [last, changedAt] = ['', since];
    for (;;) {
      const shown = element && (await orNull(element.call(EXECUTOR_FIXED_FUNCTIONS.shownInstead)));
      if (typeof shown !== 'string') return last !== '';
      const now = clock.now();
      // Between two of them none is.
      if (shown === '' && last === '' && now - since > SLIDES_WITHIN_MS) return false;
      if (shown !== last) changedAt = now;
      if (now - changedAt > timings.standsMs || now - since > timings.roundMs) return false;
      last = shown || last;
      await sleep(call, clock, TURN_LOOK_MS);
    }
  }

  /**
   * What the pointer holds open over the element, such as a menu, goes once the pointer is elsewhere, and what hides while nobody
   * points there, such as "Pause" on a film, comes back. A bar that slides away while one reads on does so after scrolling up.
   */
  async function pressedWhenFree(...given: Parameters<typeof pressedBy>): Promise<Pressed> {
    const [call, { tabId, cdp }, hold] = given;
    const pointAt = ({ x, y }: Point) =>
      effects.send(tabId, () => cdp('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y, button: 'none' }));
    try {
      return await pressedBy(...given);
    } catch (error) {
      if (!(error instanceof Failure && error.code === 'element_not_visible') || !call.args.ref) throw error;
      if (await comesRound(call, given[1], hold)) {
        await sleep(call, clock, SLIDES_WITHIN_MS);
        return pressedBy(...given);
      }
      const { backendNodeId } = targets.refOf(tabId, call.args.ref!);
      if (error instanceof OutOfView) {
        const isBack = await orNull(access.callOn(cdp, backendNodeId, EXECUTOR_FIXED_FUNCTIONS.scrollBack));
        if (isBack !== true) throw error;
        await sleep(call, clock, SLIDES_WITHIN_MS);
        return pressedBy(...given);
      }
      await pointAt({ x: 0, y: 0 });
      await sleep(call, clock, CLOSES_WITHIN_MS);
      const element = await hold(cdp, backendNodeId);
      const around = element && (await orNull(element.call(EXECUTOR_FIXED_FUNCTIONS.shownAround)));
      if (around) {
        await pointAt(around as Point);
        await sleep(call, clock, SHOWS_WITHIN_MS);
      }
      return pressedBy(...given);
    }
  }

  const setOff = ({ facts, shared, name }: Pick<Pressed, 'facts' | 'shared' | 'name'>): OutOfBounds | null =>
    stricter(clickOutOfBounds(facts, name), shared && clickOutOfBounds(shared, ''));

  /** Whether a press there still lands on the same and sets off the same. One look: the press waits for it. */
  async function isStillSo(call: PointerCall, { tabId, cdp }: PageTab, before: Pressed) {
    const { point, viewport, hit, element } = before;
    if (hit === null || !element) return false;
    const isPointed = call.args.ref === undefined;
    const [now, lying, facts] = await Promise.all([
      viewportOf(cdp),
      targets.hitTest(cdp, point, viewport),
      (isPointed ? inspectLying : inspectHeld)(element, agreement.of(call, tabId)),
    ]);
    const isInPlace = lying === hit && now.pageX === viewport.pageX && now.pageY === viewport.pageY;
    if (!isInPlace || !facts || setOff({ ...before, facts }) !== setOff(before)) return false;
    return agreement.holds(call, tabId, facts, !isPointed);
  }

  async function press(call: PointerCall, tab: PageTab, hold: Hold, triesLeft = MAX_MISSES): Promise<ActionResult> {
    const { tabId, cdp } = tab;
    const isClick = call.tool === 'browser.click';
    const guard = async ({ element }: Pressed) =>
      call.args.ref !== undefined && element && orNull(element.call(EXECUTOR_FIXED_FUNCTIONS.guardPress));
    let target = await pressedWhenFree(call, tab, hold);
    if (isClick && target.facts?.isInert) throw new Failure('element_disabled', DISABLED);
    for (let looks = 1; ; looks++) {
      const category = setOff(target);
      const askedAbout = async () => (await pressedBy(call, tab, hold, 'ask')).facts;
      const question = isClick && (await agreement.ask(call, tabId, category, askedAbout));
      if (question) return question;
      runs.mark(call.run, tabId, call.request.label);
      const { x, y } = target.point;
      const to = pointRatio(target.point, target.viewport);
      // The pointer is there before the press is: a menu may open or move under it.
      await Promise.all([
        showCursor(call, tabId, { kind: isClick ? 'click' : 'move', to, rect: target.rect, direction: null }),
        effects.send(tabId, () => cdp('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y, button: 'none' })),
      ]);
      if (!isClick) break;
      const [isSame] = await Promise.all([isStillSo(call, tab, target), guard(target)]);
      if (isSame) break;
      const now = await pressedBy(call, tab, hold);
      const isInPlace = Math.hypot(now.point.x - x, now.point.y - y) < SAME_PLACE_PX;
      target = now;
      if (isInPlace && setOff(now) === category) {
        await guard(now);
        break;
      }
      if (looks === MAX_LOOKS) throw new Failure('element_not_visible', MOVES_AWAY);
    }
    const { x, y } = target.point;
    const before = effects.lookBefore(call, tabId);
    const { button = 'left', doubleClick = false } =
      'button' in call.args || 'doubleClick' in call.args ? call.args : {};
    if (!isClick) return runs.done(call, tabId, target.extra);
    // On Linux that pastes what is selected anywhere on this computer.
    if (button === 'middle' && target.facts?.editable) throw new CallRefused('argument_forbidden', CLIPBOARD);
    // Both at once: nothing can come between a press and its end.
    const send = (clickCount: number) =>
      effects.send(tabId, () =>
        Promise.all([
          cdp('Input.dispatchMouseEvent', {
            type: 'mousePressed',
            x,
            y,
            button,
            clickCount,
            buttons: BUTTON_BITS[button],
          }),
          cdp('Input.dispatchMouseEvent', { type: 'mouseReleased', x, y, button, clickCount, buttons: 0 }),
        ]),
      );
    await send(1);
    let isHalf = false;
    if (doubleClick) {
      // The first click may have put something else there.
      const { facts } = await lyingAt(tab, target.point, target.viewport, hold, null);
      isHalf = agreement.notAllowed(call, tabId, clickOutOfBounds(facts, '')) !== null;
      if (!isHalf) await send(2);
    }
    const { hasMissed } = EXECUTOR_FIXED_FUNCTIONS;
    // A page that goes elsewhere took the press.
    const missed = await target.element?.call(hasMissed).catch(() => false);
    stopIfAborted(call);
    // The page got nothing of it, so it may be tried again.
    if (missed === true && triesLeft > 0) return press(call, tab, hold, triesLeft - 1);
    if (missed === true) throw new Failure('element_not_visible', MOVES_AWAY);
    const told = {
      ...(missed === null && { message: UNHEARD }),
      ...(target.facts?.isFile && { message: CHOOSES_FILES }),
      ...(isHalf && { message: ONLY_ONCE }),
      ...(await effects.settle(call, tabId, before)),
    };
    await effects.noteWork(
      tabId,
      note => target.element?.call(note, [], target.element.readAt) ?? access.callGlobal(cdp, note),
    );
    return runs.done(call, tabId, { ...target.extra, ...told });
  }

  return async function pointer(call: PointerCall): Promise<ActionResult> {
    const tab = access.cdpOf(call);
    const held: HeldElement[] = [];
    async function hold(...given: Parameters<Hold>) {
      const element = await orNull(access.hold(...given));
      if (element) held.push(element);
      return element;
    }
    try {
      return await press(call, tab, hold);
    } catch (error) {
      // What watches over a press that never came would keep the next one from the page.
      await Promise.allSettled(held.map(one => one.call(EXECUTOR_FIXED_FUNCTIONS.hasMissed)));
      throw error;
    } finally {
      for (const element of held) element.release();
    }
  };
}
