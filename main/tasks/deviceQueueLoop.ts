/**
 * Looks for messages that the person sent from elsewhere to a conversation of this computer, and has them sent here, one
 * after the other. It waits at Core for a change; a Core that can't do that is asked now and then.
 */
import type { AuthSessionInvalidation } from '../../core-adapter/account/authSessionFailure.ts';
import { coreReconnectDelayMs } from '../../core-adapter/core-access/coreReconnect.ts';
import type { DeviceQueueOrigin, SessionDeviceQueuedMessageV1 } from '../../core-adapter/tasks/deviceQueue.ts';
import {
  DEVICE_QUEUE_ACTIVE_INTERVAL_MS,
  DEVICE_QUEUE_ACTIVE_WINDOW_MS,
  DEVICE_QUEUE_HANDOFF_MS,
  DEVICE_QUEUE_LONG_POLL_WAIT_MS,
  DEVICE_QUEUE_LOOP_INTERVAL_MS,
  DEVICE_QUEUE_UNAVAILABLE_BACKOFF_MS,
  DEVICE_QUEUE_UNAVAILABLE_CODE,
} from '../../core-contracts/tasks/deviceQueue.ts';
import { BoundedMap } from '../../shared/boundedMap.ts';
import { type Cancel, type Clock, passedSince } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { DeviceQueueReleasable, DeviceQueueSummary } from '../../window-contract/requests/deviceQueue.ts';
import { type DeviceQueueClaims, REMOTE_START_FORBIDDEN } from './deviceQueueClaims.ts';
import { type QueueNotice, queueNotice } from './deviceQueueNotices.ts';
import type { DeviceQueueRequests } from './deviceQueueRequests.ts';
import type { PlacementSource, SummaryFailure, SummarySource } from './deviceQueueSummary.ts';

export interface DeviceQueueLoopOptions {
  /** Empty while this computer has none. */
  nodeId(): string;
  isSignedIn(): boolean;
  ownerKey(): string;
  longPoll: SummarySource;
  source: PlacementSource;
  queue: Pick<DeviceQueueRequests, 'list'>;
  claims: Pick<DeviceQueueClaims, 'claim' | 'settle'>;
  busy(conversationId: string): boolean;
  /** Whether the person lets others start work on this computer. */
  autoSendAllowed(): Promise<boolean | null>;
  emit(channel: 'deviceQueue:summary', payload: DeviceQueueSummary): void;
  emit(channel: 'deviceQueue:releasable', payload: DeviceQueueReleasable): void;
  notify(notice: { title: string; body: string; conversationId: string }): void;
  notificationsEnabled(): boolean;
  isForeground(): boolean;
  language(): 'en' | 'zh';
  onSessionRevoked(revocation: AuthSessionInvalidation): void;
  log: Pick<Log, 'info' | 'warn'>;
  clock: Clock;
  random?(): number;
}

const NUDGE_MS = 250;
const SEEN = 1_000;
const QUICK_MS = 1_000;
const QUICK_ANSWERS = 3;
const REFUSED_CLAIMS: ReadonlySet<string> = new Set(['session_queue_not_claimable', 'session_queue_not_found']);
/** The window is about to send it, or the person has just forbidden it. */
const QUIET_CLAIMS: ReadonlySet<string> = new Set(['conversation_busy', REMOTE_START_FORBIDDEN]);
type Waiting = DeviceQueueSummary['conversations'];

/** What belongs to one person in one place. */
const newState = () => ({
  seen: new BoundedMap<string, true>(SEEN),
  handedOff: new BoundedMap<string, number>(SEEN),
  sentSince: new Set<string>(),
  /** The conversations that the person has opened to their other devices: what waited there goes, whatever holds for others. */
  letGo: new BoundedMap<string, ReadonlySet<string>>(SEEN),
  waiting: [] as Waiting,
  unavailable: null as Deadline | null,
  /** Of the long poll. */
  generation: null as string | null,
  nodeId: '',
  lastConversations: [] as readonly string[],
  failures: 0,
  failingSince: 0,
  retry: null as Deadline | null,
  longPollUnavailable: null as Deadline | null,
  quickAnswers: 0,
});

