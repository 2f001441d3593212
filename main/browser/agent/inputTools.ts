/** What the assistant does in a page, one thing after the other. The person sees where, and can stop it. */
import { IN_APP_BROWSER_V1_LIMITS } from '../../../core-contracts/browser/actionRecords.ts';
import type { Clock } from '../../../shared/clock.ts';
import { cut } from '../../../shared/reading/values.ts';
import { createWorkInTurn } from '../../../shared/workByKey.ts';
import type { CursorPoint } from '../../../window-contract/browser/inAppBrowserCursor.ts';
import { type AgreementOptions, createAgreement } from './agreement.ts';
import type { BrowserRun, BrowserRuns, ExecutorHost } from './browserRuns.ts';
import {
  type ActionResult,
  type Call,
  CallAborted,
  CallRefused,
  Failure,
  HAS_TAB,
  MAX_SHOWN,
  orNull,
  sleep,
  stopIfAborted,
} from './calls.ts';
import type { CursorOverlay, ShowCursor } from './cursor.ts';
import type { Echoes } from './echoes.ts';
import { createEffects } from './effects.ts';
import type { Navigation } from './navigation.ts';
import type { PageAccess } from './pageAccess.ts';
import { createPointer } from './pointer.ts';
import { middleOf, pointRatio, type Targets, viewportOf } from './targets.ts';
import { createWriting } from './writing.ts';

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
  timings: AgreementOptions['timings'];
}

const SCROLL_STEP_PX = 120;
const SCROLL_AMOUNT = 3;
const SCROLL_SETTLES_MS = 150;
const SCROLL_HOLD_MS = 400;
const SCROLL_DELTAS = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] } as const;
const TEXT_POLL_MS = 250;
const NOT_AGREED = 'It was answered with No: take a new browser.snapshot to see what became of it.';

export function createInputTools(options: InputToolsOptions) {
  const { runs, access, targets, showCursor, clock } = options;
  const effects = createEffects(options);
  const parts = { ...options, effects, agreement: createAgreement(options) };
  const writing = createWriting(parts);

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
    await showCursor(call, tabId, { kind: 'scroll', to, rect, direction, holdMs: SCROLL_HOLD_MS });
    await effects.send(tabId, () =>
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
    pointer: alone(createPointer(parts)),
    type: alone(writing.type),
    select: alone(writing.select),
    pressKey: alone(writing.pressKey),
    scroll: alone(scroll),
    wait,
  };
}
