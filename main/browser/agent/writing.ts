/** How the assistant writes: into fields, lists and whatever has the keyboard. What only the person may write is left to them. */
import { inAppBrowserSensitiveFieldOfNameV1, type SensitiveField } from '../../../core-contracts/browser/actionRisk.ts';
import type { Clock } from '../../../shared/clock.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { CursorPoint } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import { clickOutOfBounds, enterOutOfBounds, isLight } from './actionRisks.ts';
import type { Agreement } from './agreement.ts';
import type { BrowserRuns } from './browserRuns.ts';
import {
  type ActionResult,
  type Call,
  CallRefused,
  CLIPBOARD,
  Failure,
  MAX_SHOWN,
  orNull,
  sleep,
  stopIfAborted,
} from './calls.ts';
import type { CursorOverlay, ShowCursor } from './cursor.ts';
import type { Effects } from './effects.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import { isPaste, isShiftAlone, parseKey } from './keyParsing.ts';
import { NAVIGATION_CURSOR_POINT } from './navigation.ts';
import { type Cdp, type InspectFacts, type PageAccess, sensitiveOfFacts } from './pageAccess.ts';
import { middleOf, pointRatio, type Targets } from './targets.ts';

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
const TYPING_HOLD_MS = 1_200;
const SHORT_HOLD_MS = 400;
const CENTRE = Object.freeze({ x: 0.5, y: 0.5 });

function* slowParts(text: string) {
  const characters = [...text];
  const size = Math.ceil(characters.length / SLOW_PARTS);
  for (let at = 0; at < characters.length; at += size) yield characters.slice(at, at + size).join('');
}

const ADDED = 'The text was added to what the field held.';
const REPLACED = 'The text replaced what the field held.';
const HOLDS_NOTHING = 'The field holds nothing now: take a new browser.snapshot to see what became of the text.';
const bare = (text: string) => text.replace(/\s+/g, '');

export interface WritingOptions {
  runs: BrowserRuns;
  access: PageAccess;
  targets: Targets;
  agreement: Agreement;
  effects: Effects;
  cursor: CursorOverlay | null;
  showCursor: ShowCursor;
  lastCursor: ReadonlyMap<string, CursorPoint>;
  clock: Clock;
}

