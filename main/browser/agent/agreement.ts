/** What the person is asked before it is done, and whether their yes still holds when it is. */
import type { OutOfBounds } from '../../../core-contracts/browser/actionRisk.ts';
import type { Clock } from '../../../shared/clock.ts';
import { needsConfirmation, onlyBegins } from './actionRisks.ts';
import type { BrowserRuns, ExecutorHost } from './browserRuns.ts';
import { type ActionResult, type Call, Failure, sleep } from './calls.ts';
import { LONG_NUMBER, PRICE } from './figures.ts';
import type { Agreed, Bears, Terms } from './page/memory.ts';
import type { InspectFacts } from './pageAccess.ts';

const CHANGED =
  'Not done: something else stands there by now than when you looked. Take a new browser.snapshot and go on from that.';
const NOT_AGREED =
  'Not done: the page has changed since the user was asked, so their yes does not count for it. Take a new browser.snapshot, and ask again if it is still what they want.';

const TIME =
  '(?:\\d+\\s*(?::|h|hours?|std\\.?|stunden?|小时|m|mins?|minutes?|minuten?|分钟?)\\s*)+\\d+|\\d+\\s*(?:(?:s|secs?|seconds?|sek|sekunden?|mins?|minutes?|minuten?)\\b|秒|分钟?)';
const FIGURE = new RegExp(`(?<time>${TIME})(?!\\s*(?:ago|前))|(?<price>${PRICE})|${LONG_NUMBER}`, 'giu');
const MAY_MOVE = 0.03;
const LATE_S = 3;
/** How long a text is watched that may move by itself. */
const LOOK_MS = 500;
const LOOKS = 6;

