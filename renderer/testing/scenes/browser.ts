import {
  DEFAULT_IN_APP_BROWSER_SETTINGS,
  type InAppBrowserControlMark,
  type InAppBrowserGroupState,
  type InAppBrowserNotice,
  type InAppBrowserTabState,
  taskGroupIdFor,
} from '../../../window-contract/browser/inAppBrowserContracts.ts';
import type { Language } from '../../state/settings.ts';
import { playedChats } from '../playedChats.ts';
import type { Scene } from '../scenes.ts';
import { browsersElsewhere } from './browserElsewhere.ts';

const CHAT = 'c0';
const groupId = taskGroupIdFor(CHAT);

/** A square of one colour. */
const icon = (...pixel: number[]) => ({
  width: 32 as const,
  height: 32 as const,
  rgba: btoa(String.fromCharCode(...pixel).repeat(32 * 32)),
});

const tab = (tabId: string, url: string, title: string, more: Partial<InAppBrowserTabState> = {}) => ({
  tabId,
  url,
  title,
  host: url && new URL(url).hostname,
  loading: false,
  progress: 1,
  canGoBack: false,
  canGoForward: false,
  security: url ? ('https' as const) : ('blank' as const),
  blockedCode: null,
  errorCode: null,
  httpStatus: 200,
  groupId: null,
  openedBy: 'user' as const,
  controlled: null,
  discarded: false,
  notices: [],
  favicon: null,
  ...more,
});
type Tab = ReturnType<typeof tab>;

const ferry = (language: Language, more: Partial<InAppBrowserTabState> = {}): Tab =>
  tab(
    't1',
    'https://ferry.example.com/book?at=9:10',
    language === 'zh' ? '海岛渡轮 · 时刻表' : 'Island Ferry – Timetable',
    {
      favicon: icon(19, 79, 122, 255),
      canGoBack: true,
      ...more,
    },
  );

const group = (language: Language, more: Partial<InAppBrowserGroupState> = {}): InAppBrowserGroupState => ({
  groupId,
  conversationId: CHAT,
  name: language === 'zh' ? '周末去海边' : 'Trip to the sea',
  color: 'cyan',
  collapsed: false,
  taskState: 'active',
  conversationDeleted: false,
  ...more,
});

const beside = {
  'place.lena': { route: { page: 'chat', conversationId: CHAT }, conversationId: CHAT },
  'pane.lena': [
    [CHAT, { tabs: [{ id: 'browser', kind: 'browser', ref: 'browser' }], shown: 0, isOpen: true, wish: 680 }],
  ],
};

const browsing = (
  tabs: (language: Language) => Tab[],
  groups: (language: Language) => InAppBrowserGroupState[] = () => [],
  steps: Scene['steps'] = [],
): Scene => ({
  kept: beside,
  answers: language => ({
    'inAppBrowser:snapshot': () => ({
      revision: 1,
      tabs: tabs(language),
      activeTabId: 't1',
      groups: groups(language),
      settings: { ...DEFAULT_IN_APP_BROWSER_SETTINGS },
      partitionMode: 'persistent',
    }),
    'inAppBrowser:setObscured': () => true,
    'inAppBrowser:setBounds': () => true,
    'inAppBrowser:setKeyboardScope': () => true,
    'inAppBrowser:noteConversation': () => true,
    ...browsersElsewhere,
  }),
  steps: [{ wait: 500 }, ...steps],
});

const noticed = (...notices: Omit<InAppBrowserNotice, 'id'>[]): Scene =>
  browsing(language => [
    ferry(language, { notices: notices.map((one, at) => ({ id: `${at}`, ...one }) as InAppBrowserNotice) }),
  ]);

const mark = (more: Partial<InAppBrowserControlMark>): InAppBrowserControlMark => ({
  conversationId: CHAT,
  runId: null,
  label: null,
  since: 0,
  ...more,
});
const held = (
  more: (language: Language) => Partial<InAppBrowserControlMark>,
  page: Partial<InAppBrowserTabState> = {},
): Scene =>
  browsing(
    language => [
      ferry(language, { groupId, openedBy: 'vesk', controlled: mark(more(language)), ...page }),
      tab('t2', 'https://hotel.example.org/', 'Hotel Harbour', { groupId, openedBy: 'vesk' }),
      tab('t3', 'https://news.example.net/', 'The Morning News'),
    ],
    language => [group(language)],
  );

function atWork(): Scene {
  const { answers, ...scene } = held(() => ({ label: 'Writing to the crew' }));
  return {
    ...scene,
    answers: language => ({ ...playedChats({ language, pace: 30 }), ...answers!(language) }),
    steps: [{ wait: 500 }, { click: '.Composer-field' }, { type: '/booking' }, { press: 'Enter' }, { wait: 7_000 }],
  };
}

/** A page in which a run waits for a yes. */
export const askingPage = (runId: string, more: Partial<InAppBrowserTabState> = {}): Scene =>
  held(() => ({ state: 'confirm', label: 'Sending the booking', runId }), more);

export const browserScenes: Readonly<Record<string, Scene>> = {
  'browser-new': browsing(() => [tab('t1', '', '')]),
  'browser-page': browsing(language => [ferry(language)]),
  'browser-popup': noticed(
    { kind: 'lan_address', host: 'nas' } as never,
    { kind: 'popup_blocked', url: 'https://ads.example.net/win?price=1000000' } as never,
  ),
  'browser-download': noticed({
    kind: 'download_blocked',
    url: 'https://ferry.example.com/t.pdf',
    filename: 'timetable-2026.pdf',
    totalBytes: 2_345_678,
  } as never),
  'browser-blocked': browsing(language => [
    ferry(language, { security: 'blocked', blockedCode: 'browser_url_scheme_forbidden' }),
  ]),
  'browser-crashed': browsing(language => [ferry(language, { security: 'error', errorCode: 'crashed' })]),
  'browser-assistant': held(language => ({
    label: language === 'zh' ? '正在选择 9:10 的班次' : 'Choosing the 9:10 crossing',
  })),
  /** Beside the chat whose answer does it. */
  'browser-booking': atWork(),
  'browser-taken-over': held(() => ({ state: 'taken_over' })),
  'browser-your-turn': held(language => ({
    state: 'handoff',
    label: language === 'zh' ? '请填写卡号' : 'Enter the card number',
  })),
  'browser-done': browsing(
    language => [
      ferry(language, { groupId, openedBy: 'vesk' }),
      tab('t2', 'https://hotel.example.org/', 'Hotel Harbour', { groupId, openedBy: 'vesk' }),
      tab('t3', 'https://news.example.net/', 'The Morning News'),
    ],
    language => [
      group(language, {
        taskState: 'done',
        activity: { steps: 12, tabTitle: 'Island Ferry', tabId: 't1', endedAt: 0, ending: 'finished' },
      }),
    ],
  ),
  'browser-many': browsing(language => [
    ferry(language),
    ...Array.from({ length: 20 }, (_, at) => tab(`m${at}`, `https://a${at}.example.org/`, `Page number ${at + 1}`)),
  ]),
  'browser-settings': {
    steps: [{ wait: 300 }, { click: '.Card:last-of-type .Card-row:last-child .Button' }, { wait: 300 }],
    kept: { 'place.lena': { route: { page: 'settings', tab: 'browser' }, conversationId: null } },
    answers: language => browsing(() => []).answers!(language),
  },
};
