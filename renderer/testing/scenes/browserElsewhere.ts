import { browserExtensionRoutes } from '../../../core-contracts/browser/extension.ts';
import { browserSessionRoutes } from '../../../core-contracts/browser/session.ts';
import { FORM_PICTURE, SITE_PICTURE } from '../../../stand-ins/core/browser/sessionPages.ts';
import type { BrowserElsewhereNews } from '../../../window-contract/requests/browserElsewhere.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import { playedChats } from '../playedChats.ts';
import type { Scene, Step } from '../scenes.ts';

const CHAT = 'c0';
const at = '2026-03-02T14:05:00Z';
const id = (prefix: string) => `${prefix}_${'a'.repeat(32)}`;
const [hostId, sessionId] = [id('browser_host'), id('browser_session')];

const host = {
  hostId,
  kind: 'browser_extension',
  label: 'Chrome on the laptop',
  browser: 'chrome',
  state: 'online',
  extensionVersion: '1.12.3',
  lastSeenAt: at,
  createdAt: at,
  capabilities: { sitePermission: 'per_site', tools: [], screenshot: true, frames: true, tabGrants: true },
  activity: { runId: 'run', takenOver: false, awaitingConfirmation: false, url: null, title: 'City Museum' },
};
const idle = { ...host.activity, runId: null, title: null };
const hosts = [
  host,
  {
    ...host,
    hostId: id('browser_host').replace(/a$/, 'b'),
    label: 'Firefox',
    browser: 'firefox',
    state: 'offline',
    activity: idle,
  },
];
const grant = {
  grantId: id('browser_grant'),
  hostId,
  conversationId: CHAT,
  tabRef: 't12',
  windowId: 1,
  site: 'museum.example',
  origins: ['https://museum.example'],
  state: 'active',
  pauseReason: null,
  revokeReason: null,
  controlEpoch: 1,
  documentEpoch: 1,
  url: null,
  title: null,
  createdAt: at,
  lastActionAt: at,
  revokedAt: null,
};
const picture = { mimeType: 'image/webp', data: SITE_PICTURE, width: 960, height: 600, url: null };

const tab = (tabId: string, order: number, more: object = {}) => ({
  tabId,
  order,
  active: order === 0,
  loading: false,
  canGoBack: true,
  canGoForward: false,
  title: 'Tickets',
  url: 'https://museum.example/tickets',
  security: 'secure',
  blockedCode: null,
  group: null,
  openedBy: 'vesk',
  controlledBy: { runId: 'run', takenOver: false, label: 'Looks for the opening hours', waiting: null },
  ...more,
});
const session = {
  type: 'browser_session',
  sessionId,
  plane: 'cloud',
  state: 'active',
  groupKey: null,
  conversationId: CHAT,
  nodeId: null,
  tabs: [tab('a', 0), tab('b', 1, { title: 'City Museum' })],
  activeTabId: 'a',
  viewport: { width: 960, height: 600 },
  cookiePolicy: 'session',
  urlPolicyTier: 'vesk_driven',
  audio: false,
  createdAt: at,
  lastActivityAt: at,
  idleReclaimAt: null,
  closedAt: null,
  closeReason: null,
  limits: { maxFps: 8, idleReclaimSeconds: 600, tabsPerSession: 8 },
};

const answersOf: Readonly<Record<string, object>> = {
  [browserExtensionRoutes.hosts.path()]: { hosts, selectedHostId: hostId },
  [browserExtensionRoutes.pairing.path()]: {
    code: 'KM4T-9ZQP',
    expiresAt: '2999-01-01T12:00:00Z',
    coreOrigin: 'https://core.veskbrell.example',
  },
  [browserExtensionRoutes.frame.path({ browserHostId: hostId })]: {
    frame: { ...picture, title: 'City Museum', capturedAt: at },
  },
  [browserExtensionRoutes.tabGrants.path({ conversationId: CHAT })]: { grants: [grant] },
  [browserSessionRoutes.sources.path()]: {
    cloud: { available: true, reason: 'ok' },
    desktops: [
      { nodeId: id('device_node'), name: 'iMac in the studio', connected: true, available: true, reason: 'ok' },
    ],
  },
  [browserSessionRoutes.sessions.path()]: { sessions: [session] },
};
const elsewhereAnswers = (more: Readonly<Record<string, object>> = {}): FakeAnswers => ({
  'browserElsewhere:request': path => {
    const payload = more[path] ?? answersOf[path];
    return payload
      ? { success: true, status: 200, payload: { ok: true, ...payload } }
      : { success: false, status: 404 };
  },
  'browserElsewhere:watch': () => true,
});
export const browsersElsewhere = elsewhereAnswers();