export function createWriting(options: WritingOptions) {
  const { runs, access, targets, agreement, effects, cursor, showCursor, lastCursor, clock } = options;

  function sensitive({ run }: Call, tabId: string, field: SensitiveField): ActionResult {
    run.waiting = 'sensitive_field';
    runs.mark(run, tabId, null, 'handoff');
    cursor?.clear(tabId);
    const message = 'Vesk never types this field; the user enters it.';
    return { outcome: 'sensitive_field', tabRef: runs.tabRef(run, tabId), field, message };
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
    const tab = access.cdpOf(call);
    const { tabId, cdp } = tab;
    const { ref } = call.args;
    const look = (agreed = agreement.of(call, tabId)) =>
      access.inspect(cdp, targets.refOf(tabId, ref), agreed, agreement.bears(call));
    const sends = 'submit' in call.args && call.args.submit;
    async function held() {
      const facts = await look();
      agreement.mustHold(call, tabId, facts, true, isLight(sends ? enterOutOfBounds(facts) : null, null, ''));
      return facts;
    }
    const [target, facts] = await agreement.whenSame(call, tabId, () =>
      targets.whileThere(tab, ref, () => Promise.all([targets.boxOf(cdp, tabId, ref, true, true), held()])),
    );
    const show = async (holdMs: number) => {
      runs.mark(call.run, tabId, call.request.label);
      const to = pointRatio(middleOf(target.box), target.viewport);
      await showCursor(call, tabId, { kind: 'type', to, rect: target.rect, direction: null, holdMs });
      // The arrow took its time, and bringing the field into view may have filled the row anew.
      await agreement.whenSame(call, tabId, held);
    };
    /** What the assistant writes or chooses there is its own work. */
    const done = async (extra: object) => {
      await effects.noteWork(tabId, note =>
        access.callOn(cdp, target.backendNodeId, note, [], targets.refOf(tabId, ref).readAt),
      );
      return runs.done(call, tabId, { rect: target.rect, targetRef: ref, ...extra });
    };
    return { tabId, cdp, target, facts, look, show, done };
  }

  async function type(call: Call<'browser.type'>): Promise<ActionResult> {
    const { element, text, submit = false, slowly = false } = call.args;
    const { tabId, cdp, target, facts, look, show, done } = await fieldOf(call);
    const field =
      sensitiveOfFacts(facts) ??
      inAppBrowserSensitiveFieldOfNameV1(target.name) ??
      inAppBrowserSensitiveFieldOfNameV1(facts?.hint) ??
      inAppBrowserSensitiveFieldOfNameV1(element);
    if (field) return sensitive(call, tabId, field);
    const example = facts?.tag === 'input' && !facts.disabled ? SET_WHOLE.get(facts.type) : undefined;
    if (facts && !facts.editable && !example) throw new Failure('not_editable', 'This element does not take text.');
    const question = submit && (await agreement.ask(call, tabId, enterOutOfBounds(facts) ?? 'submit_form', look));
    if (question) return question;
    await show(TYPING_HOLD_MS);
    const before = effects.lookBefore(call, tabId);
    const { prepareType, setValue } = EXECUTOR_FIXED_FUNCTIONS;
    const isReady = await (example
      ? access.callOn(cdp, target.backendNodeId, setValue, [text.trim()])
      : access.callOn(cdp, target.backendNodeId, prepareType));
    if (isReady !== true) {
      throw example
        ? new Failure('not_editable', `This field takes a value like ${example}.`)
        : new Failure('not_focusable', 'The element could not be focused.');
    }
    await effects.send(tabId, async () => {
      if (!example && !slowly) await cdp('Input.insertText', { text });
      for (const part of !example && slowly ? slowParts(text) : []) {
        stopIfAborted(call);
        await writeAsKeys(cdp, part);
        await sleep(call, clock, SLOW_TYPING_MS);
      }
      if (submit) await pressKeyCdp(cdp, 'Enter');
    });
    if (submit) return done(await effects.settle(call, tabId, before));
    const held = await orNull(access.callOn(cdp, target.backendNodeId, EXECUTOR_FIXED_FUNCTIONS.heldText));
    const message = facts && typeof held === 'string' ? becameOf(text, held, facts) : '';
    return done(message ? { message } : {});
  }

  /** Fields cut, mend or refuse what is written, and some keep what they had. */
  function becameOf(text: string, held: string, { isFilled, isRich }: InspectFacts): string {
    if (bare(held) === '' && bare(text) !== '') return HOLDS_NOTHING;
    if (!bare(held).includes(bare(text))) return `The field now holds ${JSON.stringify(cut(held, MAX_SHOWN))}.`;
    return isFilled ? (isRich ? ADDED : REPLACED) : '';
  }

  async function select(call: Call<'browser.select_option'>): Promise<ActionResult> {
    const { tabId, cdp, target, facts, show, done } = await fieldOf(call);
    const field = sensitiveOfFacts(facts);
    if (field) return sensitive(call, tabId, field);
    await show(SHORT_HOLD_MS);
    const { selectOptions } = EXECUTOR_FIXED_FUNCTIONS;
    const answer = await effects.send(tabId, () =>
      access.callOn(cdp, target.backendNodeId, selectOptions, [call.args.values]),
    );
    const { ok, reason } = isRecord(answer) ? answer : {};
    if (ok !== true) throw new Failure(reason === 'option_not_found' ? 'option_not_found' : 'not_a_select');
    return done({});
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
    const inWay = () => agreement.whenSame(call, tabId, inWayNow);
    async function inWayNow(): Promise<ActionResult | null> {
      if (!typesText && !isEnter) return null;
      const look = (agreed = agreement.of(call, tabId)) => access.inspectActive(tab, agreed);
      const facts = await look();
      const field =
        sensitiveOfFacts(facts) ??
        (facts?.editable ? inAppBrowserSensitiveFieldOfNameV1(`${facts.words} ${facts.hint}`) : null);
      if (typesText && field) return sensitive(call, tabId, field);
      const presses = facts?.pressable && (isEnter || parsed!.key === ' ');
      const isPlain = parsed!.modifiers === 0;
      // Written over several lines, a text gets a new one with any Enter that sends nothing.
      const isNewLine = isShiftAlone(parsed!) && (facts?.tag === 'textarea' || facts?.isRich);
      const sends = isEnter && !presses && !isNewLine;
      const form = sends ? enterOutOfBounds(facts) : null;
      const sent = isPlain
        ? (form ?? (field && facts?.inForm ? 'submit_form' : null))
        : form === 'submit_form'
          ? null
          : form;
      const category = presses ? clickOutOfBounds(facts, '') : sends ? sent : null;
      agreement.mustHold(call, tabId, facts, false);
      return agreement.ask(call, tabId, category, look);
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
    const before = effects.lookBefore(call, tabId);
    await effects.send(tabId, () => pressKeyCdp(cdp, call.args.key));
    const told = isEnter ? await effects.settle(call, tabId, before) : {};
    await effects.noteWork(tabId, note => access.callGlobal(cdp, note));
    return runs.done(call, tabId, told);
  }

  return { type, select, pressKey };
}
