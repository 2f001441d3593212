/** A run whose browser actions end in every way that there is. */
import type { JsonRecord } from '../../shared/reading/read.ts';
import { lead, liveFrame, opening, reply, type Script, step, tool } from '../../stand-ins/core/runs/script.ts';

const SHOP = 'https://shop.example/cart';
const GONE = { class: 'error_page', httpStatus: 404, suggestedAction: 'change_source' };
const ENDS: readonly [tool: string, en: string, zh: string, status: string, fact: JsonRecord][] = [
  ['navigate', 'Open the shop', '打开商店', 'completed', { outcome: 'done' }],
  ['click', 'Open the sale', '打开特价页', 'completed', { outcome: 'done', page: GONE }],
  [
    'click',
    'Order',
    '下单',
    'completed',
    { outcome: 'done', category: 'payment', confirmed: true, confirmedBy: 'user' },
  ],
  [
    'click',
    'Save the cart',
    '保存购物车',
    'completed',
    { outcome: 'done', category: 'submit_form', confirmed: true, confirmedBy: 'task_site_grant' },
  ],
  [
    'type',
    'Write into the field',
    '填写表单',
    'completed',
    { outcome: 'sensitive_field', sensitiveField: 'credit_card' },
  ],
  [
    'click',
    'Open the account',
    '打开账户',
    'completed',
    { outcome: 'user_takeover', userTakeover: { reason: 'sign_in' } },
  ],
  ['click', 'Publish the review', '发布评价', 'failed', { outcome: 'declined', category: 'publish' }],
  ['navigate', 'Open the router', '打开路由器', 'failed', { outcome: 'refused', reasonCode: 'url_policy', url: null }],
  ['click', 'Next page', '下一页', 'failed', { outcome: 'failed', reasonCode: 'element_gone' }],
  ['click', 'Next page', '下一页', 'completed', { outcome: 'refused', reasonCode: 'taken_over' }],
  ['click', 'Pay', '付款', 'awaiting_confirmation', { outcome: 'confirmation_required', category: 'payment' }],
];

export const browsedPages: Script = function* (turn) {
  yield* opening(turn);
  for (const [at, [tool, en, zh, status, fact]] of ENDS.entries()) {
    const label = turn.chinese ? zh : en;
    const action = {
      plane: 'in_app',
      tool: `browser.${tool}`,
      kind: tool,
      tabRef: null,
      url: SHOP,
      label,
      seq: at + 1,
    };
    const toolCallId = turn.id('agent_tool_call', at);
    yield step(`tool.browser.${tool}`, 'tool', 'started', { toolCallId, publicTitle: label });
    yield step(`tool.browser.${tool}`, 'tool', status, {
      toolCallId,
      publicTitle: label,
      browserAction: { ...action, ...fact },
    });
  }
  yield* reply(turn.chinese ? '还有一件事需要你来决定。' : 'One thing is left for you to decide.');
};

/** It books a crossing, and is still at it. */
export const booking: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const acts: readonly [tool: string, label: string][] = [
    ['navigate', 'Opening the timetable'],
    ['click', 'Choosing the 9:10 crossing'],
    ['type', 'Filling in the name'],
    ['snapshot', 'Looking at the page'],
    ['type', 'Writing to the crew'],
  ];
  yield* opening(turn);
  for (const path of ['ferries', 'bicycles']) {
    const url = `https://island-ferry.example/${path}`;
    yield* tool(turn, 'tool.web.read_public', {
      title: `${say('Read a page', '读取网页')}: ${path}`,
      started: { target: { kind: 'url', label: url } },
      result: { web: { url, httpStatus: 200, bytes: 1_256, title: path, totalMs: 320 } },
    });
  }
  yield* lead(turn, say('The first crossing has no room for bicycles.', '第一班船没有自行车的位置。'), acts.length);
  for (const [at, [name, label]] of acts.entries()) {
    const url = 'https://ferry.example.com/book';
    const facts = { toolCallId: turn.id('agent_tool_call', at), publicTitle: label };
    const browserAction = {
      plane: 'in_app',
      tool: `browser.${name}`,
      kind: name,
      tabRef: null,
      url,
      label,
      seq: at + 1,
    };
    yield step(`tool.browser.${name}`, 'tool', 'started', facts);
    if (at === acts.length - 1) {
      const text = { en: label, zh: '正在给船员留言' };
      yield liveFrame('statusLine', {
        runId: turn.runId,
        source: 'system',
        code: 'running',
        text,
        fallbackText: label,
      });
      yield { pauseMs: 60_000 };
    }
    yield step(`tool.browser.${name}`, 'tool', 'completed', {
      ...facts,
      browserAction: { ...browserAction, outcome: 'done' },
    });
  }
  yield* reply(say('It is booked.', '已经订好了。'));
};
