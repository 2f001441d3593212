/** A browser in the cloud that somebody watches and drives: its pages are pictures, and a click leads to the next one. */
import {
  BROWSER_SESSION_EVENT_TYPES,
  BROWSER_SESSION_TYPE,
  browserSessionRoutes,
} from '../../../core-contracts/browser/session.ts';
import type { Clock } from '../../../shared/clock.ts';
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, serve, stream } from '../server/handlers.ts';
import { type DesktopSession, desktopBrowsers } from './desktopSessions.ts';
import { FORM_PICTURE, SITE_PICTURE } from './sessionPages.ts';

interface Tab {
  tabId: string;
  /** The addresses that it has shown, and which of them it shows. */
  pages: string[];
  at: number;
}
interface Session {
  sessionId: string;
  userId: string;
  conversationId: unknown;
  createdAt: string;
  tabs: Tab[];
  activeTabId: string | null;
  seq: number;
  takenOver: boolean;
  /** Of another computer: what it shows is pushed from there. */
  desktop: DesktopSession | null;
  /** Null is the end. */
  hear: Set<(event: JsonRecord | null) => void>;
}

const HOME = 'https://museum.example/';
const NEXT = 'https://museum.example/tickets';
const TICKETS = 'Two tickets for Saturday\n';
const SIZE = { width: 960, height: 600, viewportWidth: 960, viewportHeight: 600 };

const urlOf = ({ pages, at }: Tab) => pages[at]!;

function toldTab({ activeTabId, takenOver }: Session, tab: Tab, order: number) {
  const url = urlOf(tab);
  const isNext = url === NEXT;
  return {
    tabId: tab.tabId,
    order,
    active: tab.tabId === activeTabId,
    loading: false,
    url,
    canGoBack: tab.at > 0,
    canGoForward: tab.at < tab.pages.length - 1,
    title: isNext ? 'Tickets' : url === HOME ? 'City Museum' : new URL(url).host,
    security: 'secure',
    blockedCode: null,
    group: null,
    openedBy: 'vesk',
    controlledBy: { runId: 'run-in-the-cloud', takenOver, label: 'Looks for the opening hours', waiting: null },
  };
}

function toldSession(session: Session, clock: Clock) {
  const { sessionId, conversationId, createdAt, tabs, activeTabId } = session;
  return {
    type: BROWSER_SESSION_TYPE,
    sessionId,
    plane: 'cloud',
    state: 'active',
    groupKey: null,
    conversationId,
    nodeId: null,
    tabs: tabs.map((tab, at) => toldTab(session, tab, at)),
    activeTabId,
    viewport: { width: SIZE.width, height: SIZE.height },
    cookiePolicy: 'session',
    urlPolicyTier: 'vesk_driven',
    audio: false,
    createdAt,
    lastActivityAt: iso(clock.now()),
    idleReclaimAt: null,
    closedAt: null,
    closeReason: null,
    limits: { maxFps: 8, idleReclaimSeconds: 600, tabsPerSession: 8 },
  };
}

