import type { ConversationSession } from '../../../window-contract/requests/chat.ts';
import type { Language } from '../../state/settings.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import { madeUpConversation, madeUpSettings, madeUpState } from '../madeUp.ts';
import type { Scene } from '../scenes.ts';

const HOUR = 3_600_000;
const TITLES: readonly (readonly [hoursAgo: number, en: string, zh: string])[] = [
  [0.2, 'Moving to Lisbon in May', '五月搬家去里斯本'],
  [0.5, 'Tidy up the Downloads folder', '整理“下载”文件夹'],
  [3, 'Draft the letter to the landlord', '给房东写封信'],
  [
    26,
    'Compare three health insurance offers, with what each one leaves out',
    '比较三份医疗保险，看看各自不包含哪些内容',
  ],
  [28, 'New conversation', 'New conversation'],
  [30, 'Why does the heating knock at night?', '暖气晚上为什么会响？'],
  [76, 'Budget for the kitchen', '厨房装修预算'],
  [90, 'Photos from the lake: rename and sort', '湖边照片：重命名和分类'],
  [130, 'Learn to read sheet music', '学习看五线谱'],
  [300, 'Quarterly report, second version', '季度报告第二版'],
  [420, 'Sourdough that does not work', '做不成功的酸面包'],
  [1400, 'Garden plan', '花园计划'],
  [1500, 'Bike repair', '修自行车'],
  [2400, 'Tax return', '报税'],
];

export const madeUpList = (language: Language): ConversationSession[] => [
  madeUpConversation('pinned', {
    label: language === 'zh' ? '每周购物清单' : 'Weekly shopping list',
    pinned: true,
    updatedAt: Date.now() - 200 * HOUR,
  }),
  ...TITLES.map(([hoursAgo, en, zh], at) =>
    madeUpConversation(`c${at}`, { label: language === 'zh' ? zh : en, updatedAt: Date.now() - hoursAgo * HOUR }),
  ),
];

const open = { 'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' } };
const WAIT = { reason: 'user_action', since: '2026-12-30T10:00:00.000Z', localizedDetail: null };
const running = { sessionId: 'c1', runId: 'r1', messageId: '', requestId: '', run: { status: 'executing' } };

const newVersion = (phase: 'downloaded' | 'downloading' | 'error') => ({
  channel: 'stable',
  currentVersion: '1.1.1',
  phase,
  version: '1.2.0',
  percent: 43,
  ...(phase === 'error' && { error: 'update_download_failed' }),
});

const RENEWED = { 'hot:readyNonce': () => 'once', 'hot:ready': () => true };

const FOUND = {
  success: true,
  payload: {
    results: [
      {
        conversationId: 'c0',
        messageId: 'm1',
        snippet: 'Give notice: the letter has to be there by the 3rd of March.',
      },
      { conversationId: 'c7', messageId: 'm2', snippet: 'one letter per file name' },
    ],
  },
};

/** To a conversation without opening it. */
const toRow = [
  { wait: 500 },
  { click: '.Sidebar-search > input' },
  ...Array.from({ length: 3 }, () => ({ press: 'ArrowDown' })),
];

const pane = (...kinds: string[]) => ({
  ...open,
  'pane.lena': [
    [
      'c0',
      {
        tabs: kinds.map(kind => ({ id: kind, kind, ref: kind === 'site' ? 'island-ferry.example/book' : 'Sourdough' })),
        shown: 0,
        isOpen: true,
        wish: kinds[0] === 'site' ? 680 : 440,
      },
    ],
  ],
});

const FOUND_PAGES = [
  { title: 'lett', snippet: 'The first letters of many words, and a name for people of Latvia that is out of use.' },
  { title: 'Lettuce', url: 'https://example.com/lettuce', snippet: 'An annual plant that is grown for its leaves.' },
  { title: 'Letter', url: 'https://example.com/letter', snippet: '' },
];

const HERE = `device_node_${'a'.repeat(32)}`;
const STUDIO = `device_node_${'b'.repeat(32)}`;
const places = (): FakeAnswers => ({
  'deviceQueue:list': conversationId => ({
    ok: true,
    items: [
      {
        queueId: 'sq_1',
        conversationId,
        nodeId: STUDIO,
        state: 'queued',
        userText: 'Sort the new photos, too',
        attachments: [],
        clientMessageId: null,
        originSurface: 'ios',
        createdAt: null,
      },
    ],
  }),
  'localRunner:getStatus': () => ({ device: { nodeId: HERE } }) as never,
  'sessionPlacement:request': operation => {
    const groups = [
      { placement: 'cloud' },
      { placement: `device:${HERE}` },
      { placement: `device:${STUDIO}`, name: 'Studio Mac' },
    ];
    const conversations = ['c1', 'c6', 'c9'].map(conversationId => ({ conversationId }));
    const data = operation === 'groups.get' ? { groups } : { conversations, nextCursor: 'c9' };
    return { ok: true, status: 200, data };
  },
});

