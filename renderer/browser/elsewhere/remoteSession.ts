/** A browser elsewhere as the window sees it, folded from what its session tells. */
import type {
  BrowserSession,
  BrowserSessionTab,
} from '../../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import { BROWSER_SESSION_LIMITS } from '../../../core-contracts/browser/session.ts';
import { BROWSER_VIEWER_INPUT_EVENTS, type BrowserViewerInput } from '../../../core-contracts/browser/viewerInput.ts';
import type { BrowserElsewhereNews } from '../../../window-contract/requests/browserElsewhere.ts';

type Event<K extends BrowserElsewhereNews['kind']> = Extract<BrowserElsewhereNews, { kind: K }>['event'];

export interface RemoteSession {
  readonly sessionId: string;
  /** Where it runs: in the cloud, or on another computer. */
  readonly plane: string;
  readonly tabs: readonly BrowserSessionTab[];
  readonly activeTabId: string | null;
  /** The latest of each tab. */
  readonly frames: ReadonlyMap<string, Event<'frame'>>;
  readonly cursor: Event<'cursor'> | null;
  readonly notice: Event<'notice'> | null;
  /** The latest files that can be saved here. */
  readonly downloads: readonly Event<'notice'>[];
  /** Why nothing more comes: Core's reason, or `refused` and `gone`. */
  readonly end: string | null;
}

const DOWNLOADS = 5;

/** `before`: as it was when the person looked away. */
export const remoteSessionOf = (
  { sessionId, plane, tabs, activeTabId, closeReason }: BrowserSession,
  before: RemoteSession | null = null,
): RemoteSession => ({
  sessionId,
  plane,
  tabs,
  activeTabId,
  end: closeReason,
  frames: new Map(),
  cursor: null,
  notice: null,
  downloads: before?.sessionId === sessionId ? before.downloads : [],
});

const canBeSaved = ({ kind, fileId, bytes }: Event<'notice'>) =>
  kind === 'download' && fileId !== null && (bytes ?? 0) <= BROWSER_SESSION_LIMITS.fileBytes;

/** The very same state when the news changes nothing. */
export function afterNews(held: RemoteSession, { kind, event }: BrowserElsewhereNews): RemoteSession {
  if (event.sessionId !== held.sessionId) return held;
  switch (kind) {
    case 'frame': {
      const before = held.frames.get(event.tabId);
      return before && before.seq >= event.seq
        ? held
        : { ...held, frames: new Map(held.frames).set(event.tabId, event) };
    }
    case 'tab': {
      const { tab, activeTabId, removed } = event;
      const others = held.tabs.filter(one => one.tabId !== tab.tabId);
      const tabs = removed ? others : [...others, tab].toSorted((a, b) => a.order - b.order);
      const frames = removed ? new Map([...held.frames].filter(([id]) => id !== tab.tabId)) : held.frames;
      const before = held.tabs.find(one => one.tabId === tab.tabId);
      const isOver = held.notice?.tabId === tab.tabId && (removed || before?.url !== tab.url);
      return { ...held, tabs, activeTabId, frames, notice: isOver ? null : held.notice };
    }
    case 'cursor':
      return { ...held, cursor: event };
    case 'notice': {
      if (!canBeSaved(event)) return { ...held, notice: event };
      const others = held.downloads.filter(one => one.fileId !== event.fileId);
      return { ...held, downloads: [...others, event].slice(-DOWNLOADS) };
    }
    case 'closed':
      return { ...held, end: event.reason };
    case 'refused':
      return { ...held, end: event.status === 404 ? 'gone' : 'refused' };
    case 'inputEcho':
      return held;
  }
}

interface Waiting {
  tabId: string;
  event: BrowserViewerInput;
}
const isMove = ({ event }: Waiting) => event.kind === 'pointer' && event.type === 'move';

/**
 * Sends what the person does in order, one batch after the other. Of moves in a row only the last one counts. What waits
 * behind a batch that was lost is dropped: Enter must not follow a text that never came.
 */
export function createRemoteInput(
  /** Tells whether it arrived. */
  send: (batch: { tabId: string; seq: number; events: BrowserViewerInput[] }) => Promise<boolean>,
  /** Grows over a reload of the window, too. */
  firstSeq = Date.now(),
) {
  let waiting: Waiting[] = [];
  let isSending = false;
  let seq = firstSeq;
  async function flush() {
    if (isSending) return;
    isSending = true;
    while (waiting.length > 0) {
      const { tabId } = waiting[0]!;
      const other = waiting.findIndex(one => one.tabId !== tabId);
      const most = Math.min(other < 0 ? waiting.length : other, BROWSER_VIEWER_INPUT_EVENTS);
      const events = waiting.slice(0, most).map(({ event }) => event);
      waiting = waiting.slice(most);
      if (!(await send({ tabId, seq: seq++, events }))) waiting = [];
    }
    isSending = false;
  }
  return (tabId: string, event: BrowserViewerInput) => {
    const next = { tabId, event };
    const last = waiting.at(-1);
    if (last && isMove(last) && isMove(next) && last.tabId === tabId) waiting[waiting.length - 1] = next;
    else waiting.push(next);
    void flush();
  };
}
