import { LEGACY_ASSISTANT_ATTACHMENT_LIMITS } from '../../../core-adapter/attachments/attachmentLimits.ts';
import type { ProjectTreeEntry } from '../../../window-contract/requests/attachments.ts';
import type { Language } from '../../state/settings.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import { fakeDrafts } from '../fakeDrafts.ts';
import { type PlayedChatsOptions, playedChats } from '../playedChats.ts';
import type { Scene, Step } from '../scenes.ts';

const open = { 'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' } };

const HISTORY: Readonly<Record<Language, readonly string[]>> = {
  en: [
    'I move from Vienna to Lisbon in May. What do I have to do first?',
    `Three things take the longest, so begin with them:

1. **The flat.** Give notice now: in Vienna it is usually *three months* to the end of a month.
2. **The papers.** Book an appointment for the certificate of registration in Lisbon; the waiting time is about six weeks.
3. **The movers.** Ask for three offers. A van for 20 m³ costs between €2,400 and €3,800.

| When | What | Takes |
|---|---|---:|
| This week | Give notice, ask the movers | 2 h |
| March | Insurance, bank account | 1 day |
| April | Pack, say goodbye | 2 weeks |

Do you take the cat along? Then there is one more thing to book.`,
    'Yes! And how do I say "my cat doesn’t like to travel" in Portuguese?',
    `> O meu gato não gosta de viajar.

You say it about like this: *oo MAY-oo GAH-too now GOSH-ta de vee-a-ZHAR*.

For the flight, write to the airline at least 72 hours before. More about it: [Travelling with pets](https://europa.eu/youreurope/citizens/travel/carry/animal-plant/index_en.htm)`,
  ],
  zh: [
    '我五月从上海搬去里斯本，首先要做什么？',
    `有三件事最花时间，所以先从它们开始：

1. **房子。**现在就通知房东：一般需要提前*一个月*。
2. **证件。**预约里斯本的居留登记，等待时间大约六周。
3. **搬家公司。**向三家询价。20 立方米的费用在 18,000 到 29,000 元之间。

| 时间 | 事项 | 用时 |
|---|---|---:|
| 本周 | 通知房东，联系搬家公司 | 2 小时 |
| 三月 | 保险、银行账户 | 1 天 |
| 四月 | 打包、告别 | 2 周 |

猫也一起去吗？那还有一件事要预约。`,
    '一起去！“我的猫不喜欢旅行”用葡萄牙语怎么说？',
    `> O meu gato não gosta de viajar.

读音大约是：*乌 梅乌 嘎图 曩 够什塔 德 维亚扎尔*。

请至少在起飞前 72 小时告诉航空公司。更多信息：[带宠物旅行](https://europa.eu/youreurope/citizens/travel/carry/animal-plant/index_en.htm)`,
  ],
};

const chat = (steps: Step[] = [], options: Partial<PlayedChatsOptions> = {}, more: Partial<Scene> = {}): Scene => ({
  kept: open,
  answers: language => playedChats({ language, history: HISTORY[language], ...options }),
  steps: [{ wait: 300 }, ...steps],
  ...more,
});
const say = (text: string): Step[] => [{ click: '.Composer-field' }, { type: text }, { press: 'Enter' }];

const LONG = 'A long text without an end, as people paste it from a letter or a contract. '.repeat(60);

const WORD = 'Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesellschaft'.repeat(3);
const ADDRESS = `https://example.com/${'a-path/'.repeat(40)}?q=${'x'.repeat(200)}`;
/** All that could be wider than its column. */
const WIDE = [
  `${WORD} ${ADDRESS}`,
  [
    `# ${WORD}`,
    `${WORD} **${WORD}** *${WORD}* \`${WORD}\` ${ADDRESS} [${WORD}](${ADDRESS})`,
    `> ${WORD}\n>> ${ADDRESS}`,
    `- ${WORD}\n  - ${ADDRESS}\n    - \`${WORD}\`\n      1. [ ] ${WORD}`,
    `- [ ] ${WORD}`,
    `| ${WORD} | B | C | D | E | F | G | H |\n|---|---|---|---|---|---|---|---|\n|${' a cell with words |'.repeat(8)}`,
    `\`\`\`ts\nconst address = '${ADDRESS}';\n\`\`\``,
    `- In a list:\n\n  \`\`\`\n  ${ADDRESS}\n  \`\`\`\n\n  | ${WORD} | B |\n  |---|---|\n  | ${WORD} | ${WORD} |`,
    `![${WORD}](${ADDRESS})`,
    `<div>${WORD}</div>`,
    `${Array.from({ length: 14 }, (_, depth) => `${'  '.repeat(depth)}- Level ${depth} ${WORD}`).join('\n')}`,
    `${'> '.repeat(20)}Deep`,
    `$$${'x+'.repeat(200)}$$`,
    `\`\`\`${WORD}\nA language with a long name\n\`\`\``,
  ].join('\n\n'),
  'And?',
  'Done.',
];

