/** How the assistant's work reaches a page: one guarded way for commands, and the fixed functions alone. */
import type { Protocol } from 'devtools-protocol';
import type ProtocolMapping from 'devtools-protocol/types/protocol-mapping.js';
import { isRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { type SecureFieldKind, sensitiveOfAttributes } from '../../shared/pictures/secureFields.ts';
import { askPage, PageCallError } from '../../shared/views/pageCalls.ts';
import { UNRESPONSIVE } from '../browserTab.ts';
import type { BrowserRuns, ExecutorHost, SnapshotRef } from './browserRuns.ts';
import { type Call, CallAborted, Failure, orNull, stopIfAborted } from './calls.ts';
import type { Echoes } from './echoes.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import type { Terms } from './page/agreeing.ts';
import type { Changes } from './page/comparing.ts';
import type { Agreed, Bears } from './page/memory.ts';
import type { TabDebuggers } from './tabDebuggers.ts';

export const EXECUTOR_ISOLATED_WORLD = 'vesk-browser-executor';

type Commands = ProtocolMapping.Commands;
export interface Cdp {
  <C extends keyof Commands>(method: C, params?: Commands[C]['paramsType'][0]): Promise<Commands[C]['returnType']>;
  /** The outermost frame that it reaches. Its id stays while pages come and go. */
  readonly top: { frameId?: string | undefined };
}

/** An element that the fixed functions can be run on. */
export interface HeldElement {
  /** `others` are further elements, which the function gets after the values: those that are still there. */
  call(functionDeclaration: string, values?: readonly unknown[], others?: readonly number[]): Promise<unknown>;
  /** The element that it was read at, where that is another one. */
  readAt: readonly number[];
  release(): void;
}

export interface InspectFacts {
  tag: string;
  type: string;
  autocomplete: string;
  role: string;
  /** Of a link that does nothing else: the address of another page. */
  leadsTo: string;
  /** One of several, such as a tab: a press only chooses. */
  isChoice: boolean;
  /** That is all it does. */
  opensMenu: boolean;
  /** Beside fields that hold nothing of one's own, such as filters or a voucher. */
  isSetting: boolean;
  /** A price stands near it, in no longer a text than somebody reads there. */
  isPriced: boolean;
  /** What stands there is called as the button is behind its verb. */
  isNamed: boolean;
  /** Of what only answers, such as "Yes": what it agrees to, line by line. */
  asked: string;
  /** Of a price alone: the last lines above it. */
  above: string;
  inForm: boolean;
  personal: boolean;
  payment: boolean;
  posting: boolean;
  isSubmit: boolean;
  /** What the first button of its form says. */
  submits: string;
  isFile: boolean;
  download: boolean;
  editable: boolean;
  isSelect: boolean;
  disabled: boolean;
  /** A press on it sets nothing off. */
  isInert: boolean;
  words: string;
  /** Its other names, such as those of pictures in it. */
  told: string;
  hint: string;
  /** Of the field beside it in which something is written. */
  beside: string;
  /** Enter and Space press it. */
  pressable: boolean;
  hasFocus: boolean;
  /** Keeps what it holds when the assistant writes into it. */
  isRich: boolean;
  isFilled: boolean;
  /** It is the one that was read, or that the person was asked about. */
  isSame: boolean;
  /** Of one that isn't the same: what has changed beside it, and may come round again. Null where it has become another thing. */
  moved: Changes | null;
  /** Beside that the title and the price right above it are as they were. */
  isOffer: boolean;
  /** What a yes was given for, and what stands there now. */
  before: Terms | null;
  now: Terms | null;
}

const MAX_ADDRESS = 2_000;

export function readInspectFacts(value: unknown): InspectFacts | null {
  if (!isRecord(value)) return null;
  const words = (name: string, max: number) => (typeof value[name] === 'string' ? cut(value[name], max) : '');
  const flag = (name: string) => value[name] === true;
  return {
    tag: words('tag', 40),
    type: words('type', 40),
    autocomplete: words('autocomplete', 100),
    role: words('role', 40),
    leadsTo: words('leadsTo', MAX_ADDRESS),
    isChoice: flag('isChoice'),
    opensMenu: flag('opensMenu'),
    isSetting: flag('isSetting'),
    isPriced: flag('isPriced'),
    isNamed: flag('isNamed'),
    asked: words('asked', 2_000),
    above: words('above', 300),
    inForm: flag('inForm'),
    personal: flag('personal'),
    payment: flag('payment'),
    posting: flag('posting'),
    isSubmit: flag('isSubmit'),
    submits: words('submits', 120),
    isFile: flag('isFile'),
    download: flag('download'),
    editable: flag('editable'),
    isSelect: flag('isSelect'),
    disabled: flag('disabled'),
    isInert: flag('isInert'),
    words: words('words', 120),
    told: words('told', 200),
    hint: words('hint', 200),
    beside: words('beside', 200),
    pressable: flag('pressable'),
    hasFocus: flag('hasFocus'),
    isRich: flag('isRich'),
    isFilled: flag('isFilled'),
    isSame: value['isSame'] !== false,
    isOffer: flag('isOffer'),
    // Made by our own function there.
    moved: (value['moved'] ?? null) as InspectFacts['moved'],
    before: (value['before'] ?? null) as Terms | null,
    now: (value['now'] ?? null) as Terms | null,
  };
}

export const sensitiveOfFacts = (facts: InspectFacts | null): SecureFieldKind | null =>
  facts && sensitiveOfAttributes(facts);

const isForbidden = (method: string) =>
  method === 'Runtime.evaluate' || method === 'Runtime.compileScript' || method.startsWith('Debugger.');
const isInput = (method: string) =>
  method === 'Input.dispatchMouseEvent' || method === 'Input.dispatchKeyEvent' || method === 'Input.insertText';

export interface PageAccessOptions {
  runs: BrowserRuns;
  host: ExecutorHost;
  debuggers: TabDebuggers;
  echoes: Echoes;
}

export interface PageBox {
  message: string;
  asks: boolean;
}

export interface PageTab {
  tabId: string;
  cdp: Cdp;
  /** What the page says and asks in boxes of its own until `end`. Nobody sees them: each is answered with No. */
  hearBoxes(): { boxes: readonly PageBox[]; end(): void };
  /** The frames of other sites, which have processes of their own. */
  frames(): Promise<{ frameId: string; cdp: Cdp }[]>;
}

const FRAMES_WITHIN_MS = 300;
const MAX_FRAMES = 16;
const GONE_WITHIN_MS = 2_000;
/** Longer than any call may take. */
const COMMAND_WITHIN_MS = 60_000;
/** For a page that let a call run out of time: while its protocol is attached, the platform never says that it hangs. */
const LATE_WITHIN_MS = 5_000;
/** Whoever asks such a page waits for ever, and so would the next call. */
const LOST: Readonly<Record<string, string>> = {
  crashed: 'The page has crashed: load it again with browser.reload, or go to another one.',
  hung: 'The page does not respond any more: load it again with browser.reload, or go to another one.',
};
/** Until the next page comes, the one that is shown answers nothing. */
export const NEXT_PAGE_IS_LATE = 'The next page has not come yet: use browser.wait with a time, or go to another one.';
const lostBy = (code: string) =>
  code === 'closed' ? new Failure('tab_closed') : new Failure('cdp_unavailable', LOST[code] ?? LOST['hung']);
const { inspect: INSPECT, readText: READ_TEXT } = EXECUTOR_FIXED_FUNCTIONS;
const inspected = (answer: Promise<unknown>): Promise<InspectFacts | null> => orNull(answer.then(readInspectFacts));
export const inspectHeld = (element: HeldElement, agreed: Agreed, bears: Bears | null = null) =>
  inspected(element.call(INSPECT, [false, false, agreed, bears], element.readAt));
/** Of what lies at a point: a press there is one on all that is pressed around it, too. */
export const inspectLying = (element: HeldElement, agreed: Agreed) =>
  inspected(element.call(INSPECT, [false, true, agreed]));

/** The page around a frame of another site counts for a yes, too: it alone tells what the assistant has read. */
export function inFrame(inner: InspectFacts, around: InspectFacts, agreed: Agreed): InspectFacts {
  const { isSame, before, now } = around;
  if (agreed === 'read') return { ...inner, isSame, before, now };
  return { ...inner, now: inner.now && now && { ...inner.now, entry: now.entry, url: now.url } };
}

export type PageAccess = ReturnType<typeof createPageAccess>;

export function createPageAccess({ runs, host, debuggers, echoes }: PageAccessOptions) {
  const tops = new WeakMap<object, Cdp['top']>();
  const late = new Set<string>();

  /** The tab that the call acts on, with its protocol attached. */
  function cdpOf(call: Call): PageTab {
    const tabId = runs.actingTab(call, true)!;
    const { contents: page, state } = host.executorTab(tabId, { load: true }) ?? {};
    if (!page || !state) throw new Failure('tab_closed');
    if (state.errorCode === 'crashed') throw lostBy('crashed');
    if (state.errorCode === UNRESPONSIVE) throw lostBy('hung');
    if (!page.debugger) throw new Failure('cdp_unavailable');
    let connection: ReturnType<TabDebuggers['hold']>;
    try {
      connection = debuggers.hold(tabId, 'executor', page);
    } catch (error) {
      throw new Failure('cdp_unavailable', (error as Error)?.message || 'The page could not be controlled.');
    }

    let lost: Failure | null = null;
    const sender = (top: Cdp['top'], sessionId?: string) => {
      const send = async (method: string, params: Record<string, unknown> = {}) => {
        stopIfAborted(call);
        if (lost) throw lost;
        if (isForbidden(method)) throw new Failure('evaluate_forbidden');
        if (isInput(method)) echoes.expectEcho(tabId, method, params);
        try {
          const answer = await askPage(page, () => connection.sendCommand(method, params, sessionId), {
            withinMs: late.has(tabId) ? LATE_WITHIN_MS : COMMAND_WITHIN_MS,
            outlives: ['navigated', 'opened_window'],
          });
          late.delete(tabId);
          return answer;
        } catch (error) {
          const isOnItsWay = host.executorTab(tabId)?.state.loading ?? false;
          if (error instanceof PageCallError && error.code === 'late' && isOnItsWay) {
            throw (lost = new Failure('cdp_unavailable', NEXT_PAGE_IS_LATE));
          }
          if (error instanceof PageCallError) throw (lost = lostBy(error.code));
          throw error;
        } finally {
          // Also after an answer: what follows would mark the page as the assistant's again.
          stopIfAborted(call);
        }
      };
      return Object.assign(send, { top }) as Cdp;
    };
    const top = tops.get(connection) ?? {};
    tops.set(connection, top);
    const cdp = sender(top);

    async function framesIn(around: Cdp) {
      const found: { frameId: string; cdp: Cdp }[] = [];
      const hear = (_event: unknown, method: string, params: unknown) => {
        if (method !== 'Target.attachedToTarget' || !isRecord(params)) return;
        const { sessionId, targetInfo } = params as {
          sessionId: string;
          targetInfo: { type: string; targetId: string };
        };
        const frameId = targetInfo.targetId;
        if (targetInfo.type === 'iframe') found.push({ frameId, cdp: sender({ frameId }, sessionId) });
      };
      const options = { waitForDebuggerOnStart: false, flatten: true } as const;
      connection.on('message', hear);
      try {
        // Off and on again: those that are there already are told of once more.
        await around('Target.setAutoAttach', { ...options, autoAttach: false });
        await Promise.race([
          around('Target.setAutoAttach', { ...options, autoAttach: true }),
          new Promise((_, late) => setTimeout(late, FRAMES_WITHIN_MS, new Error('late')).unref()),
        ]);
      } finally {
        connection.off('message', hear);
      }
      return found;
    }
    /** Those within such frames, too: many a payment is made two deep. */
    async function frames() {
      const found = new Map<string, { frameId: string; cdp: Cdp }>();
      let level = await framesIn(cdp);
      while (level.length > 0 && found.size < MAX_FRAMES) {
        // Asked side by side, each hears of those of the others.
        const fresh = level.filter(({ frameId }) => !found.has(frameId));
        for (const one of fresh) found.set(one.frameId, one);
        level = (await Promise.all(fresh.map(one => orNull(framesIn(one.cdp))))).flatMap(inner => inner ?? []);
      }
      return [...found.values()];
    }

    function hearBoxes() {
      const boxes: PageBox[] = [];
      const hear = (_event: unknown, method: string, params: unknown) => {
        if (method !== 'Page.javascriptDialogOpening' || !isRecord(params)) return;
        const { type, message } = params as unknown as Protocol.Page.JavascriptDialogOpeningEvent;
        // The person's going away needs no yes.
        if (type !== 'beforeunload') boxes.push({ message, asks: type !== 'alert' });
      };
      connection.on('message', hear);
      // It comes before whatever is sent next.
      void connection.sendCommand('Page.enable').catch(() => {});
      return { boxes, end: () => void connection.off('message', hear) };
    }

    return { tabId, cdp, hearBoxes, frames };
  }

  async function isolatedContext(cdp: Cdp): Promise<number> {
    const { top } = cdp;
    const known = top.frameId;
    const frameId = known ?? (await cdp('Page.getFrameTree'))?.frameTree?.frame?.id;
    if (typeof frameId !== 'string') throw new Failure('cdp_unavailable');
    const options = { frameId, worldName: EXECUTOR_ISOLATED_WORLD, grantUniveralAccess: false };
    try {
      const { executionContextId } = await cdp('Page.createIsolatedWorld', options);
      if (!Number.isSafeInteger(executionContextId)) throw new Failure('cdp_unavailable');
      top.frameId = frameId;
      return executionContextId;
    } catch (error) {
      top.frameId = undefined;
      if (error instanceof CallAborted || known === undefined) throw error;
      return isolatedContext(cdp);
    }
  }

  const readAnswer = ({ exceptionDetails, result }: Commands['Runtime.callFunctionOn']['returnType']): unknown => {
    if (exceptionDetails) {
      throw new Failure('page_script_failed');
    }
    return result?.value;
  };
  const CALL = { returnByValue: true, awaitPromise: false, userGesture: false } as const;

  async function hold(cdp: Cdp, node: number, readAt: readonly number[] = []): Promise<HeldElement> {
    const executionContextId = await isolatedContext(cdp);
    async function resolve(backendNodeId: number): Promise<string> {
      const { object } = await cdp('DOM.resolveNode', { backendNodeId, executionContextId });
      if (typeof object?.objectId !== 'string') throw new Failure('element_not_found');
      return object.objectId;
    }
    const release = (id: string) => void cdp('Runtime.releaseObject', { objectId: id }).catch(() => {});
    const objectId = await resolve(node);
    return {
      async call(functionDeclaration, values = [], others = []) {
        const further = (await Promise.all(others.map(id => orNull(resolve(id))))).filter(id => id !== null);
        const args = [...values.map(value => ({ value })), ...further.map(id => ({ objectId: id }))];
        try {
          return readAnswer(
            await cdp('Runtime.callFunctionOn', { objectId, functionDeclaration, arguments: args, ...CALL }),
          );
        } finally {
          further.forEach(release);
        }
      },
      readAt,
      release: () => release(objectId),
    };
  }

  async function callOn(cdp: Cdp, node: number, ...given: Parameters<HeldElement['call']>): Promise<unknown> {
    const element = await hold(cdp, node);
    try {
      return await element.call(...given);
    } finally {
      element.release();
    }
  }

  /** Where something stands by now that was read at this element. */
  async function findAgain(cdp: Cdp, readAt: number): Promise<number | null> {
    const executionContextId = await isolatedContext(cdp);
    const { object } = await cdp('DOM.resolveNode', { backendNodeId: readAt, executionContextId });
    const call = { functionDeclaration: EXECUTOR_FIXED_FUNCTIONS.findAgain, ...CALL, returnByValue: false };
    const { result } = await cdp('Runtime.callFunctionOn', { objectId: object.objectId!, ...call });
    return result.objectId ? (await cdp('DOM.describeNode', { objectId: result.objectId })).node.backendNodeId : null;
  }

  async function callGlobal(cdp: Cdp, functionDeclaration: string, values: readonly unknown[] = []) {
    const executionContextId = await isolatedContext(cdp);
    const args = values.map(value => ({ value }));
    return readAnswer(
      await cdp('Runtime.callFunctionOn', { executionContextId, functionDeclaration, arguments: args, ...CALL }),
    );
  }

  return {
    cdpOf,
    /** A call of the assistant ran out of time there. */
    noteLate: (tabId: string) => void late.add(tabId),
    /** A page that still hangs could not even make room for the next one. */
    async endIfHung(call: Call, tabId: string) {
      if (!late.has(tabId)) return;
      if (host.executorTab(tabId)?.state.loading) host.command(tabId, 'stop');
      const answer = await orNull(cdpOf(call).cdp('Page.getFrameTree'));
      late.delete(tabId);
      const page = host.executorTab(tabId)?.contents;
      if (answer || !page) return;
      // The end of the old process would else be taken for that of the next page.
      const gone = new Promise<void>(resolve => page.once('render-process-gone', () => resolve()));
      page.forcefullyCrashRenderer();
      await Promise.race([gone, new Promise(late => setTimeout(late, GONE_WITHIN_MS).unref())]);
      stopIfAborted(call);
    },
    hold,
    callOn,
    callGlobal,
    findAgain,
    inspect: (
      cdp: Cdp,
      { backendNodeId, readAt }: Pick<SnapshotRef, 'backendNodeId' | 'readAt'>,
      agreed: Agreed,
      bears: Bears | null = null,
    ) => inspected(callOn(cdp, backendNodeId, INSPECT, [false, false, agreed, bears], readAt)),
    inspectLying: (cdp: Cdp, backendNodeId: number, agreed: Agreed) =>
      inspected(callOn(cdp, backendNodeId, INSPECT, [false, true, agreed])),

    /** What has the keyboard's focus, also within a frame of another site: the page around it knows only of the frame. */
    async inspectActive({ cdp, frames }: PageTab, agreed: Agreed): Promise<InspectFacts | null> {
      const facts = await inspected(callGlobal(cdp, INSPECT, [true, false, agreed]));
      if (!facts || !/^i?frame$/.test(facts.tag)) return facts;
      const inner: InspectFacts[] = [];
      for (const frame of (await orNull(frames())) ?? []) {
        const found = await inspected(callGlobal(frame.cdp, INSPECT, [true, false, agreed]));
        if (found && !/^(?:i?frame|body)$/.test(found.tag)) inner.push(found);
      }
      // Each frame remembers what had the focus in it. Where none says that it has it now, the one that may not be typed into counts.
      const found = inner.find(one => one.hasFocus) ?? inner.find(one => sensitiveOfFacts(one)) ?? inner[0];
      return found ? inFrame(found, facts, agreed) : facts;
    },

    async readText(cdp: Cdp): Promise<string> {
      const answer = await callGlobal(cdp, READ_TEXT);
      return isRecord(answer) && typeof answer['text'] === 'string' ? answer['text'] : '';
    },
  };
}
