/** What the assistant does in a page: it points, types, chooses, scrolls and waits. The person sees where, and can stop it. */

import { IN_APP_BROWSER_V1_LIMITS } from '../../../core-contracts/browser/actionRecords.ts';
import {
  inAppBrowserSensitiveFieldOfNameV1,
  type OutOfBounds,
  type SensitiveField,
  stricter,
} from '../../../core-contracts/browser/actionRisk.ts';
import { type Clock, pause } from '../../../shared/clock.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { createWorkInTurn } from '../../../shared/workByKey.ts';
import type { BrowserCursorCommand, CursorPoint } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import { clickOutOfBounds, enterOutOfBounds, needsConfirmation } from './actionRisks.ts';
import type { BrowserRun, BrowserRuns, ExecutorHost } from './browserRuns.ts';
import {
  type ActionResult,
  type Call,
  CallAborted,
  CallRefused,
  Covered,
  Failure,
  HAS_TAB,
  MAY_HAVE_COUNTED,
  NOT_DOWNLOADED,
  orNull,
  sleep,
  stopIfAborted,
} from './calls.ts';
import type { CursorOverlay } from './cursor.ts';
import type { Echoes } from './echoes.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import { isPaste, isShiftAlone, parseKey } from './keyParsing.ts';
import { NAVIGATION_CURSOR_POINT, type Navigation } from './navigation.ts';
import {
  type Cdp,
  type HeldElement,
  type InspectFacts,
  inspectHeld,
  inspectLying,
  type PageAccess,
  type PageTab,
  sensitiveOfFacts,
} from './pageAccess.ts';
import { areSamePrices, isAsAgreed } from './sameThing.ts';
import { GONE, type Point, pointRatio, quadBox, type Targets, type Viewport, viewportOf } from './targets.ts';

export type ShowCursor = (call: Call, tabId: string, command: Omit<BrowserCursorCommand, 'label'>) => Promise<void>;

/** The arrow gets there before the input does. A picture that fails stops nothing. */
export function createShowCursor(
  cursor: CursorOverlay | null,
  last: Map<string, CursorPoint>,
  clock: Clock,
): ShowCursor {
  return async (call, tabId, command) => {
    if (!cursor) return;
    try {
      const drawn = cursor.cursor(tabId, { ...command, label: call.request.label });
      await Promise.race([drawn, pause(clock, DRAWN_WITHIN_MS, call.signal)]);
      last.set(tabId, command.to);
    } catch {
      // It is only not seen.
    }
    stopIfAborted(call);
  };
}

export interface InputToolsOptions {
  runs: BrowserRuns;
  host: ExecutorHost;
  access: PageAccess;
  targets: Targets;
  echoes: Echoes;
  cursor: CursorOverlay | null;
  showCursor: ShowCursor;
  lastCursor: ReadonlyMap<string, CursorPoint>;
  waitLoaded: Navigation['waitLoaded'];
  clock: Clock;
}

/** A window that is only being made must not hold up what is done. */
const DRAWN_WITHIN_MS = 1_000;
const BUTTON_BITS = { left: 1, right: 2, middle: 4 } as const;
const SLOW_TYPING_MS = 30;
/** Fields that are set as a whole, each with a value of its kind. */
const SET_WHOLE: ReadonlyMap<string | undefined, string> = new Map([
  ['date', '2027-01-31'],
  ['datetime-local', '2027-01-31T09:10'],
  ['month', '2027-01'],
  ['week', '2027-W04'],
  ['time', '09:10'],
  ['color', '#12ab9f'],
  ['range', '5'],
]);
/** Longer texts go in by several characters at a time: one by one they would take longer than a call may. */
const SLOW_PARTS = 400;
const SCROLL_STEP_PX = 120;
const SCROLL_AMOUNT = 3;
const SCROLL_SETTLES_MS = 150;
const TEXT_POLL_MS = 250;
const TYPING_HOLD_MS = 1_200;
const SHORT_HOLD_MS = 400;
const SAME_PLACE_PX = 1;
const MAX_LOOKS = 5;
const MAX_MISSES = 2;
const DISABLED = 'This element is disabled: a click sets nothing off. See what the page wants first.';
const UNHEARD = 'Nothing tells that the page took the press: take a new browser.snapshot to see.';
const MOVES_AWAY = 'Not clicked: it moves away from the pointer. Take a new browser.snapshot, then retry.';
const CLOSES_WITHIN_MS = 500;
const INPUT_SETTLES_MS = 300;
const LOADS_WITHIN_MS = 10_000;
const CENTRE = Object.freeze({ x: 0.5, y: 0.5 });
const SCROLL_DELTAS = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] } as const;

