/**
 * The words, limits and routes of a browser session: a browser elsewhere that a viewer watches and drives.
 * All values here but `BROWSER_GROUP_COLORS`, `SESSION` and `BROWSER_SESSION_ROUTES` are assumed.
 */
import { ID_FORMS } from '../ids.ts';
import { routes } from '../routes.ts';

export const BROWSER_SESSION_ID = ID_FORMS.sessionId;
export const BROWSER_SESSION_FILE_ID = ID_FORMS.fileId;
export const BROWSER_SESSION_NOTICE_ID = /^[A-Za-z0-9_.:-]{1,128}$/;

export const BROWSER_SESSION_TYPE = 'browser_session';
export const BROWSER_SESSION_EVENT_TYPES = {
  frame: 'browser.session.frame',
  tab: 'browser.session.tab',
  notice: 'browser.session.notice',
  inputEcho: 'browser.session.input',
  cursor: 'browser.session.cursor',
  closed: 'browser.session.closed',
} as const;

export const BROWSER_SESSION_PLANES = ['cloud', 'desktop'] as const;
export const BROWSER_NOTICE_KINDS = ['download', 'popup_blocked', 'page_blocked', 'dialog', 'upload'] as const;
export const BROWSER_GROUP_COLORS = ['blue', 'purple', 'pink', 'red', 'orange', 'yellow', 'green', 'cyan'] as const;

export const BROWSER_SESSION_LIMITS = {
  titleChars: 300,
  groupNameChars: 80,
  labelChars: 200,
  fileNameChars: 255,
  fileBytes: 100 * 1024 * 1024,
  frameDataChars: 4 * 1024 * 1024,
  runIdChars: 512,
} as const;

const SESSION = '/api/browser-sessions/:sessionId';
export const browserSessionRoutes = routes('bff', {
  sessions: { methods: ['GET', 'POST'], path: '/api/browser-sessions' },
  sources: { methods: ['GET'], path: '/api/browser-sessions/sources' },
  session: { methods: ['GET', 'DELETE'], path: SESSION },
  events: { methods: ['GET'], path: `${SESSION}/events` },
  input: { methods: ['POST'], path: `${SESSION}/input` },
  tabs: { methods: ['POST'], path: `${SESSION}/tabs` },
  tab: { methods: ['POST', 'DELETE'], path: `${SESSION}/tabs/:tabId` },
  handBack: { methods: ['POST'], path: `${SESSION}/tabs/:tabId/handback` },
  navigate: { methods: ['POST'], path: `${SESSION}/tabs/:tabId/navigate` },
  file: { methods: ['GET'], path: `${SESSION}/files/:fileId` },
});
export type BrowserSessionRoute = keyof typeof browserSessionRoutes;

/** Core's own paths of the same routes. */
export const BROWSER_SESSION_ROUTES = Object.fromEntries(
  Object.entries(browserSessionRoutes).map(([name, { template }]) => [name, template.replace(/^\/api\//, '/v1/')]),
) as Readonly<Record<BrowserSessionRoute, string>>;