const beside = (kind: string, ref: unknown) => ({
  'place.lena': { route: { page: 'chat', conversationId: CHAT }, conversationId: CHAT },
  'pane.lena': [[CHAT, { tabs: [{ id: 't', kind, ref }], shown: 0, isOpen: true, wish: 680 }]],
});
const tell = (news: BrowserElsewhereNews): Step => ({ emit: ['browserElsewhere:event', news] });
const frame = tell({
  kind: 'frame',
  event: {
    sessionId,
    tabId: 'a',
    seq: 1,
    format: 'webp',
    data: FORM_PICTURE,
    width: 960,
    height: 600,
    viewportWidth: 960,
    viewportHeight: 600,
    at,
  },
});

const download = (fileName: string, last: string) =>
  tell({
    kind: 'notice',
    event: {
      sessionId,
      noticeId: null,
      kind: 'download',
      tabId: 'a',
      code: null,
      fileName,
      bytes: 40_000,
      at,
      fileId: id('browser_file').replace(/a$/, last),
    },
  });

/** A live session asks for something, and `code` is what comes of a yes. */
const consent = (code: string, steps: Step[] = []): Scene => ({
  kept: { 'place.lena': beside('', null)['place.lena'] },
  answers: () => ({
    'liveConsent:waiting': () => [
      { guidanceId: 'g', chat: CHAT, question: { words: '', kinds: ['camera', 'microphone'], since: 1 } },
    ],
    'liveConsent:decide': () => ({ success: false, code }),
  }),
  steps: [{ wait: 800 }, ...steps],
});

export const browserElsewhereScenes: Readonly<Record<string, Scene>> = {
  'elsewhere-watched': {
    kept: beside('browser-elsewhere', { chat: CHAT }),
    answers: () => browsersElsewhere,
    steps: [{ wait: 2_000 }, frame],
  },
  /** Two minutes before it closes, with the page in the person's hand. */
  'elsewhere-idle': {
    kept: beside('browser-elsewhere', { chat: CHAT }),
    answers: () => {
      const control = { runId: 'run', takenOver: true, label: null, waiting: null };
      const idleReclaimAt = new Date(Date.now() + 90_000).toISOString();
      const left = { ...session, idleReclaimAt, tabs: [tab('a', 0, { controlledBy: control })] };
      return elsewhereAnswers({
        [browserSessionRoutes.sessions.path()]: { sessions: [left] },
        [browserSessionRoutes.session.path({ sessionId })]: { session: left },
      });
    },
    steps: [{ wait: 2_000 }, frame, { click: '.HandLine .Button' }, { wait: 300 }],
  },
  'elsewhere-download': {
    kept: beside('browser-elsewhere', { chat: CHAT }),
    answers: () => ({
      ...browsersElsewhere,
      'browserElsewhere:saveFile': () => ({ success: true, savedTo: '~/Downloads/tickets.pdf' }),
    }),
    steps: [
      { wait: 2_000 },
      frame,
      download('opening-hours.pdf', 'b'),
      download('tickets.pdf', 'a'),
      { wait: 200 },
      { click: '.Remote > .Notice:nth-last-child(2) .Button' },
      { wait: 300 },
    ],
  },
  'elsewhere-consent': consent('live_consent_over'),
  'elsewhere-consent-blocked': consent('live_consent_blocked', [{ click: '.AskChoices .Button' }, { wait: 300 }]),
  'elsewhere-closed': {
    kept: beside('browser-elsewhere', { chat: CHAT }),
    answers: () => browsersElsewhere,
    steps: [{ wait: 2_000 }, frame, tell({ kind: 'closed', event: { sessionId, reason: 'idle' } })],
  },
  'elsewhere-own': { kept: beside('own-browser', hostId), answers: () => browsersElsewhere, steps: [{ wait: 500 }] },
  /** A chat that works in a tab of the person's own browser. */
  'elsewhere-grant': {
    kept: { 'place.lena': beside('', null)['place.lena'] },
    answers: language => ({ ...playedChats({ language }), ...browsersElsewhere }),
    steps: [{ wait: 600 }, { click: '.Composer-field' }, { type: 'Hello' }, { press: 'Enter' }, { wait: 600 }],
  },
};