function* slowParts(text: string) {
  const characters = [...text];
  const size = Math.ceil(characters.length / SLOW_PARTS);
  for (let at = 0; at < characters.length; at += size) yield characters.slice(at, at + size).join('');
}

const ADDED = 'The text was added to what the field held.';
const REPLACED = 'The text replaced what the field held.';
const HOLDS_NOTHING = 'The field holds nothing now: take a new browser.snapshot to see what became of the text.';
const ONLY_ONCE = 'Clicked once: then something else was there, which only the user may set off.';
const isFrame = ({ tag }: InspectFacts) => /^i?frame$/.test(tag);
const CLIPBOARD = 'What the user has copied or selected is theirs alone: use browser.type.';
const MAX_SHOWN = 200;
const NOT_AGREED = 'It was answered with No: take a new browser.snapshot to see what became of it.';
const bare = (text: string) => text.replace(/\s+/g, '');
const IN_NEW_TAB = 'It opened a new tab of this task: see browser.tabs {"action":"list"}.';
const CHOOSES_FILES =
  'Only the user chooses files, in a box of their system: take a new browser.snapshot to see whether they have.';
const STILL_LOADS = 'It is still loading: use browser.wait with a time first.';
/** What a page wanted and did not get, by the notice that the person sees of it. */
const HELD: Readonly<Record<string, string>> = {
  navigation_blocked: 'The page stayed: this leads to an address that is not a public web page.',
  opened_in_preview: 'The page stayed: this leads to an address that is not a public web page.',
  download_blocked: NOT_DOWNLOADED,
  popup_blocked: 'No new tab was opened yet: the user is asked in the browser.',
};

