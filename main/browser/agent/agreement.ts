/** What the person is asked before it is done, and whether their yes still holds when it is. */
import type { OutOfBounds } from '../../../core-contracts/browser/actionRisk.ts';
import type { Clock } from '../../../shared/clock.ts';
import { isPaid, needsConfirmation, onlyBegins } from './actionRisks.ts';
import type { BrowserRuns, ExecutorHost } from './browserRuns.ts';
import { type ActionResult, type Call, Failure, Gone, sleep } from './calls.ts';
import { LONG_NUMBER, PRICE } from './figures.ts';
import { makeAgreeing } from './page/agreeing.ts';
import type { Changes } from './page/comparing.ts';
import type { Agreed, Bears } from './page/memory.ts';
import type { InspectFacts } from './pageAccess.ts';

const CHANGED =
  'Not done: something else stands there by now than when you looked. Take a new browser.snapshot and go on from that.';
const NOT_AGREED =
  'Not done: the page has changed since the user was asked, so their yes does not count for it. Take a new browser.snapshot, and ask again if it is still what they want.';

/** As long as a headline stands that is being typed. */
const LOOK_MS = 100;

/** Something beside the element has changed, and may come round again. */
class Changed extends Failure {
  readonly moved: Changes;
  readonly isLight: boolean;
  constructor(detail: string, moved: Changes, isLight: boolean) {
    super('element_not_found', detail);
    this.moved = moved;
    this.isLight = isLight;
  }
}
/** What one call has seen of it. */
interface Watch {
  url: string | undefined;
  since: number;
  changedAt: number;
  shown: Map<string, string>;
  /** Texts that have changed once more: the page moves them by itself. */
  moving: Set<string>;
  bears: Bears | null;
}

const { isSamePage, isSamePrice, areSameTerms } = makeAgreeing(PRICE, LONG_NUMBER);

export interface AgreementOptions {
  runs: BrowserRuns;
  host: ExecutorHost;
  clock: Clock;
  timings: { standsMs: number; roundMs: number };
}
export type Agreement = ReturnType<typeof createAgreement>;

export function createAgreement({ runs, host, clock, timings }: AgreementOptions) {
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
  function holds(call: Call, tabId: string, facts: InspectFacts, isRead: boolean): boolean {
    const { isSame, before, now } = facts;
    const yes = yesOf(call, tabId);
    if (!yes) return isSame || !isRead;
    if (!before || !now) return isSame;
    return isSame && areSameTerms(before, now) && (!isPaid(yes.category, facts) || isSamePrice(before, now));
  }

  const watches = new WeakMap<Call, Watch>();
  const urlOf = (tabId: string) => host.executorTab(tabId)?.state.url.split('#')[0];
  function beginWatch(call: Call, tabId: string): Watch {
    const now = clock.now();
    const begun = { url: urlOf(tabId), since: now, changedAt: now, shown: new Map(), moving: new Set<string>() };
    const watch = { ...begun, bears: null };
    watches.set(call, watch);
    runs.mark(call.run, tabId, call.request.label);
    return watch;
  }
  /** Whether more may change beside it from now on. */
  function bearsMore(watch: Watch, { moved, isLight }: Changed): boolean {
    const { shown, moving, bears } = watch;
    for (const [text, come] of Object.entries(moved)) {
      if (shown.get(text) === come) continue;
      if (shown.has(text)) moving.add(text);
      shown.set(text, come);
      watch.changedAt = clock.now();
    }
    if (!isLight || bears === 'near') return false;
    if (bears === 'far' && !Object.keys(moved).every(text => moving.has(text))) return false;
    watch.bears = bears ? 'near' : 'far';
    return true;
  }

  return {
    notAllowed,

    /**
     * Does it as soon as all stands there again as it was read, or as the person agreed to it. What binds nobody is done beside texts
     * that the page moves by itself, too.
     */
    async whenSame<T>(call: Call, tabId: string, work: () => Promise<T>): Promise<T> {
      for (;;) {
        try {
          return await work();
        } catch (error) {
          if (!(error instanceof Changed)) throw error;
          const watch = watches.get(call) ?? beginWatch(call, tabId);
          if (bearsMore(watch, error)) continue;
          const now = clock.now();
          const isOver = now - watch.changedAt > timings.standsMs || now - watch.since > timings.roundMs;
          if (isOver || urlOf(tabId) !== watch.url) throw error;
          await sleep(call, clock, LOOK_MS);
        }
      }
    },
    bears: (call: Call) => watches.get(call)?.bears ?? null,

    /** What the next look at an element compares it with. */
    of: (call: Call, tabId: string): Agreed => (yesOf(call, tabId) ? (questionOf(call)?.terms ?? 'read') : null),
    holds,
    /** `isLight`: it binds nobody. */
    mustHold(call: Call, tabId: string, facts: InspectFacts | null, isRead: boolean, isLight = false) {
      const yes = yesOf(call, tabId);
      // What nobody could read when they were asked is pressed as it was then.
      const isUnknown = !yes || questionOf(call)?.terms === null;
      if (facts ? holds(call, tabId, facts, isRead) : isUnknown) return;
      const { moved = null, before, now } = facts ?? {};
      const detail = yes ? NOT_AGREED : CHANGED;
      const isElsewhere = before && now && !isSamePage(before, now);
      if (isElsewhere) throw new Failure('element_not_found', detail);
      throw moved ? new Changed(detail, moved, isLight || facts!.isOffer) : new Gone(detail);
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
      const { before = null, now: terms = null } = facts ?? {};
      // The question is put in the assistant's words, which name the price that it has read.
      if (facts && isPaid(open, facts) && before && terms && !isSamePrice(before, terms)) {
        throw new Failure('element_not_found', CHANGED);
      }
      const told = before?.bill ? { bill: before.bill, at: before.at } : {};
      run.asked.set(request.toolCallId, { site: siteIn(tabId), terms: terms && { ...terms, ...told } });
      runs.mark(run, tabId, request.label, 'confirm');
      return { outcome: 'confirmation_required', tabRef: runs.tabRef(run, tabId), category: open };
    },
  };
}
