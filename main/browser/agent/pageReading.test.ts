import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IN_APP_BROWSER_V1_LIMITS } from '../../../core-contracts/browser/actionRecords.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { clickOutOfBounds, enterOutOfBounds, needsConfirmation } from './actionRisks.ts';
import { renderAxSnapshot } from './axSnapshot.ts';
import { type DomSnapshotAnswer, readDomSnapshot } from './domLayout.ts';
import { createEchoes } from './echoes.ts';
import { LONG_NUMBER, PRICE } from './figures.ts';
import { type AxNode, coveredMessage, hiddenMarker, snapshotVisibility } from './inAppBrowserVisibility.ts';
import { parseKey } from './keyParsing.ts';
import { makeAgreeing } from './page/agreeing.ts';
import { makeAnswering } from './page/answering.ts';
import { readInspectFacts } from './pageAccess.ts';
import { isSecureField } from './secureScan.ts';
import { visiblePoint } from './targets.ts';

type Box = [x: number, y: number, width: number, height: number];
interface Element {
  name: string;
  id?: number;
  box?: Box | null;
  style?: Partial<Record<'visibility' | 'position' | 'overflow', string>>;
  is?: Record<string, string>;
  text?: string;
  holds?: Element[];
}

/** One document of the engine's answer, written as a tree. Ids count from 1 in the order of the page. */
function layoutOf(root: Element, contentWidth = 1000, contentHeight = 3000) {
  const strings: string[] = [];
  const word = (text: string) => (strings.includes(text) ? strings.indexOf(text) : strings.push(text) - 1);
  const nodes = {
    parentIndex: [] as number[],
    nodeType: [] as number[],
    nodeName: [] as number[],
    nodeValue: [] as number[],
    backendNodeId: [] as number[],
    attributes: [] as number[][],
  };
  const layout = {
    nodeIndex: [] as number[],
    styles: [] as number[][],
    bounds: [] as Box[],
    text: [],
    stackingContexts: { index: [] },
  };
  const add = ({ name, id, box = [0, 0, 100, 20], style = {}, is = {}, text, holds = [] }: Element, parent: number) => {
    const at = nodes.parentIndex.push(parent) - 1;
    nodes.nodeType.push(text === undefined ? 1 : 3);
    nodes.nodeName.push(word(name));
    nodes.nodeValue.push(word(text ?? ''));
    nodes.backendNodeId.push(id ?? at + 1000);
    nodes.attributes.push(Object.entries(is).flat().map(word));
    if (box) {
      const { visibility = 'visible', position = 'static', overflow = 'visible' } = style;
      layout.nodeIndex.push(at);
      layout.styles.push([visibility, position, overflow, overflow].map(word));
      layout.bounds.push(box);
    }
    for (const child of holds) add(child, at);
  };
  add(root, -1);
  return readDomSnapshot({
    documents: [{ nodes, layout, contentWidth, contentHeight }],
    strings,
  } as unknown as DomSnapshotAnswer);
}
const body = (...holds: Element[]): Element => ({ name: 'HTML', holds: [{ name: 'BODY', holds }] });
const ax = (backendDOMNodeId: number, role: string, name: string, more: Partial<AxNode> = {}): AxNode => ({
  nodeId: `${backendDOMNodeId}`,
  ignored: false,
  backendDOMNodeId,
  role: { type: 'role', value: role },
  name: { type: 'computedString', value: name },
  ...more,
});
const collapsed = [{ name: 'expanded', value: { type: 'booleanOrUndefined', value: false } }] as AxNode['properties'];

test('hidden elements say why, and what opens them', () => {
  const panel = (id: number, height = 0): Element => ({
    name: 'DIV',
    box: [0, 0, 100, height],
    style: { overflow: 'hidden' },
    holds: [{ name: 'A', id }],
  });
  const layout = layoutOf(
    body(
      { name: 'BUTTON', id: 1 },
      panel(2),
      {
        name: 'DETAILS',
        holds: [
          { name: 'SUMMARY', id: 3 },
          { name: 'A', id: 4, box: null },
        ],
      },
      { name: 'A', id: 5, box: null },
      { name: 'NAV', box: [-9999, 0, 50, 20], holds: [{ name: 'A', id: 6, box: [-9999, 0, 50, 20] }] },
      { name: 'A', id: 7, box: [0, 2900, 50, 20] },
      { name: 'A', id: 8, style: { visibility: 'hidden' } },
    ),
  );
  const nodes = [
    ax(1, 'button', 'The "FAQ"', { properties: collapsed! }),
    ax(3, 'DisclosureTriangle', 'More', { properties: collapsed! }),
  ];
  const fact = snapshotVisibility(nodes, layout);
  const marker = (id: number) => {
    const found = fact(id);
    return found && hiddenMarker(found, ref => (ref === 1 ? 'e3' : null));
  };
  assert.deepEqual([2, 4, 5, 6, 7, 8].map(marker), [
    `hidden: collapsed under button "The 'FAQ'" ref=e3`,
    'hidden: collapsed under DisclosureTriangle "More"',
    'hidden: not rendered',
    'hidden: off-screen',
    null,
    'hidden: not rendered',
  ]);
});