const MANY = Array.from({ length: 2_000 }, (_, at) =>
  at % 2 === 0
    ? `Question ${at / 2 + 1}`
    : `Answer ${(at + 1) / 2}. ${'It has some more words. '.repeat((at * 7) % 60)}`,
);

const PROSE = 'These words make the line so long that it wraps anew when the window gets narrower, as prose does. ';
const SOURCES = Array.from(
  { length: 80 },
  (_, at) => `Paragraph ${at + 1}. See [source ${at + 1}](https://shop.test/${at + 1}). ${PROSE.repeat(3 + (at % 3))}`,
);

const LEFT = { ...open, 'scroll.lena': [['c0', { key: 'run-970-assistant', offset: 20 }]] };

const file = (name: string, size: number, more: object = {}) => ({
  id: name,
  name,
  size,
  mimeType: 'application/pdf',
  kind: 'user_file_attachment',
  isVideo: false,
  ...more,
});
const stored = { attachmentId: 'a', contentHash: 'b', conversationId: 'c0', completedAt: 0, ttlSeconds: 0 };
const offers = { folder: { id: 'f', name: 'Offers', of: 24 }, stored };
const filesInField = [
  file('Floor plan of the whole house, second version.pdf', 3_500_000, { stored }),
  file('Letter.doc', 84_000, { stored, mimeType: 'application/msword' }),
  ...['list', 'a', 'b', 'c'].map(name => file(name, 1_000, offers)),
  file('Kitchen.jpg', 1_800_000, { mimeType: 'image/jpeg' }),
];

const withAnswers = (more: FakeAnswers): Partial<Scene> => ({
  answers: language => ({ ...playedChats({ language, history: HISTORY[language] }), ...more }),
});

const WRITTEN = String.raw`Half of it is $\frac{1}{2}$, of H<sub>2</sub>O.[^1]

9. May
9. June

So:
$$
x^2 = 4
$$
or press <kbd>Esc</kbd>.

[^1]: A note`;

const LEASE = `Lease

§ 1  The flat lies on the second floor of Oak Street 4 and has three rooms, a kitchen and a bath.

§ 2  The rent is 1,240 a month. It is due on the third working day.

§ 3  Notice is given three months before the end of a month, in writing.`;
const LOCAL: FakeAnswers = {
  'localRunner:vpnStatus': () => ({ connected: [{ provider: 'system', name: 'Office in Lisbon' }] }),
  'documentAttachment:dataHandling': () => ({
    success: true,
    dataHandling: {
      conversationId: 'c0',
      dataPolicyId: 'strict_local',
      policySource: 'bound_folder',
      confirmationsRequired: [],
      attachmentParsing: 'device',
      contentToCloudModel: 'no',
      noticeKey: 'strict_local',
      notice: null,
    },
  }),
  'deviceLocal:availability': () => ({
    available: false,
    strictLocal: true,
    core: 'on',
    runner: 'unavailable',
    deviceRegistered: true,
  }),
  'deviceLocal:list': () =>
    ['Lease.pdf', 'Costs of the last three years, with all receipts.xlsx'].map(displayName => ({
      key: displayName,
      displayName,
      format: 'pdf',
      byteLength: 84_000,
      expiresAt: '2999-01-01T00:00:00Z',
    })),
  'deviceLocal:query': () => ({ success: true, text: LEASE, facts: {} }),
};

const PLACE = '/home/lena/Garden';
const entry = (name: string, children?: ProjectTreeEntry[]): ProjectTreeEntry => ({
  name,
  relativePath: name,
  size: 2_400,
  modified: 0,
  type: children ? 'directory' : 'file',
  ...(children && { children }),
});
const IN_PROJECT: FakeAnswers = {
  'attachment:limits': () => ({ success: true, source: 'legacy', limits: LEGACY_ASSISTANT_ATTACHMENT_LIMITS }),
  'attachment:chooseFolder': () => ({ success: true, name: 'Garden', path: PLACE, entryCount: 3 }),
  'attachment:folderManifest': () => ({
    success: true,
    folderName: 'Garden',
    skipped: [],
    truncated: false,
    deviceProject: true,
    entries: ['a', 'b', 'c'].map(relativePath => ({ relativePath, size: 1, mimeType: '' })),
  }),
  'attachment:projectTree': () => ({
    success: true,
    entries: [entry('plans', [entry('beds.svg')]), entry('plants.csv'), entry('Watering in the weeks of July.md')],
  }),
};