export function createInputTools(options: InputToolsOptions) {
  const { runs, host, access, targets, echoes, cursor, showCursor, lastCursor, waitLoaded, clock } = options;

  const middleOf = ({ x, y, width, height }: { x: number; y: number; width: number; height: number }) => ({
    x: x + width / 2,
    y: y + height / 2,
  });

  const siteIn = (tabId: string) => `${tabId} ${host.executorTab(tabId)?.state.host}`;
  /** What the person has not allowed yet. The page may have gone to another site since they were asked. */
  function notAllowed({ run, request }: Call, tabId: string, category: OutOfBounds | null): OutOfBounds | null {
    const site = siteIn(tabId);
    const isElsewhere = (run.asked.get(request.toolCallId)?.site ?? site) !== site;
    return needsConfirmation(category, isElsewhere ? null : (request.confirmation?.category ?? null));
  }

  /** Null when it may go on. Nothing has been sent to the page then. */
  function asked(
    call: Call,
    tabId: string,
    category: OutOfBounds | null,
    stood: InspectFacts | null,
  ): ActionResult | null {
    const { run, request } = call;
    const open = notAllowed(call, tabId, category);
    if (!open) return null;
    run.asked.set(request.toolCallId, { site: siteIn(tabId), stood, at: clock.now() });
    runs.mark(run, tabId, request.label, 'confirm');
    return { outcome: 'confirmation_required', tabRef: runs.tabRef(run, tabId), category: open };
  }

  /** The page went on while the person was asked: their yes was for what stood there then. */
  function isStillAgreed({ run, request, args }: Call, now: InspectFacts | null): boolean {
    const { confirmation, toolCallId } = request;
    if (!confirmation) return true;
    const question = run.asked.get(toolCallId);
    const ref = 'ref' in args ? args.ref : undefined;
    if (!question && ref !== undefined && run.currentTabId !== null) {
      // They were asked before the call came: about what the assistant had read.
      const { bill } = targets.refOf(run.currentTabId, ref);
      return !bill || (now !== null && areSamePrices(bill, now.bill));
    }
    if (!question?.stood) return true;
    const { stood, at } = question;
    const seconds = (clock.now() - at) / 1000;
    const of = { isPayment: confirmation.category === 'payment', isRef: 'ref' in args, seconds };
    return now !== null && isAsAgreed(stood, now, of);
  }
  function mustBeAsAgreed(call: Call, now: InspectFacts | null) {
    if (!isStillAgreed(call, now)) throw new Failure('element_not_found', GONE);
  }

  function sensitive({ run }: Call, tabId: string, field: SensitiveField): ActionResult {
    run.waiting = 'sensitive_field';
    runs.mark(run, tabId, null, 'handoff');
    cursor?.clear(tabId);
    const message = 'Vesk never types this field; the user enters it.';
    return { outcome: 'sensitive_field', tabRef: runs.tabRef(run, tabId), field, message };
  }

  /** The page may go before it has answered, and the model would press or type once more. */
  async function sendInput<T>(tabId: string, send: () => Promise<T>): Promise<T> {
    try {
      return await echoes.dispatch(tabId, send);
    } catch (error) {
      if (error instanceof CallAborted || error instanceof Failure) throw error;
      throw new Failure('cdp_unavailable', `The page did not answer. ${MAY_HAVE_COUNTED}`);
    }
  }

  /** Before an input that may set something off. */
  const lookBefore = ({ run }: Call, tabId: string) => ({
    url: host.executorTab(tabId)?.state.url,
    notices: new Set(host.executorTab(tabId)?.state.notices?.map(({ id }) => id)),
    tabs: host.groupTabs(run.conversationId).length,
  });

  /** What an input set off may be another page. Gives what the model would else take for done. */
  async function settleAfterInput(call: Call, tabId: string, before: ReturnType<typeof lookBefore>) {
    await sleep(call, clock, INPUT_SETTLES_MS);
    const isLoading = host.executorTab(tabId)?.state.loading ?? false;
    if (isLoading) await waitLoaded(call, tabId, LOADS_WITHIN_MS);
    const now = host.executorTab(tabId)?.state;
    if (isLoading || now?.url !== before.url) runs.snapshots.delete(tabId);
    const held = now?.notices?.findLast(({ id, kind }) => !before.notices.has(id) && Object.hasOwn(HELD, kind));
    const isInNewTab = host.groupTabs(call.run.conversationId).length > before.tabs;
    const message = held ? HELD[held.kind] : isInNewTab ? IN_NEW_TAB : now?.loading ? STILL_LOADS : undefined;
    return message === undefined ? {} : { message };
  }

  type Hold = (cdp: Cdp, node: number) => Promise<HeldElement | null>;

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

  /** What lies at a point, also within a frame of another site. */
  async function lyingAt({ cdp, frames }: PageTab, point: Point, viewport: Viewport, hold: Hold) {
    const hit = await targets.hitTest(cdp, point, viewport);
    const element = hit === null ? null : await hold(cdp, hit);
    const facts = element && (await inspectLying(element));
    if (hit === null || !facts || !isFrame(facts)) return { hit, element, facts };
    const inner = await orNull(frames().then(all => lyingWithin(all, cdp, hit, point)));
    return { hit, element: null, facts: inner ?? facts };
  }

  async function lyingWithin(
    frames: Awaited<ReturnType<PageTab['frames']>>,
    cdp: Cdp,
    holder: number,
    point: Point,
  ): Promise<InspectFacts | null> {
    const { frameId } = (await cdp('DOM.describeNode', { backendNodeId: holder })).node;
    const frame = frames.find(one => one.frameId === frameId);
    const place = quadBox((await cdp('DOM.getBoxModel', { backendNodeId: holder })).model.content);
    if (!frame || !place) return null;
    const at = { x: point.x - place.x, y: point.y - place.y };
    const found = await targets.hitTest(frame.cdp, at, await viewportOf(frame.cdp));
    const facts = found === null ? null : await access.inspectLying(frame.cdp, found);
    return found !== null && facts && isFrame(facts)
      ? ((await orNull(lyingWithin(frames, frame.cdp, found, at))) ?? facts)
      : facts;
  }

  /** Where to press, and what that would press. */
  async function pressedBy(call: Call<'browser.click' | 'browser.hover'>, tab: PageTab, hold: Hold): Promise<Pressed> {
    const { ref, x = -1, y = -1, element: described = '' } = call.args;
    if (ref !== undefined) {
      const { backendNodeId, row } = targets.refOf(tab.tabId, ref);
      const held = hold(tab.cdp, backendNodeId);
      const [target, element, facts] = await Promise.all([
        targets.actionableBoxOf(tab.cdp, tab.tabId, ref, held),
        held,
        held.then(one => one && inspectHeld(one, row?.backendNodeId)),
      ]);
      await targets.mustBeAsRead(tab.cdp, tab.tabId, ref, facts);
      mustBeAsAgreed(call, facts);
      const { point, hit, viewport, rect, name, isShared } = target;
      const shared = isShared && hit !== null ? await access.inspect(tab.cdp, hit) : null;
      const extra = { rect, targetRef: ref };
      return { point, viewport, hit, element, facts, shared, name: name || described, rect, extra };
    }
    const viewport = await viewportOf(tab.cdp);
    if (x < 0 || y < 0 || x > viewport.width || y > viewport.height) {
      throw new Failure('point_outside_viewport', 'The point is outside the visible page.');
    }
    const point = { x, y };
    const lying = await lyingAt(tab, point, viewport, hold);
    mustBeAsAgreed(call, lying.facts);
    const extra = { point: pointRatio(point, viewport) };
    return { point, viewport, ...lying, shared: null, name: described, rect: null, extra };
  }

  /** What the pointer holds open over the element, such as a menu, goes once the pointer is elsewhere. */
  async function pressedWhenFree(...given: Parameters<typeof pressedBy>): Promise<Pressed> {
    const [call, { tabId, cdp }] = given;
    try {
      return await pressedBy(...given);
    } catch (error) {
      if (!(error instanceof Covered)) throw error;
      await sendInput(tabId, () => cdp('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 0, y: 0, button: 'none' }));
      await sleep(call, clock, CLOSES_WITHIN_MS);
      return pressedBy(...given);
    }
  }

  const setOff = ({ facts, shared, name }: Pick<Pressed, 'facts' | 'shared' | 'name'>) =>
    stricter(clickOutOfBounds(facts, name), shared && clickOutOfBounds(shared, ''));

  /** Whether a press there still lands on the same and sets off the same. One look: the press waits for it. */
  async function isStillSo(call: Call<'browser.click' | 'browser.hover'>, { tabId, cdp }: PageTab, before: Pressed) {
    const { ref } = call.args;
    const { point, viewport, hit, element } = before;
    if (hit === null || !element) return false;
    const [now, lying, facts] = await Promise.all([
      viewportOf(cdp),
      targets.hitTest(cdp, point, viewport),
      ref === undefined ? inspectLying(element) : inspectHeld(element, targets.refOf(tabId, ref).row?.backendNodeId),
    ]);
    const isInPlace = lying === hit && now.pageX === viewport.pageX && now.pageY === viewport.pageY;
    const isAsRead = facts !== null && (ref === undefined || targets.isAsRead(tabId, ref, facts));
    return isInPlace && isAsRead && isStillAgreed(call, facts) && setOff({ ...before, facts }) === setOff(before);
  }

  async function pointer(call: Call<'browser.click' | 'browser.hover'>): Promise<ActionResult> {
    const tab = access.cdpOf(call);
    const held: HeldElement[] = [];
    async function hold(cdp: Cdp, node: number) {
      const element = await orNull(access.hold(cdp, node));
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
  }

  async function press(
    call: Call<'browser.click' | 'browser.hover'>,
    tab: PageTab,
    hold: Hold,
    triesLeft = MAX_MISSES,
  ): Promise<ActionResult> {
    const { tabId, cdp } = tab;
    const isClick = call.tool === 'browser.click';
    const guard = async ({ element }: Pressed) =>
      call.args.ref !== undefined && element && orNull(element.call(EXECUTOR_FIXED_FUNCTIONS.guardPress));
    let target = await pressedWhenFree(call, tab, hold);
    if (isClick && target.facts?.isInert) throw new Failure('element_disabled', DISABLED);
    for (let looks = 1; ; looks++) {
      const category = setOff(target);
      const question = isClick && asked(call, tabId, category, target.facts);
      if (question) return question;
      runs.mark(call.run, tabId, call.request.label);
      const { x, y } = target.point;
      const to = pointRatio(target.point, target.viewport);
      // The pointer is there before the press is: a menu may open or move under it.
      await Promise.all([
        showCursor(call, tabId, { kind: isClick ? 'click' : 'move', to, rect: target.rect, direction: null }),
        sendInput(tabId, () => cdp('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y, button: 'none' })),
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
    const before = lookBefore(call, tabId);
    const { button = 'left', doubleClick = false } =
      'button' in call.args || 'doubleClick' in call.args ? call.args : {};
    if (!isClick) return runs.done(call, tabId, target.extra);
    // On Linux that pastes what is selected anywhere on this computer.
    if (button === 'middle' && target.facts?.editable) throw new CallRefused('argument_forbidden', CLIPBOARD);
    // Both at once: nothing can come between a press and its end.
    const send = (clickCount: number) =>
      sendInput(tabId, () =>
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
      const { facts } = await lyingAt(tab, target.point, target.viewport, hold);
      isHalf = notAllowed(call, tabId, clickOutOfBounds(facts, '')) !== null;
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
      ...(await settleAfterInput(call, tabId, before)),
    };
    return runs.done(call, tabId, { ...target.extra, ...told });
  }

  async function pressKeyCdp(cdp: Cdp, raw: string) {
    const parsed = parseKey(raw);
    if (!parsed) throw new Failure('key_unknown');
    const { key, code, keyCode, text, modifiers } = parsed;
    const common = { key, code, modifiers, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode };
    await Promise.all([
      cdp(
        'Input.dispatchKeyEvent',
        text === undefined
          ? { type: 'rawKeyDown', ...common }
          : { type: 'keyDown', text, unmodifiedText: text, ...common },
      ),
      cdp('Input.dispatchKeyEvent', { type: 'keyUp', ...common }),
    ]);
  }

  /** Lists that open while one writes listen to the keys. None goes with a line break: it could send what is written. */
  async function writeAsKeys(cdp: Cdp, part: string) {
    const typed = /[^\r\n]$/u.exec(part)?.[0];
    const { key, code, keyCode } = (typed !== undefined && parseKey(typed)) || { key: '', code: '', keyCode: 0 };
    const common = { key, code, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode };
    const press = (type: 'rawKeyDown' | 'keyUp') => key !== '' && cdp('Input.dispatchKeyEvent', { type, ...common });
    await Promise.all([press('rawKeyDown'), cdp('Input.insertText', { text: part }), press('keyUp')]);
  }

  async function fieldOf(call: Call<'browser.type' | 'browser.select_option'>) {
    const { tabId, cdp } = access.cdpOf(call);
    const { backendNodeId, row } = targets.refOf(tabId, call.args.ref);
    async function look() {
      const found = await access.inspect(cdp, backendNodeId, row?.backendNodeId);
      await targets.mustBeAsRead(cdp, tabId, call.args.ref, found);
      mustBeAsAgreed(call, found);
      return found;
    }
    const [target, facts] = await Promise.all([targets.boxOf(cdp, tabId, call.args.ref, true, true), look()]);
    const show = async (holdMs: number) => {
      runs.mark(call.run, tabId, call.request.label);
      const to = pointRatio(middleOf(target.box), target.viewport);
      await showCursor(call, tabId, { kind: 'type', to, rect: target.rect, direction: null, holdMs });
      // The arrow took its time, and bringing the field into view may have filled the row anew.
      await look();
    };
    return { tabId, cdp, target, facts, show, extra: { rect: target.rect, targetRef: call.args.ref } };
  }

  async function type(call: Call<'browser.type'>): Promise<ActionResult> {
    const { element, text, submit = false, slowly = false } = call.args;
    const { tabId, cdp, target, facts, show, extra } = await fieldOf(call);
    const field =
      sensitiveOfFacts(facts) ??
      inAppBrowserSensitiveFieldOfNameV1(target.name) ??
      inAppBrowserSensitiveFieldOfNameV1(facts?.hint) ??
      inAppBrowserSensitiveFieldOfNameV1(element);
    if (field) return sensitive(call, tabId, field);
    const example = facts?.tag === 'input' && !facts.disabled ? SET_WHOLE.get(facts.type) : undefined;
    if (facts && !facts.editable && !example) throw new Failure('not_editable', 'This element does not take text.');
    const question = submit && asked(call, tabId, enterOutOfBounds(facts) ?? 'submit_form', facts);
    if (question) return question;
    await show(TYPING_HOLD_MS);
    const before = lookBefore(call, tabId);
    const { prepareType, setValue } = EXECUTOR_FIXED_FUNCTIONS;
    const isReady = await (example
      ? access.callOn(cdp, target.backendNodeId, setValue, [text.trim()])
      : access.callOn(cdp, target.backendNodeId, prepareType));
    if (isReady !== true) {
      throw example
        ? new Failure('not_editable', `This field takes a value like ${example}.`)
        : new Failure('not_focusable', 'The element could not be focused.');
    }
    await sendInput(tabId, async () => {
      if (!example && !slowly) await cdp('Input.insertText', { text });
      for (const part of !example && slowly ? slowParts(text) : []) {
        stopIfAborted(call);
        await writeAsKeys(cdp, part);
        await sleep(call, clock, SLOW_TYPING_MS);
      }
      if (submit) await pressKeyCdp(cdp, 'Enter');
    });
    if (submit) return runs.done(call, tabId, { ...extra, ...(await settleAfterInput(call, tabId, before)) });
    const held = await orNull(access.callOn(cdp, target.backendNodeId, EXECUTOR_FIXED_FUNCTIONS.heldText));
    const message = facts && typeof held === 'string' ? becameOf(text, held, facts) : '';
    return runs.done(call, tabId, { ...extra, ...(message && { message }) });
  }

  /** Fields cut, mend or refuse what is written, and some keep what they had. */
  function becameOf(text: string, held: string, { isFilled, isRich }: InspectFacts): string {
    if (bare(held) === '' && bare(text) !== '') return HOLDS_NOTHING;
    if (!bare(held).includes(bare(text))) return `The field now holds ${JSON.stringify(cut(held, MAX_SHOWN))}.`;
    return isFilled ? (isRich ? ADDED : REPLACED) : '';
  }

  async function select(call: Call<'browser.select_option'>): Promise<ActionResult> {
    const { tabId, cdp, target, facts, show, extra } = await fieldOf(call);
    const field = sensitiveOfFacts(facts);
    if (field) return sensitive(call, tabId, field);
    await show(SHORT_HOLD_MS);
    const { selectOptions } = EXECUTOR_FIXED_FUNCTIONS;
    const answer = await sendInput(tabId, () =>
      access.callOn(cdp, target.backendNodeId, selectOptions, [call.args.values]),
    );
    const { ok, reason } = isRecord(answer) ? answer : {};
    if (ok !== true) throw new Failure(reason === 'option_not_found' ? 'option_not_found' : 'not_a_select');
    return runs.done(call, tabId, extra);
  }

  async function pressKey(call: Call<'browser.press_key'>): Promise<ActionResult> {
    const tab = access.cdpOf(call);
    const { tabId, cdp } = tab;
    const parsed = parseKey(call.args.key);
    if (!parsed) throw new Failure('key_unknown', 'Unknown key.');
    // It may be a password, and the page would have it.
    if (isPaste(parsed)) throw new CallRefused('argument_forbidden', CLIPBOARD);
    const isEnter = parsed.key === 'Enter';
    const typesText = parsed.text !== undefined && !isEnter;
    /** What must come before the key may be sent. */
    async function inWay(): Promise<ActionResult | null> {
      if (!typesText && !isEnter) return null;
      const facts = await access.inspectActive(tab);
      const field =
        sensitiveOfFacts(facts) ??
        (facts?.editable ? inAppBrowserSensitiveFieldOfNameV1(`${facts.words} ${facts.hint}`) : null);
      if (typesText && field) return sensitive(call, tabId, field);
      const presses = facts?.pressable && (isEnter || parsed!.key === ' ');
      const isPlain = parsed!.modifiers === 0;
      // Written over several lines, a text gets a new one with any Enter that sends nothing.
      const isNewLine = isShiftAlone(parsed!) && (facts?.tag === 'textarea' || facts?.isRich);
      const sends = isEnter && facts?.inForm && !presses && !isNewLine;
      const form = sends ? enterOutOfBounds(facts) : null;
      const sent = isPlain ? (form ?? (field ? 'submit_form' : null)) : form === 'submit_form' ? null : form;
      const category = presses ? clickOutOfBounds(facts, '') : sends ? sent : null;
      mustBeAsAgreed(call, facts);
      return asked(call, tabId, category, facts);
    }
    const first = await inWay();
    if (first) return first;
    runs.mark(call.run, tabId, call.request.label);
    const last = lastCursor.get(tabId);
    const isTop = last?.x === NAVIGATION_CURSOR_POINT.x && last.y === NAVIGATION_CURSOR_POINT.y;
    const to = last && !isTop ? last : CENTRE;
    await showCursor(call, tabId, { kind: 'type', to, rect: null, direction: null, holdMs: SHORT_HOLD_MS });
    // The arrow took its time, and something else may have the focus by now.
    const since = await inWay();
    if (since) return since;
    const before = lookBefore(call, tabId);
    await sendInput(tabId, () => pressKeyCdp(cdp, call.args.key));
    return runs.done(call, tabId, isEnter ? await settleAfterInput(call, tabId, before) : {});
  }

  async function scroll(call: Call<'browser.scroll'>): Promise<ActionResult> {
    const { tabId, cdp } = access.cdpOf(call);
    const { direction, amount = SCROLL_AMOUNT, ref } = call.args;
    const target = ref === undefined ? null : await targets.boxOf(cdp, tabId, ref, true);
    const viewport = target?.viewport ?? (await viewportOf(cdp));
    const { x, y } = middleOf(target?.box ?? { x: 0, y: 0, ...viewport });
    const [across, down] = SCROLL_DELTAS[direction];
    const step = SCROLL_STEP_PX * amount;
    runs.mark(call.run, tabId, call.request.label);
    const to = pointRatio({ x, y }, viewport);
    const rect = target?.rect ?? null;
    await showCursor(call, tabId, { kind: 'scroll', to, rect, direction, holdMs: SHORT_HOLD_MS });
    await sendInput(tabId, () =>
      cdp('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: across * step, deltaY: down * step }),
    );
    await sleep(call, clock, SCROLL_SETTLES_MS);
    return runs.done(call, tabId, rect ? { rect } : {});
  }

  async function wait(call: Call<'browser.wait'>): Promise<ActionResult> {
    const { time, text, textGone } = call.args;
    const tabId = runs.actingTab(call, true)!;
    runs.mark(call.run, tabId, call.request.label);
    const { waitSecondsMax } = IN_APP_BROWSER_V1_LIMITS;
    const ms = Math.min(time ?? waitSecondsMax, waitSecondsMax) * 1000;
    if (text === undefined && textGone === undefined) {
      await sleep(call, clock, ms);
      return runs.done(call, tabId);
    }
    const { cdp } = access.cdpOf(call);
    const until = clock.now() + ms;
    for (;;) {
      // What cannot be read has not gone.
      const page = await orNull(access.readText(cdp));
      const isThere = page !== null && (text === undefined || page.includes(text));
      if (isThere && (textGone === undefined || !page.includes(textGone))) return runs.done(call, tabId);
      if (clock.now() >= until) throw new Failure('wait_timeout', 'The text did not appear / disappear in time.');
      await sleep(call, clock, TEXT_POLL_MS);
    }
  }

  /** Who presses "Delete" and isn't told of the page's own question would take it for done. */
  const told =
    <Tool extends Call['tool']>(act: (call: Call<Tool>) => Promise<ActionResult>) =>
    async (call: Call<Tool>): Promise<ActionResult> => {
      const { boxes, end } = access.cdpOf(call as unknown as Call).hearBoxes();
      try {
        const result = await act(call);
        const box = boxes.find(({ asks }) => asks) ?? boxes[0];
        if (!box || result.outcome !== 'done') return result;
        const said = JSON.stringify(cut(box.message, MAX_SHOWN));
        const message = box.asks ? `The page asked ${said}. ${NOT_AGREED}` : `The page said ${said}.`;
        return { ...result, message: [message, result.message].filter(Boolean).join(' ') };
      } finally {
        end();
      }
    };

  const inTurn = createWorkInTurn<BrowserRun>();
  /** Text goes to where the focus is: what is pressed or written meanwhile would lead it into another field. */
  const alone =
    <Tool extends Call['tool']>(act: (call: Call<Tool>) => Promise<ActionResult>) =>
    (call: Call<Tool>): Promise<ActionResult> =>
      inTurn(call.run, () => {
        stopIfAborted(call);
        // The one before has left it to the person, who writes there now.
        if (call.run.waiting !== null) throw new CallRefused('taken_over', HAS_TAB);
        // A page that hangs holds up only the call that was sent to it.
        const { promise: ended, reject } = Promise.withResolvers<never>();
        call.signal.addEventListener('abort', () => reject(new CallAborted()));
        return Promise.race([told(act)(call), ended]);
      });

  return {
    pointer: alone(pointer),
    type: alone(type),
    select: alone(select),
    pressKey: alone(pressKey),
    scroll: alone(scroll),
    wait,
  };
}