test('what lies over an element is named, with the way to get rid of it', () => {
  const banner: Element = {
    name: 'DIV',
    id: 2,
    style: { position: 'fixed' },
    holds: [
      { name: '#text', text: 'We use  cookies' },
      { name: 'BUTTON', id: 3 },
    ],
  };
  const layout = layoutOf(
    body({ name: 'BUTTON', id: 1, holds: [{ name: 'SPAN', id: 4 }] }, banner, { name: 'P', id: 5 }),
  );
  assert.deepEqual(layout.coveringOverlay(1, 3), { backendNodeId: 2, name: 'We use cookies' });
  assert.deepEqual(
    [layout.coveringOverlay(1, 4), layout.coveringOverlay(1, 5), layout.coveringOverlay(3, 2)],
    [null, null, null],
  );
  assert.equal(
    coveredMessage({ name: 'Cookies' }, [{ ref: 'e9', name: 'Accept all' }]),
    'Not clickable: covered by overlay "Cookies" on top of the page. Dismiss it first ("Accept all" [ref=e9]) or press Escape, then retry.',
  );
});

test('an outline names what can be acted on, and keeps what only the person fills in to itself', () => {
  const nodes = [
    ax(1, 'RootWebArea', 'Shop', { childIds: ['2', '3', '4'] }),
    ax(2, 'button', 'Buy', { parentId: '1', childIds: ['5'] }),
    ax(3, 'textbox', 'Card number', { parentId: '1', childIds: ['6'], value: { type: 'string', value: '4111' } }),
    ax(4, 'Iframe', 'Card', { parentId: '1' }),
    ax(5, 'StaticText', 'Buy', { parentId: '2' }),
    ax(6, 'StaticText', '4111', { parentId: '3' }),
  ];
  const { text, refs } = renderAxSnapshot(nodes, 1000, { isSecret: ({ backendDOMNodeId }) => backendDOMNodeId === 3 });
  assert.deepEqual(text.split('\n'), [
    '- button "Buy" [ref=e1]',
    '- textbox "Card number" [ref=e2] (only the user fills this in)',
    '- Iframe "Card" (of another site: not readable here)',
  ]);
  assert.deepEqual(refs.get('e1'), { backendNodeId: 2, name: 'Buy' });
  const { typeTextChars } = IN_APP_BROWSER_V1_LIMITS;
  const notes = ax(2, 'textbox', 'Notes', { value: { type: 'string', value: `a\nb${'c'.repeat(typeTextChars)}` } });
  assert.match(renderAxSnapshot([notes], 60_000).text, /^- textbox "Notes" \[ref=e1\]: "a\\nbc+…"$/);
  const amount = ax(2, 'spinbutton', 'Amount', { childIds: ['3'], value: { type: 'number', value: 0 } });
  const typed = renderAxSnapshot([amount, ax(3, 'StaticText', '130', { parentId: '2' })], 1000);
  assert.equal(typed.text, '- spinbutton "Amount" [ref=e1]: "130"');
  const many = Array.from({ length: 5000 }, (_, at) => ax(at + 10, 'link', `Link ${at}`, { parentId: '1' }));
  const long = renderAxSnapshot([ax(1, 'RootWebArea', '', { childIds: many.map(one => one.nodeId) }), ...many], 60_000);
  assert.ok(long.text.length <= 60_000 && long.text.endsWith('text)') && long.refs.size <= 4000);
});