export type DeviceQueueLoop = ReturnType<typeof createDeviceQueueLoop>;

export function createDeviceQueueLoop(options: DeviceQueueLoopOptions) {
  const { nodeId, isSignedIn, ownerKey, longPoll, source, queue, claims, busy, log, clock, random } = options;
  let owner: string | null = null;
  let revokedOwner: string | null = null;
  let state = newState();
  const releasing = new Map<string, Promise<void>>();
  let lastSummary = '';
  let viewing: string | null = null;
  let readNow = true;
  let isLive = false;
  let busyHold = false;
  let active: Deadline | null = null;
  const beActive = () => {
    active = deadlineIn(clock, DEVICE_QUEUE_ACTIVE_WINDOW_MS);
  };
  let inflight: AbortController | null = null;
  let ticking: Promise<void> | null = null;
  let again = false;
  let isRunning = false;
  let cancelTimer: Cancel = () => {};

  const currentOwner = () => (isSignedIn() ? ownerKey() : null);

  function notify(kind: QueueNotice, conversationId: string, origin: DeviceQueueOrigin, count = 1) {
    // Its text is in the chat again.
    if (kind === 'failed') state.sentSince.add(conversationId);
    // The chat shows all but what is lost.
    const isSeen = kind !== 'lost' && conversationId === viewing && options.isForeground();
    if (isSeen || !options.notificationsEnabled()) return;
    try {
      const body = queueNotice(kind, origin, count, options.language());
      options.notify({ title: 'VeskBrell', body, conversationId });
    } catch (error) {
      log.warn(`Device queue notification failed: ${messageOf(error)}`);
    }
  }

  function resetFor(next: string | null) {
    owner = next;
    if (next !== revokedOwner) revokedOwner = null;
    if (state.waiting.length > 0) options.emit('deviceQueue:summary', { conversations: [] });
    state = newState();
    readNow = true;
    lastSummary = '';
  }

  function failed({ code, status, retryAfterMs = null }: SummaryFailure) {
    if (state.failures++ === 0) state.failingSince = clock.now();
    const outageMs = clock.now() - state.failingSince;
    const delay = coreReconnectDelayMs(state.failures, { retryAfterMs, outageMs, ...(random && { random: random() }) });
    state.retry = deadlineIn(clock, delay);
    const at = status ? `, HTTP ${status}` : '';
    const seconds = (delay / 1000).toFixed(1);
    log.warn(`Device queue long poll failed (${code}${at}); retry ${state.failures} in ${seconds} s.`);
  }

  /** The conversations to look at; null for none, and `undefined` where this Core has no summary. */
  async function readLongPoll(node: string, asker: string): Promise<readonly string[] | null | undefined> {
    if (timeLeft(clock, state.longPollUnavailable) > 0) return undefined;
    isLive = true;
    if (state.nodeId !== node) {
      Object.assign(state, { nodeId: node, generation: null, lastConversations: [] });
      readNow = true;
    }
    const wait = busyHold ? DEVICE_QUEUE_ACTIVE_INTERVAL_MS : DEVICE_QUEUE_LONG_POLL_WAIT_MS;
    const waitMs = readNow || state.generation === null ? 0 : wait;
    readNow = false;
    const handle = new AbortController();
    inflight = handle;
    const begun = clock.now();
    const answer = await longPoll.read(node, { generation: state.generation, waitMs, signal: handle.signal });
    if (inflight === handle) inflight = null;
    if (currentOwner() !== asker) return null;
    if (!answer.ok) {
      const { code, revocation } = answer;
      if (code === 'device_queue_aborted') state.retry = null;
      else if (revocation) {
        revokedOwner = asker;
        const why = revocation.code || 'revoked';
        log.info(`Device queue long poll: this sign-in ended (${why}); paused until the next sign-in.`);
        try {
          options.onSessionRevoked(revocation);
        } catch (error) {
          log.warn(`Session revocation handler failed: ${messageOf(error)}`);
        }
      } else if (code === DEVICE_QUEUE_UNAVAILABLE_CODE) {
        state.longPollUnavailable = deadlineIn(clock, DEVICE_QUEUE_UNAVAILABLE_BACKOFF_MS);
        isLive = false;
        return undefined;
      } else failed(answer);
      return null;
    }
    Object.assign(state, { failures: 0, retry: null });
    state.quickAnswers = waitMs > 0 && clock.now() - begun < QUICK_MS ? state.quickAnswers + 1 : 0;
    // What waited for a busy conversation is looked at again.
    if (answer.notModified) return state.lastConversations.length > 0 ? state.lastConversations : null;
    state.generation = answer.generation;
    state.lastConversations = answer.conversations;
    return answer.conversations;
  }

  async function readPlaced(node: string, asker: string): Promise<readonly string[] | null> {
    if (timeLeft(clock, state.unavailable) > 0) return null;
    const answer = await source.read(node);
    if (currentOwner() !== asker) return null;
    if (answer.ok) return answer.conversations;
    if (answer.code === DEVICE_QUEUE_UNAVAILABLE_CODE) {
      state.unavailable = deadlineIn(clock, DEVICE_QUEUE_UNAVAILABLE_BACKOFF_MS);
    }
    return null;
  }

  const isAllowed = async () => (await options.autoSendAllowed().catch(() => null)) === true;
  const isLetGo = ({ conversationId, queueId }: Pick<SessionDeviceQueuedMessageV1, 'conversationId' | 'queueId'>) =>
    state.letGo.get(conversationId)?.has(queueId) === true;

  function release(conversationId: string, items: readonly SessionDeviceQueuedMessageV1[], fresh: ReadonlySet<string>) {
    if (releasing.has(conversationId)) return;
    const asker = owner;
    /** Nothing more can be done now: the next look is not hurried. */
    let isHeldUp = false;
    let wasTold = false;
    const job = async () => {
      for (const item of items) {
        const { queueId } = item;
        if (!isRunning || owner !== asker || currentOwner() !== asker) return;
        if (busy(conversationId)) {
          isHeldUp = true;
          return;
        }
        const claimed = await claims.claim(conversationId, queueId, item, async () => isLetGo(item) || isAllowed());
        if (!claimed.ok) {
          isHeldUp = !REFUSED_CLAIMS.has(claimed.code);
          if (isHeldUp && !QUIET_CLAIMS.has(claimed.code)) log.warn(`Device queue claim failed (${claimed.code}).`);
          return;
        }
        state.handedOff.delete(queueId);
        if (!(await claimed.sent)) return;
        if (fresh.has(queueId) && !wasTold) {
          wasTold = true;
          notify('running', conversationId, claimed.item.originSurface);
        }
      }
    };
    const run = job()
      .catch(() => {})
      .finally(() => {
        releasing.delete(conversationId);
        beActive();
        state.sentSince.add(conversationId);
        if (isHeldUp) busyHold = true;
        else nudge();
      });
    releasing.set(conversationId, run);
  }

  /** Those that the window shows are sent there, so that the person sees where they come from. */
  function handOff(conversationId: string, items: readonly SessionDeviceQueuedMessageV1[]): boolean {
    const now = clock.now();
    const { handedOff } = state;
    if (items.some(({ queueId }) => passedSince(clock, handedOff.get(queueId) ?? now) >= DEVICE_QUEUE_HANDOFF_MS))
      return false;
    const queueIds = items.map(({ queueId }) => queueId).filter(id => !handedOff.has(id));
    for (const id of queueIds) handedOff.set(id, now);
    if (queueIds.length > 0) options.emit('deviceQueue:releasable', { conversationId, queueIds, auto: true });
    return true;
  }

  async function runTick(): Promise<void> {
    isLive = false;
    const node = nodeId();
    const asker = currentOwner();
    if (asker !== owner) resetFor(asker);
    if (asker === null || node === '' || asker === revokedOwner) return;
    await claims.settle();
    if (currentOwner() !== asker) return;
    // Core may have nothing new to tell of the queue: then the next look takes long.
    if (state.sentSince.size > 0) tellWindow(state.waiting);
    const polled = await readLongPoll(node, asker);
    const conversations = polled === undefined ? await readPlaced(node, asker) : polled;
    if (conversations === null) return;
    busyHold = false;
    if (conversations.length > 0) beActive();
    let mayStart = conversations.length > 0 && (await isAllowed());
    const summary: Waiting = [];
    const ids: string[] = [];
    for (const conversationId of conversations) {
      const listed = await queue.list(conversationId);
      // To look at all of them may take a while.
      mayStart &&= await isAllowed();
      if (currentOwner() !== asker || !isRunning) return;
      if (!listed.ok || listed.items.length === 0) continue;
      const { items } = listed;
      const going = mayStart ? items : items.filter(isLetGo);
      summary.push({ conversationId, count: items.length, auto: going.length > 0 });
      ids.push(...items.map(({ queueId }) => queueId));
      const fresh = items.filter(({ queueId }) => !state.seen.has(queueId));
      for (const { queueId } of fresh) state.seen.set(queueId, true);
      if (going.length === 0) {
        if (fresh.length > 0) notify('waiting', conversationId, fresh[0]!.originSurface, fresh.length);
      } else if (conversationId === viewing && busy(conversationId)) {
        // The end of its run brings the queue back.
        busyHold = true;
      } else if (conversationId !== viewing || !handOff(conversationId, going)) {
        release(conversationId, going, new Set(fresh.map(({ queueId }) => queueId)));
      }
    }
    state.waiting = summary;
    // One may have come while another went.
    const text = JSON.stringify([summary, ids]);
    if (text === lastSummary && state.sentSince.size === 0) return;
    lastSummary = text;
    tellWindow(summary);
  }

  function tellWindow(conversations: Waiting) {
    const sent = [...state.sentSince];
    state.sentSince.clear();
    options.emit('deviceQueue:summary', { conversations, ...(sent.length > 0 && { sent }) });
  }

  function nextDelay(): number {
    const retryIn = timeLeft(clock, state.retry);
    if (retryIn > 0) return retryIn;
    if (isLive) return state.quickAnswers >= QUICK_ANSWERS ? DEVICE_QUEUE_ACTIVE_INTERVAL_MS : 0;
    const isActive = releasing.size > 0 || timeLeft(clock, active) > 0;
    return isActive ? DEVICE_QUEUE_ACTIVE_INTERVAL_MS : DEVICE_QUEUE_LOOP_INTERVAL_MS;
  }
  function schedule(ms: number) {
    cancelTimer();
    if (isRunning) cancelTimer = clock.after(ms, () => void tick());
  }

  function tick(): Promise<void> {
    if (ticking) {
      again = true;
      return ticking;
    }
    again = false;
    ticking = runTick()
      .catch(error => log.warn(`Device queue check failed: ${messageOf(error)}`))
      .finally(() => {
        ticking = null;
        schedule(again ? (isLive ? 0 : NUDGE_MS) : nextDelay());
      });
    return ticking;
  }

  function nudge(): void {
    if (!isRunning) return;
    readNow = true;
    if (inflight) inflight.abort();
    if (ticking) again = true;
    else schedule(NUDGE_MS);
  }

  return {
    start(): void {
      if (isRunning) return;
      isRunning = true;
      schedule(NUDGE_MS);
    },
    stop(): void {
      isRunning = false;
      cancelTimer();
      inflight?.abort();
    },
    tick,
    nudge,
    notify,
    /** The window could not send what it was handed, since its chat was busy again: it is handed over once more. */
    notTaken(): void {
      state.handedOff = new BoundedMap(SEEN);
    },
    /** For a page that has heard of none of it. */
    waiting: (): DeviceQueueSummary => ({ conversations: owner === currentOwner() ? state.waiting : [] }),
    /** The person lets this conversation be steered from elsewhere, and with that what waits in it. */
    open(conversationId: string): void {
      state.letGo.set(conversationId, new Set());
    },
    close(conversationId: string): void {
      state.letGo.delete(conversationId);
    },
    letGo(conversationId: string, queueIds: string[]): void {
      // It was closed again meanwhile.
      if (!state.letGo.has(conversationId)) return;
      state.letGo.set(conversationId, new Set(queueIds));
      for (const id of queueIds) state.handedOff.set(id, clock.now());
      options.emit('deviceQueue:releasable', { conversationId, queueIds });
      nudge();
    },
    setViewing(conversationId: string | null): void {
      if (viewing === conversationId) return;
      viewing = conversationId;
      nudge();
    },
  };
}