export function browserSessionHandlers(core: Core) {
  const { accounts, runs, clock } = core;
  const desktops = desktopBrowsers(core);
  const sessions = new Map<string, Session>();
  const tell = ({ hear }: Session, event: JsonRecord | null) => hear.forEach(one => void one(event));
  const find = (userId: string, sessionId: string) => {
    const found = sessions.get(sessionId);
    return found?.userId === userId ? found : null;
  };
  const event = (session: Session, kind: keyof typeof BROWSER_SESSION_EVENT_TYPES, facts: JsonRecord) => ({
    type: BROWSER_SESSION_EVENT_TYPES[kind],
    sessionId: session.sessionId,
    ...facts,
  });
  /** All its tabs, and how the one in sight looks. */
  function sight(session: Session): JsonRecord[] {
    const { tabs, activeTabId } = session;
    const active = tabs.find(one => one.tabId === activeTabId);
    const data = active && urlOf(active) === NEXT ? FORM_PICTURE : SITE_PICTURE;
    return [
      ...tabs.map((tab, at) => event(session, 'tab', { tab: toldTab(session, tab, at), activeTabId, removed: false })),
      ...(active
        ? [
            event(session, 'frame', {
              tabId: active.tabId,
              seq: ++session.seq,
              format: 'webp',
              data,
              ...SIZE,
              at: iso(clock.now()),
            }),
          ]
        : []),
    ];
  }
  const show = (session: Session) => sight(session).forEach(one => void tell(session, one));
  function open(session: Session, url = HOME) {
    const tab = { tabId: `tab-${session.tabs.length + 1}-${session.seq}`, pages: [url], at: 0 };
    session.tabs.push(tab);
    session.activeTabId = tab.tabId;
  }
  function begin(userId: string, conversationId: unknown, desktop: DesktopSession | null = null): Session {
    const session: Session = {
      sessionId: hex('browser_session'),
      userId,
      conversationId,
      createdAt: iso(clock.now()),
      tabs: [],
      activeTabId: null,
      seq: 0,
      takenOver: false,
      desktop,
      hear: new Set(),
    };
    if (!desktop) open(session);
    sessions.set(session.sessionId, session);
    return session;
  }
  /** With that of a run which works in the cloud now. */
  function sessionsOf(userId: string): Session[] {
    const all = () => [...sessions.values()].filter(one => one.userId === userId);
    const work = runs.of(userId).find(({ run, script }) => script === 'login' && !run.terminalEventType);
    const chat = work?.run.conversationId;
    if (chat && !all().some(one => one.conversationId === chat)) begin(userId, chat);
    return all();
  }
  const told = (session: Session) => {
    const { desktop } = session;
    const more = desktop && { plane: 'desktop', nodeId: desktop.nodeId, ...desktops.sight(desktop) };
    return { ...toldSession(session, clock), ...more };
  };
  /** Null for one in the cloud. */
  function deliver(session: Session | null, wish: JsonRecord) {
    session?.desktop?.browser.deliver(wish);
    return session?.desktop ? ok() : null;
  }
  function go(tab: Tab, url: string) {
    tab.pages = [...tab.pages.slice(0, tab.at + 1), url];
    tab.at++;
  }

  return serve(browserSessionRoutes, accounts.signedIn, {
    sources: ({ account }) =>
      ok({ cloud: { available: true, reason: 'ok' }, desktops: desktops.sources(account.userId) }),
    sessions: {
      GET: ({ account }) => ok({ sessions: sessionsOf(account.userId).map(told) }),
      POST({ account, body }) {
        const desktop = body['plane'] === 'desktop' ? desktops.find(account.userId, body['nodeId']) : null;
        if (body['plane'] === 'desktop' && !desktop) return notFound('desktop');
        return ok({ session: told(begin(account.userId, own(body, 'conversationId') ?? null, desktop)) });
      },
    },
    session: {
      GET({ account, values }) {
        const session = find(account.userId, values.sessionId);
        return session ? ok({ session: told(session) }) : notFound('browser_session');
      },
      DELETE({ account, values }) {
        const session = find(account.userId, values.sessionId);
        if (!session) return notFound('browser_session');
        tell(session, event(session, 'closed', { reason: 'user_closed' }));
        tell(session, null);
        sessions.delete(session.sessionId);
        return ok();
      },
    },
    events({ account, values, gone }) {
      const session = find(account.userId, values.sessionId);
      if (!session) return notFound('browser_session');
      return stream({ 'content-type': 'text/event-stream', 'cache-control': 'no-store' }, async write => {
        const over = Promise.withResolvers<void>();
        const send = (one: JsonRecord | null) => (one ? write(`data: ${JSON.stringify(one)}\n\n`) : over.resolve());
        session.hear.add(send);
        gone.addEventListener('abort', () => over.resolve(), { once: true });
        if (session.desktop) void desktops.follow(session.desktop, { sessionId: session.sessionId, gone, tell: send });
        else for (const one of sight(session)) send(one);
        await over.promise;
        session.hear.delete(send);
      });
    },
    input({ account, values, body }) {
      const session = find(account.userId, values.sessionId);
      const { tabId, seq, events: given } = body;
      if (deliver(session, { kind: 'input', tabId, events: given })) {
        return ok({ accepted: (given as unknown[]).length, seq, takeover: false });
      }
      const tab = session?.tabs.find(one => one.tabId === body['tabId']);
      if (!session || !tab) return notFound('browser_session');
      const events = body['events'] as JsonRecord[];
      const isNews = !session.takenOver;
      session.takenOver = true;
      const isClick = events.some(one => one['type'] === 'up' && one['kind'] === 'pointer');
      if (isClick && urlOf(tab) === NEXT) {
        const file = { fileId: hex('browser_file'), fileName: 'tickets.txt', bytes: TICKETS.length };
        tell(session, event(session, 'notice', { kind: 'download', tabId: tab.tabId, ...file, at: iso(clock.now()) }));
      } else if (isClick) go(tab, NEXT);
      show(session);
      return ok({ accepted: events.length, seq: body['seq'], takeover: isNews });
    },
    tabs({ account, values, body }) {
      const session = find(account.userId, values.sessionId);
      if (!session) return notFound('browser_session');
      const sent = deliver(session, { kind: 'tab.open', url: body['url'] ?? null });
      if (sent) return sent;
      open(session, String(body['url'] ?? HOME));
      show(session);
      return ok();
    },
    tab: {
      POST({ account, values }) {
        const session = find(account.userId, values.sessionId);
        const sent = deliver(session, { kind: 'tab.activate', tabId: values.tabId });
        if (sent) return sent;
        if (!session?.tabs.some(one => one.tabId === values.tabId)) return notFound('tab');
        session.activeTabId = values.tabId;
        show(session);
        return ok();
      },
      DELETE({ account, values }) {
        const session = find(account.userId, values.sessionId);
        const sent = deliver(session, { kind: 'tab.close', tabId: values.tabId });
        if (sent) return sent;
        const at = session?.tabs.findIndex(one => one.tabId === values.tabId) ?? -1;
        if (!session || at < 0) return notFound('tab');
        const tab = toldTab(session, session.tabs[at]!, at);
        session.tabs.splice(at, 1);
        session.activeTabId = session.tabs[Math.max(0, at - 1)]?.tabId ?? null;
        tell(session, event(session, 'tab', { tab, activeTabId: session.activeTabId, removed: true }));
        show(session);
        return ok();
      },
    },
    file: ({ account, values }) =>
      find(account.userId, values.sessionId)
        ? new Reply(200, TICKETS, { 'content-type': 'application/octet-stream' })
        : notFound('browser_file'),
    handBack({ account, values }) {
      const session = find(account.userId, values.sessionId);
      if (!session || session.desktop) return notFound('tab');
      session.takenOver = false;
      show(session);
      return ok();
    },
    navigate({ account, values, body: { url, command } }) {
      const session = find(account.userId, values.sessionId);
      const wish = { kind: 'navigate', tabId: values.tabId, action: command ?? 'navigate' };
      const sent = deliver(session, { ...wish, ...(typeof url === 'string' && { url }) });
      if (sent) return sent;
      const tab = session?.tabs.find(one => one.tabId === values.tabId);
      if (!session || !tab) return notFound('tab');
      if (typeof url === 'string') go(tab, url);
      else if (command === 'back') tab.at = Math.max(0, tab.at - 1);
      else if (command === 'forward') tab.at = Math.min(tab.pages.length - 1, tab.at + 1);
      show(session);
      return ok();
    },
  });
}