test('a field is the person’s by its kind or its name, and an address for mails is not', () => {
  const fields: [attributes: Record<string, string>, isSecret: boolean][] = [
    [{ type: 'password' }, true],
    [{ type: 'text', name: 'card-number' }, true],
    [{ type: 'email', placeholder: 'Password' }, true],
    [{ type: 'email', id: 'forgot-password-email' }, false],
    [{ type: 'text', name: 'city' }, false],
  ];
  for (const [attributes, isSecret] of fields) {
    assert.equal(
      isSecureField(name => attributes[name]),
      isSecret,
      JSON.stringify(attributes),
    );
  }
});

test('keys are sent as a keyboard sends them', () => {
  const cases: [string, object | null][] = [
    ['Enter', { key: 'Enter', text: '\r', modifiers: 0 }],
    ['Control+a', { key: 'a', code: 'KeyA', keyCode: 65, modifiers: 2 }],
    ['shift+a', { key: 'a', text: 'a', modifiers: 8 }],
    ['+', { key: '+', text: '+', keyCode: 0 }],
    ['Hyper+a', null],
    ['Entre', null],
    ['中', { key: '中', text: '中' }],
  ];
  for (const [raw, expected] of cases) {
    const parsed = parseKey(raw);
    if (expected) assert.partialDeepStrictEqual(parsed, expected, raw);
    else assert.equal(parsed, null, raw);
  }
  assert.equal(parseKey('Control+a')?.text, undefined);
});

test('what an input would set off is asked for, unless as much was allowed', () => {
  const facts = (more: object) => readInspectFacts(more);
  const cases: [object | null, string, string | null][] = [
    [{ isSubmit: true, personal: true }, 'Go on', 'submit_form'],
    [{ isSubmit: true, personal: true, posting: true }, 'Go on', 'publish'],
    [{ isFile: true }, '', 'upload'],
    [{ download: true }, 'Report', 'download'],
    [{ words: 'Submit' }, 'Menu', null],
    [{ words: 'Submit' }, 'Submit', 'submit_form'],
    [{ words: 'Pay now' }, '', 'payment'],
    [{ words: 'Say hello' }, '', 'publish'],
    [null, 'Display', null],
  ];
  for (const [given, name, expected] of cases) {
    assert.equal(clickOutOfBounds(given && facts(given), name), expected, JSON.stringify([given, name]));
  }
  const { agreedBy } = makeAnswering(PRICE);
  const answers: [words: string, lines: string[], expected: string | null][] = [
    ['OK', ['Upgrade to Pro?', 'You pay €4.00 a month from today.'], 'payment'],
    ['Upgrade', ['Upgrade to Pro? You pay €4.00 a month from today.'], 'payment'],
    ['Continue', ['Renew for a year', '€12.00 will be charged to your card.'], 'payment'],
    ['Yes, please', ['Are you sure you want to place this order?'], 'payment'],
    ['OK', ['Confirm payment', '€12.00 to Ann Berg'], 'payment'],
    ['Continue', ['You’re about to pay €12.00 to Ann Berg.'], 'payment'],
    ['Yes', ['Ten walks', 'Publish this page?'], 'publish'],
    ['Yes', ['Delete your account?'], 'submit_form'],
    ['确定', ['确认支付 ¥88.00？'], 'payment'],
    ['好的', ['要把这条消息发送给 240 人吗？'], 'publish'],
    ['Not now', ['Upgrade to Pro?', 'You pay €4.00 a month from today.'], null],
    ['Yes', ['Delete this post?', 'Was this payment yours?', 'How do you want to pay?'], null],
    ['OK', ['You have paid €12.00', 'Payment received', 'We share data with partners.'], null],
    ['OK', ['Nothing will be charged to your card.', 'Your car will be charged by 7:00.'], null],
    ['确定', ['确认删除？', '支付成功'], null],
  ];
  for (const [words, lines, expected] of answers) {
    const found = clickOutOfBounds(facts({ words, asked: agreedBy(words, lines.join('\n')) }), words);
    assert.equal(found, expected, JSON.stringify([words, lines]));
  }
  assert.equal(agreedBy('Continue', 'Your basket\nPay in 3 parts? Continue', 'Pay in 3 parts?\nContinue'), '');
  const byEnter = (submits: string) => enterOutOfBounds(facts({ submits }));
  assert.deepEqual(['Send money', 'Reply', 'Save', 'Search'].map(byEnter), ['payment', 'publish', null, null]);
  assert.deepEqual(
    [
      needsConfirmation('submit_form', 'payment'),
      needsConfirmation('payment', 'submit_form'),
      needsConfirmation(null, null),
    ],
    [null, 'payment', null],
  );
});

