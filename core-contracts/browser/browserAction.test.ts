import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reasons } from '../../shared/reading/read.ts';
import { HostBrowserActionResultV1, InAppBrowserActionFactV1 } from './actionRecords.ts';
import { classifyInAppBrowserActionV1, inAppBrowserActionLabelV1, inAppBrowserFactUrlV1 } from './actionRisk.ts';
import { type InAppBrowserToolName, readToolArguments } from './toolArguments.ts';

test('arguments of tools read strictly, and the first fault is named in its own words', () => {
  const cases: [tool: InAppBrowserToolName, args: object, problem: RegExp | null][] = [
    ['browser.tabs', { action: 'select' }, /^select names a tab/],
    ['browser.tabs', { action: 'select', tabId: 't1' }, null],
    ['browser.tabs', { action: 'list', url: 'https://a.org' }, /^Only action new takes a url/],
    ['browser.screenshot', { ref: 'e1' }, /^element and ref go together/],
    ['browser.scroll', { direction: 'down', element: 'list' }, null],
    ['browser.scroll', { direction: 'down', ref: 'e1' }, /^A ref comes with/],
    ['browser.wait', {}, /^Wait for a time/],
    ['browser.type', { element: 'a', ref: 'e1', text: 'a\0' }, /^No NUL/],
    ['browser.click', { element: 'a', ref: 'e1', x: 1, y: 1 }, /one target/],
    ['browser.click', { x: 1, y: 1 }, null],
    ['browser.click', { x: 1 }, /one target/],
    ['browser.press_key', { key: 'é' }, null],
    ['browser.press_key', { key: '\n' }, /key/],
    ['browser.snapshot', { script: 'alert(1)' }, /script/],
    ['browser.navigate', { url: 'file:///etc' }, /url/],
  ];
  for (const [tool, args, problem] of cases) {
    const read = readToolArguments(tool, args);
    const name = `${tool} ${JSON.stringify(args)}`;
    if (problem === null) assert.deepEqual(read, { args }, name);
    else assert.match('problem' in read ? read.problem : 'it reads', problem, name);
  }
});

test('what pays, sends or submits asks the person, and secrets are theirs to type', () => {
  const cases: [tool: string, args: Record<string, unknown>, decision: string][] = [
    ['browser.hover', { risk: 'payment' }, 'in_browser_partition'],
    ['browser.click', { element: 'Pay now', risk: 'none' }, 'out_of_bounds:payment'],
    ['browser.click', { element: 'display options' }, 'in_browser_partition'],
    ['browser.type', { element: '发送', submit: true }, 'out_of_bounds:publish'],
    ['browser.type', { element: 'search', submit: true }, 'out_of_bounds:submit_form'],
    ['browser.type', { element: 'pay note' }, 'in_browser_partition'],
    ['browser.type', { element: 'Password', submit: true }, 'sensitive_field:password'],
    ['browser.select_option', { element: '信用卡卡号' }, 'sensitive_field:credit_card'],
    ['browser.press_key', { risk: 'download' }, 'out_of_bounds:download'],
  ];
  for (const [tool, args, reason] of cases) {
    assert.equal(classifyInAppBrowserActionV1({ tool, args }).reason, reason, `${tool} ${JSON.stringify(args)}`);
  }
  const args = { element: 'next', risk: 'submit_form' };
  const found = classifyInAppBrowserActionV1({ tool: 'browser.click', args, detected: { outOfBounds: 'upload' } });
  assert.equal(found.category, 'upload');
});

test('what pays, orders or transfers by its name asks wherever it stands, and what may only invite does not yet', () => {
  const binds = [
    ...['Complete order', 'Complete booking', 'Place bid', 'Confirm your booking', 'Confirm and place order', 'Top up'],
    ...['Start my free trial', 'Send money', 'Make a payment', 'Buy it now', 'Pay now', 'Delete my account'],
    ...['提交订单', '确认收货', '还款', '購買', '發送', '購入する'],
    ...['Jetzt kaufen', 'Zahlungspflichtig bestellen', 'Acheter', 'Comprar ahora', 'Öde', 'Оплатить'],
  ];
  const free = [
    ...['Book flights', 'Rent a car', 'Order online', 'Book now', 'Order', 'Sign up', 'Order history', 'Sort order'],
    ...['In order to go on', 'New transfer', 'Payment methods', 'Reply', 'My bookings', 'Display'],
    ...['我的订单', '立即预订', '预订须知', '注文履歴', 'Kaufberatung', 'Meine Bestellungen', 'Mitteilen', 'Episode'],
  ];
  const asked = (element: string) =>
    classifyInAppBrowserActionV1({ tool: 'browser.click', args: { element } }).decision === 'confirm_once';
  assert.deepEqual([binds.filter(one => !asked(one)), free.filter(asked)], [[], []]);
});

test('labels are one short line, and facts keep no more of an address than where it leads', () => {
  assert.equal(inAppBrowserActionLabelV1('browser.navigate', {}), '打开 网页');
  assert.equal(inAppBrowserActionLabelV1('browser.navigate', { url: 'http://[::1]/' }), '打开 网页');
  assert.equal(inAppBrowserActionLabelV1('browser.navigate', { url: 'https://A.org:1/x' }), '打开 a.org');
  assert.equal(inAppBrowserActionLabelV1('browser.press_key', {}), '按键');
  assert.equal(inAppBrowserActionLabelV1('browser.click', { element: `a\n\tb${'c'.repeat(30)}` }).length, 3 + 24);
  assert.equal(inAppBrowserActionLabelV1('constructor', null), '浏览器操作');
  const cases: [address: unknown, fact: string | null][] = [
    ['HTTPS://me:pw@Shop.Example.org:8443/a/b?token=1#c', 'https://shop.example.org:8443/a/b'],
    ['https://a.org/?q', 'https://a.org'],
    ['http://[::1]/', null],
    ['ftp://a.org', null],
    [7, null],
  ];
  for (const [address, fact] of cases) assert.equal(inAppBrowserFactUrlV1(address), fact, String(address));
  assert.equal(inAppBrowserFactUrlV1(`https://a.org/${'x'.repeat(400)}`)?.length, 300);
});

test('facts and results that contradict themselves are refused', () => {
  const fact = {
    plane: 'in_app',
    tool: 'browser.click',
    kind: 'click',
    tabRef: null,
    url: null,
    label: '点击',
    seq: 1,
    outcome: 'done',
  };
  const at = (more: object) =>
    reasons(InAppBrowserActionFactV1, { ...fact, ...more }).map(({ path }) => path.join('.'));
  assert.deepEqual(at({}), []);
  assert.deepEqual(at({ rect: { x: 0, y: 0, width: 1, height: 1 }, point: { x: 0, y: 0 } }), ['point']);
  assert.deepEqual(at({ outcome: 'sensitive_field' }), ['sensitiveField']);
  assert.deepEqual(at({ userTakeover: { reason: 'sign_in' } }), ['userTakeover']);
  const screenshot = { mimeType: 'image/png', data: 'AAAA', width: 16_385, height: 1, maskApplied: true };
  const done = { outcome: 'done', tabRef: null, url: null, title: null };
  assert.ok(HostBrowserActionResultV1(done));
  assert.equal(HostBrowserActionResultV1({ ...done, screenshot }), undefined);
});