export const frameScenes: Readonly<Record<string, Scene>> = {
  frame: {
    kept: open,
    steps: [
      ...['c1', 'c3', 'c6'].map(sessionId => ({
        emit: ['runtime:run', { ...running, sessionId }] as [string, unknown],
      })),
      { emit: ['runtime:run', { ...running, sessionId: 'c3', run: { status: 'succeeded' } }] },
      { emit: ['chat:turnLive', { sessionId: 'c6', runId: 'r1', waitingUser: WAIT }] },
      { hover: '[data-conversation="c2"]' },
    ],
  },
  'frame-storage': {
    kept: open,
    answers: language => ({
      'app:getState': () => ({ ...madeUpState(true, { ...madeUpSettings, language }), storageTrouble: 'unsaved' }),
    }),
  },
  'frame-update': { kept: open, steps: [{ emit: ['update:state', newVersion('downloaded')] }] },
  'frame-update-coming': { kept: open, steps: [{ emit: ['update:state', newVersion('downloading')] }] },
  'frame-update-failed': { kept: open, steps: [{ emit: ['update:state', newVersion('error')] }] },
  'frame-account-menu': { steps: [{ click: '.AccountButton' }, { press: 'ArrowDown' }] },
  'frame-rename': { kept: open, steps: [...toRow, { press: 'F2' }] },
  'frame-search': {
    kept: open,
    answers: () => ({ 'core:localRunnerRelayRequest': () => FOUND }),
    steps: [{ click: '.Sidebar-search > input' }, { type: 'lett' }, { wait: 500 }],
  },
  'frame-search-web': {
    kept: open,
    answers: () => ({
      'search:web': () => ({ success: true, query: 'lett', results: FOUND_PAGES }),
      'search:images': () => ({ success: false, query: 'lett', error: 'No image results found.' }),
    }),
    steps: [
      ...[{ click: '.Sidebar-search > input' }, { type: 'lett' }, { wait: 500 }],
      { click: '.Sidebar-list .Button[data-kind="quiet"]' },
    ],
  },
  'frame-places': { kept: open, answers: places, steps: [{ click: '.Sidebar-search > .IconButton' }] },
  'frame-place': {
    kept: open,
    answers: places,
    steps: [{ click: '.Sidebar-search > .IconButton' }, { press: 'End' }, { press: 'Enter' }],
  },
  'frame-chat-gone': {
    kept: open,
    answers: () => ({
      'conversation:loadMessages': () => ({ success: false, error: 'There is no such conversation.' }),
      'conversation:get': () => null,
    }),
  },
  'frame-search-none': { steps: [{ click: '.Sidebar-search > input' }, { type: 'xyz' }] },
  'frame-empty': { answers: () => ({ 'conversation:list': () => [] }) },
  'frame-loading': { answers: () => ({ 'conversation:list': () => new Promise(() => {}) }) },
  'frame-failed': { answers: () => ({ 'conversation:list': () => ({ success: false, error: 'fetch failed' }) }) },
  'frame-no-sidebar': { kept: { ...open, sidebar: { isOpen: false, width: 260 } } },
  'frame-drawer': { kept: open, steps: [{ click: '.PageHeader > .IconButton' }] },
  'frame-not-deleted': {
    kept: open,
    answers: () => ({ 'conversation:delete': () => ({ success: false, error: 'fetch failed' }) }),
    steps: [...toRow, { press: 'Delete' }],
  },
  'frame-renewed': { answers: () => RENEWED },
  'frame-renewed-fault': {
    answers: () => ({ ...RENEWED, 'auth:getUser': () => ({ user: { id: 'lena', name: 5 } }) as never }),
  },
  'frame-fault': {
    answers: () => ({ 'auth:getUser': () => ({ user: { id: 'lena', name: 5 } }) as never }),
  },
  'frame-offline': {
    kept: open,
    steps: [{ answer: ['conversation:list', { success: false, error: 'fetch failed' }] }, { online: false }],
  },
  'pane-site': { kept: pane('site', 'recipe') },
  'pane-notes': { kept: pane('recipe', 'site') },
  settings: {
    kept: { 'place.lena': { route: { page: 'settings', tab: 'general' }, conversationId: null } },
  },
};