test('words that invite ask on a button, and never on a link to another page or where one only chooses', () => {
  const binds = [
    ...['Book now', 'Reserve', 'Order', 'Order (40 €)', 'Rent €3.99', 'I’ll reserve', 'Request to book', 'Check out'],
    ...[
      'Reserve a table',
      'the Order button',
      'Book for 2 nights',
      'Pre-order',
      'Quick bid',
      'Raise my bid',
      ...['Leave absentee bid', 'Set max bid', 'Bid 400', 'Sell 10 shares', 'Sell all', 'Close position', 'Withdraw'],
      ...['Request ride', 'Request now', 'Slide to order', 'Join for 4.99 €'],
      ...['Accept offer', 'Tip €2', 'Offer €12', 'Get for €3.99', '€2 tip', 'Add tip'],
      ...[
        'Refund',
        'Issue refund',
        'Issue refund of €12',
        'Refund €39.00 manually',
        'Withdraw €120',
        '提现',
        '同意退款',
      ],
      '立即预订',
      '出价',
      '订票',
      '结账',
    ],
  ];
  const free = [
    ...['Order by date', 'Reserve price', 'Book list', 'Order history', 'My orders', 'Sort order', 'Track your order'],
    ...['Order 4711', 'Order #4711 – 40 €', 'Guest book', 'Bookmark', 'Reserve not met', 'Current bid', 'Order a–z'],
    ...['My bookings', 'Proceed to checkout', 'Complete list', 'Nature reserve', 'Address book', 'Book value'],
    ...[
      'Out of order',
      'By post, 3.50 €',
      'Set order',
      'Apply filters',
      'Apply to all',
      'Sell your car',
      'Go to slide 1',
    ],
    ...['Refund policy', 'Refunds', 'Request refund', 'Refund status', '提现记录', '申请退款'],
    ...['我的订单', '我的预订', '预订须知', '出价记录', '订单详情'],
  ];
  const asks = (more: object) => (name: string) => clickOutOfBounds(readInspectFacts({ words: name, ...more }), name);
  const link = asks({ leadsTo: 'https://shop.example.com/offers' });
  assert.deepEqual([binds.filter(one => asks({})(one) !== 'payment'), free.filter(asks({}))], [[], []]);
  assert.deepEqual([...binds, 'Book flights', 'Rent a car', 'Order online', 'Sign up'].filter(link), []);
  assert.deepEqual(
    ['Pay now', 'Place order', 'Top up', '还款'].filter(one => link(one) !== 'payment'),
    [],
  );
  // A price alone is a day in a calendar, or a hotel on a map.
  const told = ['Request Comfort', 'Order details', 'Book club', '€45', 'Get $10 off', 'Special offer €12 Red chair'];
  assert.deepEqual(told.filter(asks({ isPriced: true })), []);
  const offered = asks({ isPriced: true, isNamed: true });
  assert.deepEqual(['Request Comfort', 'Request', 'Order details', 'Request refund'].map(offered), [
    ...Array(2).fill('payment'),
    ...Array(2).fill(null),
  ]);
  const chat = asks({ beside: 'Send a message' });
  assert.deepEqual(['', '↑', 'Chat', 'Go', 'Emoji', 'Search', 'GIF', '表情'].map(chat), [
    ...Array(4).fill('publish'),
    ...Array(4).fill(null),
  ]);
  assert.deepEqual(['', 'Go'].map(asks({ beside: 'Search' })), [null, null]);
  const edit = asks({ beside: 'Edit your reply' });
  assert.deepEqual(['Save', 'Save changes', 'Update', 'Done', '保存', 'Cancel', 'Save for later'].map(edit), [
    ...Array(5).fill('publish'),
    ...Array(2).fill(null),
  ]);
  assert.deepEqual(['Save', 'Done'].map(asks({ beside: 'Name of the list' })), [null, null]);
  const choice = asks({ isChoice: true });
  assert.deepEqual(['Payments', 'Pay by card', 'Share'].map(choice), [null, null, 'publish']);
});