function readFigures(text: string) {
  return [...text.normalize('NFKC').matchAll(FIGURE)].map(([said, time, price = '']) => ({
    said: said.replace(/\s/g, ''),
    /** In the smallest unit that is told. */
    time: time === undefined ? null : time.match(/\d+/g)!.reduce((sum, part) => sum * 60 + Number(part), 0),
    currency: price.replace(/[\d\s.,'’]/g, ''),
    price: Number.parseFloat(
      price
        .replace(/[^\d.,'’]/g, '')
        .replace(/[.,'’](?=\d{3}(?!\d))/g, '')
        .replace(',', '.'),
    ),
  }));
}

/** Of a countdown or a clock. "19:15" and "19:00" are two tables: a countdown that stands there is asked about anew. */
function hasRunOn(was: number, is: number, seconds: number): boolean {
  const moved = Math.abs(is - was);
  const isCountdown = is < was && (was % 5 !== 0 || is % 5 !== 0) && Math.abs(moved - seconds) <= LATE_S;
  return isCountdown || Math.abs(moved * 60 - seconds) <= 60;
}

/** Live prices move a little, and times by as long as the question was open. */
export function isSameBill(before: string, now: string, seconds: number): boolean {
  const [was, is] = [readFigures(before), readFigures(now)];
  return (
    was.length === is.length &&
    was.every(({ said, time, currency, price }, at) => {
      const next = is[at]!;
      if (said === next.said) return true;
      if (time !== null && next.time !== null) return hasRunOn(time, next.time, seconds);
      return next.currency === currency && Math.abs(next.price - price) <= price * MAY_MOVE;
    })
  );
}

function areSameTerms(before: Terms, now: Terms, seconds: number | null): boolean {
  // A page that gives a draft an address of its own stays the same; who comes back to it is where they were.
  const isSamePage = before.url === now.url || (before.entry !== null && before.entry === now.entry);
  // The person may have filled in what was empty, and a list with a field in each row may have got another one.
  let next = 0;
  const isFilledAlike = before.fields.every(value => value === '' || (next = now.fields.indexOf(value, next) + 1) > 0);
  return (
    isSamePage &&
    isFilledAlike &&
    (seconds === null || before.bill === null || isSameBill(before.bill, now.bill ?? '', seconds))
  );
}

export type Agreement = ReturnType<typeof createAgreement>;

export function createAgreement({ runs, host, clock }: { runs: BrowserRuns; host: ExecutorHost; clock: Clock }) {
  const siteIn = (tabId: string) => `${tabId} ${host.executorTab(tabId)?.state.host}`;
  const questionOf = ({ run, request }: Call) => run.asked.get(request.toolCallId);

  /** What the person has allowed. The page may have gone to another site since they were asked: it counts for nothing there. */
  function yesOf(call: Call, tabId: string) {
    const site = siteIn(tabId);
    return (questionOf(call)?.site ?? site) === site ? (call.request.confirmation ?? null) : null;
  }
  const notAllowed = (call: Call, tabId: string, category: OutOfBounds | null) =>
    needsConfirmation(category, yesOf(call, tabId)?.category ?? null);

  /** `isRead`: the assistant named the element by what it had read. Whoever points sees what is there. */
  function holds(call: Call, tabId: string, { isSame, before, now }: InspectFacts, isRead: boolean): boolean {
    const yes = yesOf(call, tabId);
    if (!yes) return isSame || !isRead;
    if (!before || !now) return isSame;
    const since = questionOf(call)?.at ?? runs.snapshots.get(tabId)?.at ?? clock.now();
    return isSame && areSameTerms(before, now, yes.category === 'payment' ? (clock.now() - since) / 1000 : null);
  }

  return {
    notAllowed,

    /**
     * For a press that binds nobody: what has changed farther away doesn't count, nor texts that change once more while one looks,
     * since the page moves them by itself. `look` takes what may change from now on.
     */
    async whenLight(
      call: Call,
      first: InspectFacts | null,
      look: (bears: Bears | null) => Promise<InspectFacts | null>,
    ) {
      let facts = first;
      const [shown, moving] = [new Map<string, string>(), new Set<string>()];
      for (let looks = 0; looks <= LOOKS && facts && !facts.isSame && facts.moved; looks++) {
        const changed = Object.entries(facts.moved);
        for (const [text, come] of changed) {
          if (!shown.has(text)) shown.set(text, come);
          else if (shown.get(text) !== come) moving.add(text);
        }
        if (changed.every(([text]) => moving.has(text))) {
          facts = await look(changed.length === 0 ? 'far' : 'near');
          continue;
        }
        await sleep(call, clock, LOOK_MS);
        facts = await look(null);
      }
      return facts;
    },

    /** What the next look at an element compares it with. */
    of: (call: Call, tabId: string): Agreed => (yesOf(call, tabId) ? (questionOf(call)?.terms ?? 'read') : null),
    holds,
    mustHold(call: Call, tabId: string, facts: InspectFacts | null, isRead: boolean) {
      const yes = yesOf(call, tabId);
      // What nobody could read when they were asked is pressed as it was then.
      const isUnknown = !yes || questionOf(call)?.terms === null;
      if (facts ? holds(call, tabId, facts, isRead) : isUnknown) return;
      throw new Failure('element_not_found', yes ? NOT_AGREED : CHANGED);
    },

    /** Null when it may go on. Nothing has been sent to the page then. `look` reads what they are asked about. */
    async ask(
      call: Call,
      tabId: string,
      category: OutOfBounds | null,
      look: (agreed: 'ask') => Promise<InspectFacts | null>,
    ): Promise<ActionResult | null> {
      const { run, request } = call;
      const open = notAllowed(call, tabId, category);
      if (!open) return null;
      const facts = await look('ask');
      if (open === 'publish' && facts && onlyBegins(facts)) return null;
      const terms = facts?.now ?? null;
      run.asked.set(request.toolCallId, { site: siteIn(tabId), terms, at: clock.now() });
      runs.mark(run, tabId, request.label, 'confirm');
      return { outcome: 'confirmation_required', tabRef: runs.tabRef(run, tabId), category: open };
    },
  };
}