export const chatScenes: Readonly<Record<string, Scene>> = {
  chat: chat(),
  'chat-new': chat([], {}, { kept: {} }),
  /** Files in the field, as a page finds them that was loaded anew. */
  'chat-files': chat([], {}, { kept: { ...open, 'files.lena': [['c0', filesInField]] } }),
  /** Documents that stay on this computer, one of them open. */
  'chat-local': chat([{ click: 'button.FileChip-words' }, { wait: 400 }], {}, withAnswers(LOCAL)),
  /** The folder of a project, with what lies in it. */
  'chat-project-folder': chat(
    [
      ...[{ click: '.Composer-add' }, { wait: 200 }, { click: '[role=menuitem]:nth-of-type(2)' }, { wait: 300 }],
      ...[{ click: '.FolderDetails-more' }, { wait: 300 }, { click: '.FolderDetails summary' }],
    ],
    {},
    withAnswers(IN_PROJECT),
  ),
  'chat-loading': chat(
    [{ wait: 300 }],
    {},
    { answers: () => ({ 'conversation:loadMessages': () => new Promise(() => {}) }) },
  ),
  'chat-failed': chat(
    [],
    {},
    { answers: () => ({ 'conversation:loadMessages': () => ({ success: false, error: 'x' }) }) },
  ),
  'chat-plain': chat([...say('How do I write a good text?'), { wait: 300 }], { pace: 0 }),
  'chat-writing': chat([...say('How do I write a good text?'), { wait: 1_500 }]),
  'chat-tools': chat([...say('/tools'), { wait: 300 }, { click: '.Work button' }], { pace: 0 }),
  'chat-browsed': chat([...say('/browsed'), { wait: 300 }], { pace: 0 }),
  'chat-tools-running': chat([...say('/tools'), { wait: 700 }], { pace: 30 }),
  'chat-segments': chat([...say('/segments'), { wait: 2_000 }, { click: '.Work button' }], { pace: 100 }),
  'chat-search': chat([...say('/search'), { wait: 300 }, { click: '.Work button' }], { pace: 0 }),
  'chat-research': chat([...say('/research'), { wait: 300 }, { click: '.Work button' }], { pace: 0 }),
  'chat-task': chat([...say('/task'), { wait: 300 }], { pace: 0 }),
  'chat-memory': chat([...say('/memory'), { wait: 300 }, { click: '[data-shown] .Reply-actions > :last-child' }], {
    pace: 0,
  }),
  ...Object.fromEntries(
    ['table', 'chart', 'calc', 'checklist', 'timeline', 'compare', 'steps', 'form', 'layout', 'group'].map(kind => [
      `chat-${kind}`,
      chat([...say(`/components ${kind}`), { wait: 600 }], { pace: 0 }),
    ]),
  ),
  'chat-table-growing': chat([...say('/components table'), { wait: 900 }], { pace: 15 }),
  'chat-kernel': chat([...say('/kernel'), { wait: 300 }], { pace: 0 }),
  'chat-kernel-opens': chat([...say('/kernel opens'), { wait: 300 }, { click: '.Work button' }], { pace: 0 }),
  'chat-desktop': chat([...say('/desktop'), { wait: 300 }], { pace: 0 }),
  'chat-project': chat([...say('/project'), { wait: 300 }, { click: '.Work button' }], { pace: 0 }),
  'chat-question': chat([...say('/question'), { wait: 300 }], { pace: 0 }),
  'chat-login': chat([...say('/login'), { wait: 300 }], { pace: 0 }),
  'chat-failure': chat([...say('/failure'), { wait: 300 }], { pace: 0 }),
  'chat-stopped': chat([...say('How do I write a good text?'), { wait: 1_200 }, { press: 'Escape' }, { wait: 300 }]),
  'chat-cut-off': chat([], {
    history: ['What comes first?', 'Begin with **the flat', 'And then?', 'Then **the papers'],
    runs: {
      0: { status: 'cancelled', terminalEventType: 'run_cancelled' },
      1: { status: 'failed', terminalEventType: 'run_failed' },
    },
  }),
  'chat-written': chat([], { history: ['How old is it?', WRITTEN] }),
  'chat-details': chat([...say('/search'), { wait: 300 }, { click: '[data-shown] .Reply-actions > :last-child' }], {
    pace: 0,
  }),
  'chat-browser-model': chat(
    [...say('/website'), { wait: 300 }, { click: '[data-shown] .Reply-actions > :last-child' }],
    { pace: 0 },
  ),
  'chat-report': chat([
    { click: '[data-shown] .Reply-actions > :last-child' },
    { click: '.MessageDetails-report' },
    { wait: 300 },
  ]),
  'chat-unregistered': chat([{ click: '.Unregistered button' }], {
    messages: { 3: { provenance: { v: 1, segments: [{ kind: 'model', callId: 'call', range: [0, 40] }] } } },
  }),
  parts: chat([], { history: MANY }),
  attachments: chat([...say('Hello'), { wait: 100 }, { click: '.PageHeader [aria-haspopup]' }, { wait: 200 }]),
  dock: chat([{ wait: 300 }]),
  'dock-told': chat([{ wait: 300 }]),
  'chat-others': chat([], {
    messages: {
      0: { origin: { kind: 'agent', runId: 'run-a', conversationId: 'c1', tool: 'app.chat.send' } },
      2: { origin: { kind: 'vesk_source', sourceId: `vsrc_${'a'.repeat(32)}`, decisionId: `vadm_${'b'.repeat(32)}` } },
    },
  }),
  'chat-long-question': chat([], {
    history: [
      LONG,
      'That is a long one.',
      LONG.slice(0, 300).replaceAll(' ', ''),
      `\`${LONG.slice(0, 400).replaceAll(' ', '')}\``,
    ],
  }),
  'chat-long-answer': chat([], { history: ['What do they write?', SOURCES.join('\n\n')] }),
  'chat-wide': chat([], { history: WIDE }),
  'chat-many': chat([], { history: MANY }),
  /** Left in the middle of a message of the second page. */
  'chat-left': chat([], { history: MANY }, { kept: LEFT }),
  'chat-left-away': chat(
    [],
    {},
    {
      kept: LEFT,
      answers: language => ({
        ...playedChats({ language, history: MANY }),
        'conversation:loadOlderMessages': () => ({ success: false, error: 'fetch failed' }),
      }),
    },
  ),
  'chat-draft': chat(
    [],
    {},
    {
      answers: language => ({
        ...playedChats({ language, history: HISTORY[language] }),
        ...fakeDrafts({ sessionId: 'c0', text: LONG, onTheWay: [] }),
      }),
    },
  ),
  'chat-model': chat([{ click: '.ModelMenu-trigger' }]),
  'chat-new-model': {
    answers: language => ({
      ...playedChats({ language }),
      'permissionAuto:request': () => ({
        success: true,
        payload: { settings: { defaultMode: 'ask', judgeModelId: null } },
      }),
    }),
    steps: [
      ...[{ wait: 300 }, { click: '.ModelMenu-trigger' }, { wait: 400 }],
      ...[{ press: 'End' }, { press: 'Enter' }, { wait: 300 }],
    ],
  },
  'chat-line-away': chat([
    ...say('How do I write a good text?'),
    { wait: 600 },
    { emit: ['chat:error', { sessionId: 'c0', runId: 'played-1', code: 'core_unreachable', reconnecting: true }] },
  ]),
  'chat-quota': chat(
    [...say('Please go on'), { wait: 200 }],
    {},
    {
      answers: language => ({
        ...playedChats({ language, history: HISTORY[language] }),
        'chat:send': () => ({
          success: false,
          preflightFailed: true,
          errorCode: 'credit_week_exhausted',
          quotaRefusal: {
            code: 'credit_week_exhausted',
            exhausted: 'week',
            requiredTier: null,
            weekResetAt: new Date(Date.now() + 3 * 86_400_000).toISOString(),
          },
        }),
      }),
    },
  ),
  'chat-offline': chat(
    [...say('Please go on'), { wait: 200 }],
    {},
    {
      answers: language => ({
        ...playedChats({ language, history: HISTORY[language] }),
        'chat:send': () => ({ success: false, errorCode: 'core_unreachable' }),
      }),
    },
  ),
};