test('the page’s echo of an input is not taken for the person’s hand', async () => {
  const clock = new TestClock();
  const echoes = createEchoes(clock, 250);
  const input = (source: Parameters<typeof echoes.consumeEcho>[0]['source'], type: string, x: number | null = null) =>
    echoes.consumeEcho({ tabId: 't', source, type, x, y: x });
  echoes.expectEcho('t', 'Input.dispatchMouseEvent', { type: 'mousePressed', x: 10, y: 10 });
  assert.deepEqual(
    [
      input('input-event', 'mouseDown', 13),
      input('input-event', 'mouseDown', 12),
      input('input-event', 'mouseDown', 10),
    ],
    [false, true, false],
  );
  // Each of the two that hear the mouse tells of it once, the second one by its place in a frame.
  assert.deepEqual(
    [input('before-mouse-event', 'mouseDown', 4), input('before-mouse-event', 'mouseDown', 4)],
    [true, false],
  );
  echoes.expectEcho('t', 'Input.dispatchKeyEvent', { type: 'rawKeyDown' });
  assert.deepEqual([input('before-input-event', 'keyDown'), input('input-event', 'rawKeyDown')], [true, true]);
  echoes.expectEcho('t', 'Input.dispatchKeyEvent', { type: 'keyDown', text: 'a' });
  await clock.advance(1501);
  assert.equal(input('before-input-event', 'keyDown'), false);
  await echoes.dispatch('t', async () => assert.equal(echoes.isDispatching('t'), true));
  await clock.advance(251);
  assert.equal(echoes.isDispatching('t'), false);
});

test('a half-hidden element is pressed where it can be seen', () => {
  const viewport = { width: 100, height: 100 };
  assert.deepEqual(visiblePoint({ x: 90, y: 0, width: 40, height: 10 }, viewport), { x: 95, y: 5 });
  assert.equal(visiblePoint({ x: 100, y: 0, width: 40, height: 10 }, viewport), null);
});

test('a yes is for the prices and times that stood there, though countdowns and live prices run on', () => {
  const cases: [before: string, now: string, isSame: boolean][] = [
    ['Invoice, 40 €', 'Invoice, 950 €', false],
    ['Bread 40 €', 'Bread 40 € Express 20 €', false],
    ['Flight EUR 1.234,50', 'Flight EUR 1.240,00', true],
    ['Flight $1,234', 'Flight $12,340', false],
    ['Flight 1 234,50 zł', 'Flight 1 240,00 zł', true],
    ['Flight 1 234 €', 'Flight 9 234 €', false],
    ['Train 49 kr', 'Train 490 kr', false],
    ['Tåg 149:-', 'Tåg 949:-', false],
    ['Bread 40 €', 'Bread 40 £', false],
    ['机票 ¥812.00', '机票 ￥815.00', true],
    ['机票 812 元', '机票 912 元', false],
    ['A house for one euro 5', 'A house for one euro 4', true],
    ['12 people are looking, 40 €', '9 people are looking, 40 €', true],
    // The question was open for 27 seconds.
    ['40 €, held for 09:58', '40 €, held for 09:31', true],
    ['40 €, held for 09:55', '40 €, held for 09:25', false],
    ['40 €, held for 1 min 47 s', '40 €, held for 1 min 20 s', true],
    ['40 €, 5 minutes left', '40 €, 4 minutes left', true],
    ['40 €, updated 5 seconds ago', '40 €, updated 32 seconds ago', true],
    ['剩余 5 分钟', '剩余 4 分钟', true],
    ['Now 14:03', 'Now 14:04', true],
    ['Train 08:17', 'Train 09:17', false],
    ['Table 19:20', 'Table 19:00', false],
    ['Massage 60 min', 'Massage 90 min', false],
    ['Arrives in about 19 min', 'Arrives in about 21 min', true],
    ['Pizza 8 €, 25–35 min', 'Pizza 8 €, 22–32 min', true],
    ['Live for 1:11:06, 5 €', 'Live for 1:11:33, 5 €', true],
    ['Hamlet, 12/06 - 19:30', 'Hamlet, 12/06 - 21:30', false],
    ['Table for 4 – 19:30, 20 € deposit', 'Table for 4 – 21:30, 20 € deposit', false],
    ['预计 19:30，40 €', '预计 21:30，40 €', false],
  ];
  const { isSameBill } = makeAgreeing(PRICE, LONG_NUMBER);
  for (const [before, now, isSame] of cases) assert.equal(isSameBill(before, now, 27), isSame, `${before} → ${now}`);
});
