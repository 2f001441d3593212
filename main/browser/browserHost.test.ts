import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HANDOFF_ISOLATED_WORLD_ID, HANDOFF_TEXT_SCRIPT } from './handoff.ts';
import { openTestBrowser } from './testing/browserDesk.ts';

const A = 'https://a.org/';
const B = 'https://b.org/';
const kinds = (tab: { notices: readonly { kind: string }[] }) => tab.notices.map(({ kind }) => kind);

test('only the active page lies in the window, where there is room for it', () => {
  const { ask, openPage, inWindow, host } = openTestBrowser();
  const first = openPage(A);
  const second = openPage(B);
  assert.deepEqual(inWindow, []);
  assert.equal(ask('inAppBrowser:setBounds', { x: 10, y: 20, width: 300, height: 200 }), true);
  assert.deepEqual(inWindow, [second.page]);
  ask('inAppBrowser:activateTab', first.tabId);
  assert.deepEqual(inWindow, [first.page]);
  ask('inAppBrowser:setObscured', true);
  assert.deepEqual([inWindow, host.placement().hidden], [[], true]);
  ask('inAppBrowser:setObscured', false);
  assert.equal(ask('inAppBrowser:setBounds', { x: 1000, y: 0, width: 5, height: 5 }), false);
  assert.deepEqual([inWindow, host.placement().bounds], [[first.page], { x: 10, y: 20, width: 300, height: 200 }]);
  ask('inAppBrowser:closeTab', first.tabId);
  assert.deepEqual([inWindow, first.page.isDestroyed()], [[second.page], true]);
});

test('a closed tab can be had again, and none is lost where there is no room', () => {
  const { ask, openPage, tabs } = openTestBrowser();
  const { tabId } = openPage(A);
  ask('inAppBrowser:closeTab', tabId);
  for (let at = 0; at < 50; at++) ask('inAppBrowser:openTab', {});
  assert.deepEqual(ask('inAppBrowser:openTab', {}), { ok: false, code: 'browser_tab_limit' });
  assert.deepEqual(ask('inAppBrowser:reopenClosedTab'), { ok: false, code: 'browser_tab_limit' });
  ask('inAppBrowser:closeTab', tabs()[0]!.tabId);
  assert.equal(ask('inAppBrowser:reopenClosedTab').ok, true);
  assert.equal(tabs().at(-1)!.url, A);
  assert.deepEqual(ask('inAppBrowser:reopenClosedTab'), { ok: false, code: 'browser_nothing_to_reopen' });
});

test('the address names the page that is shown, whatever was on its way', async () => {
  const { ask, openPage, tab, clock } = openTestBrowser();
  const { tabId, page } = openPage('https://hostile.org/');
  // The second is what the platform says of a file, and of a load that was stopped.
  for (const code of ['ERR_ABORTED', 'ERR_FAILED']) {
    ask('inAppBrowser:navigate', tabId, 'bank.org');
    assert.equal(tab(tabId).url, 'https://bank.org/');
    page.loads.at(-1)!.end({ code });
    await clock.advance(0);
    assert.deepEqual([tab(tabId).url, tab(tabId).security], ['https://hostile.org/', 'https'], code);
  }

  // What failed is what a reload tries again.
  ask('inAppBrowser:navigate', tabId, 'gone.org');
  page.loads.at(-1)!.end({ code: 'ERR_NAME_NOT_RESOLVED' });
  await clock.advance(0);
  assert.deepEqual([tab(tabId).url, tab(tabId).errorCode], ['https://gone.org/', 'ERR_NAME_NOT_RESOLVED']);

  assert.deepEqual(ask('inAppBrowser:navigate', tabId, 'http://169.254.169.254/'), {
    ok: false,
    code: 'browser_url_metadata_forbidden',
  });
  assert.deepEqual([tab(tabId).url, tab(tabId).security], ['https://hostile.org/', 'blocked']);
});

test('a redirect that is refused marks the load that the assistant waits for', async () => {
  const { host, pages, tab, clock } = openTestBrowser();
  const opened = host.executor.openTaskTab({ url: A, conversationId: 'chat' });
  assert.ok(opened.ok && opened.tabId);
  const page = pages.at(-1)!;
  assert.equal(page.refuses('will-redirect', 'http://10.0.0.1/'), true);
  page.loads.at(-1)!.end({ code: 'ERR_ABORTED' });
  await clock.advance(0);
  const { security, blockedCode } = tab(opened.tabId);
  assert.deepEqual([security, blockedCode], ['blocked', 'browser_url_host_forbidden']);
  // The person's own tabs may go there; frames with documents of their own are no navigation elsewhere.
  assert.equal(page.refuses('will-frame-navigate', 'about:srcdoc', false), false);
  assert.equal(page.refuses('will-frame-navigate', 'http://10.0.0.1/', false), true);
});

test('a press is told where it is in the page, also in a zoomed one', () => {
  const { host, openPage } = openTestBrowser();
  const { page } = openPage(A);
  const heard: unknown[] = [];
  host.executor.onTabInput(({ type, x, y }) => heard.push([type, x, y]));
  page.zoom = 1.5;
  page.emit('input-event', {}, { type: 'mouseDown', x: 150, y: 60 });
  page.emit('input-event', {}, { type: 'mouseWheel' });
  assert.deepEqual(heard, [
    ['mouseDown', 100, 40],
    ['mouseWheel', null, null],
  ]);
});

test('each input opens one window, and a page without one asks', async () => {
  const { ask, openPage, tab, tabs, clock } = openTestBrowser();
  const { tabId, page } = openPage(A);
  const want = (url: string) => page.openWindow({ url, disposition: 'foreground-tab' });
  page.emit('input-event', {}, { type: 'mouseDown', x: 1, y: 1 });
  want(B);
  for (let at = 0; at < 100; at++) want(`${B}${at}`);
  assert.deepEqual([tabs().length, tab(tabId).notices.length], [2, 6]);
  await clock.advance(0);
  const notice = tab(tabId).notices.at(-1)!;
  assert.equal(ask('inAppBrowser:resolveNotice', tabId, notice.id, 'allow'), true);
  assert.equal(ask('inAppBrowser:resolveNotice', tabId, notice.id, 'allow'), false);
  assert.deepEqual(
    tabs().map(({ url }) => url),
    [A, `${B}99`, B],
  );
  page.emit('input-event', {}, { type: 'keyDown' });
  await clock.advance(5001);
  want(B);
  assert.equal(kinds(tab(tabId)).at(-1), 'popup_blocked');
});

test('a download waits for the person', () => {
  const { ask, openPage, tab, partitions } = openTestBrowser();
  const { tabId, page } = openPage(A);
  const download = { address: `${A}a.zip`, name: 'a\u202e.zip', bytes: 0, pageId: page.id };
  const [partition] = partitions.values();
  assert.equal(partition!.download(download), false);
  assert.equal(partition!.download({ ...download, pageId: null }), false);
  const [notice] = tab(tabId).notices;
  assert.deepEqual(notice, {
    id: notice!.id,
    kind: 'download_blocked',
    url: `${A}a.zip`,
    filename: 'a.zip',
    totalBytes: null,
    from: 'a.org',
  });
  ask('inAppBrowser:resolveNotice', tabId, notice!.id, 'download');
  assert.deepEqual(page.calls, [`download ${A}a.zip`]);
});

test('a page that never rests costs the window and the disk little, and opens one preview', async () => {
  const { ask, openPage, events, clock, store, tab } = openTestBrowser();
  const { tabId, page } = openPage(A);
  await clock.advance(1000);
  events.length = 0;
  let saves = 0;
  const set = store.set.bind(store);
  store.set = (key, value) => {
    saves++;
    return set(key, value);
  };
  for (let at = 0; at < 1000; at++) {
    page.emit('page-title-updated', {}, `${at}`, true);
    page.refuses('will-navigate', `http://localhost:${at + 1}/`);
    await clock.advance(10);
  }
  const previews = events.filter(({ kind }) => kind === 'open_in_preview');
  assert.deepEqual([previews.length, kinds(tab(tabId)).at(-1)], [1, 'popup_blocked']);
  assert.ok(events.length <= 102 && saves <= 1, `${events.length} events, ${saves} saves`);
  // The person is told at once all the same.
  events.length = 0;
  page.emit('page-title-updated', {}, 'last', true);
  ask('inAppBrowser:activateTab', tabId);
  await clock.advance(16);
  assert.equal(events.length, 1);
  page.emit('input-event', {}, { type: 'mouseDown' });
  page.refuses('will-navigate', 'http://localhost:1/');
  assert.equal(events.at(-1)!.kind, 'open_in_preview');
});

test('what is said of a page goes with it, and what it wants bears its name', async () => {
  const { ask, openPage, tab } = openTestBrowser();
  const { tabId, page } = openPage(A);
  page.emit('page-title-updated', {}, 'A', true);
  page.refuses('will-navigate', 'tel:1');
  // The person is already on the way elsewhere.
  ask('inAppBrowser:navigate', tabId, B);
  page.openWindow({ url: B, disposition: 'foreground-tab' });
  page.emit('will-prevent-unload', { preventDefault() {} });
  const asked = tab(tabId).notices.at(-1);
  assert.equal(asked?.kind === 'dialog_ignored' && asked.host, 'a.org');
  page.commit(B);
  assert.deepEqual([kinds(tab(tabId)), tab(tabId).title], [['popup_blocked', 'dialog_ignored'], '']);
  page.commit(`${B}next`);
  const [notice, ...others] = tab(tabId).notices;
  assert.ok(notice?.kind === 'popup_blocked' && others.length === 0);
  page.emit('page-title-updated', {}, 'Next', true);
  page.commit(`${B}untitled`);
  page.emit('did-stop-loading');
  assert.equal(tab(tabId).title, '');
  assert.equal(notice.from, 'a.org');

  // A link that leads nowhere: its address is what a reload tries again.
  page.emit('did-fail-load', {}, -105, 'ERR_NAME_NOT_RESOLVED', 'https://gone.org/', true);
  ask('inAppBrowser:command', tabId, 'reload');
  assert.equal(page.loads.at(-1)!.url, 'https://gone.org/');
});

test('a page that hangs makes way for the next one', () => {
  const { ask, openPage, tab } = openTestBrowser();
  const { tabId, page } = openPage(A);
  page.emit('unresponsive');
  assert.equal(tab(tabId).errorCode, 'unresponsive');
  page.emit('responsive');
  assert.deepEqual([tab(tabId).errorCode, tab(tabId).security], [null, 'https']);
  page.emit('unresponsive');
  ask('inAppBrowser:navigate', tabId, B);
  assert.deepEqual([page.calls, page.loads.at(-1)!.url], [['end'], B]);
  // Whoever typed the address goes on in the page, as soon as there is one.
  ask('inAppBrowser:setBounds', { x: 10, y: 20, width: 300, height: 200 });
  assert.deepEqual(page.calls, ['end', 'focus']);
});

test('a page that crashes, goes or is closed while it is handed over keeps nobody waiting', async () => {
  const { ask, openPage } = openTestBrowser();
  const ends: [string, (page: ReturnType<typeof openPage>['page']) => unknown][] = [
    ['crashed', page => page.emit('render-process-gone', {}, { reason: 'crashed' })],
    ['elsewhere', page => page.commit('https://example.org/')],
    ['closed', page => page.close()],
  ];
  for (const [name, end] of ends) {
    const { tabId, page } = openPage(`https://example.com/${name}`);
    page.answers[HANDOFF_ISOLATED_WORLD_ID] = new Promise(() => {});
    const answer = ask('inAppBrowser:handoff', { tabId });
    end(page);
    assert.deepEqual(await answer, { ok: false, code: 'browser_page_unreadable' }, name);
  }
});

test('tabs belong to their account, and come back to it alone', async () => {
  const { ask, openPage, tabs, host, desk, store, clock, pages, wiped } = openTestBrowser();
  ask('inAppBrowser:closeTab', openPage(B).tabId);
  openPage(A);
  const before = structuredClone([...store]);
  await clock.advance(500);
  assert.deepEqual([...store], before);
  // The user of the old session is still stored when it ends.
  host.sessionEnded();
  assert.deepEqual([tabs(), pages.at(-1)!.isDestroyed()], [[], true]);
  assert.deepEqual(ask('inAppBrowser:reopenClosedTab'), { ok: false, code: 'browser_nothing_to_reopen' });
  desk.account = 'ben';
  host.identityChanged();
  await clock.advance(0);
  assert.deepEqual([tabs(), ask('inAppBrowser:snapshot').partitionMode], [[], 'persistent']);
  openPage(B);
  host.sessionEnded();
  desk.account = 'mia';
  host.identityChanged();
  await clock.advance(0);
  assert.deepEqual(
    tabs().map(({ url, discarded }) => [url, discarded]),
    [[A, true]],
  );
  ask('inAppBrowser:setSettings', { persistSession: false });
  await clock.advance(2000);
  assert.deepEqual(
    [store.get('inAppBrowser.tabs.v1.mia'), wiped.some(name => name.startsWith('persist:'))],
    [null, true],
  );
});

test('whoever leaves finds their tabs as they were, and leaves nothing that sites have stored', async () => {
  type Desk = ReturnType<typeof openTestBrowser>;
  const ways: [string, stored: string | null, (host: Desk['host']) => void][] = [
    ['the session ends', 'mia', host => host.sessionEnded()],
    ['the user has gone before it is told', null, host => host.sessionEnded()],
    ['somebody else signs in', 'ben', host => host.identityChanged()],
  ];
  for (const [name, stored, tell] of ways) {
    const { ask, openPage, tabs, clock, desk, host, wiped, partitions } = openTestBrowser();
    const leave = () => {
      desk.account = stored;
      tell(host);
    };
    const closed = openPage(B).tabId;
    // Written now, and only once in a while from here on.
    await clock.advance(16_000);
    openPage(A);
    ask('inAppBrowser:closeTab', closed);
    leave();
    await clock.advance(0);
    assert.deepEqual([tabs(), wiped], [[], []], name);
    desk.account = 'mia';
    host.identityChanged();
    await clock.advance(0);
    const urls = tabs().map(({ url }) => url);
    assert.deepEqual(urls, [A], name);

    ask('inAppBrowser:setSettings', { persistSession: false });
    await clock.advance(0);
    openPage(B);
    const kept = [...partitions.keys()].at(-1)!;
    wiped.length = 0;
    leave();
    await clock.advance(0);
    assert.deepEqual([kept.startsWith('persist:'), wiped.includes(kept)], [false, true], name);
  }
});

test('what somebody had open of whom the service has not said who they are goes with their session', async () => {
  const { openPage, tabs, desk, host, clock, partitions, wiped } = openTestBrowser();
  desk.account = null;
  openPage(A);
  host.sessionEnded();
  host.identityChanged();
  await clock.advance(0);
  assert.deepEqual([tabs(), wiped], [[], [...partitions.keys()]]);
});

test('what the operator forbids is asked for again where Core did not answer', async () => {
  const { ask, desk, clock } = openTestBrowser();
  const denied = () => 'code' in ask('inAppBrowser:openTab', { url: B });
  assert.equal(denied(), false);
  await clock.advance(0);
  assert.equal(denied(), false);
  await clock.advance(0);
  desk.policy = { status: 200, etag: null, body: { operator: { deny: ['b.org'] } } };
  assert.equal(denied(), false);
  await clock.advance(59_000);
  assert.equal(denied(), false, 'once a minute is enough');
  await clock.advance(1_000);
  ask('inAppBrowser:openTab', { url: A });
  await clock.advance(0);
  assert.equal(denied(), true);
});

test('a password that moves while the picture of its page is taken is hidden where it was and where it is', async () => {
  const { ask, openPage, desk } = openTestBrowser();
  const { tabId, page } = openPage(A);
  const picture = { width: 10, height: 1, data: new Uint8Array(40).fill(255) };
  desk.picture = picture;
  let x = 0;
  const sendCommand = async (method: string) => {
    if (method === 'Page.captureScreenshot') x = 6;
    return { data: '' };
  };
  Object.assign(page, { debugger: { isAttached: () => false, attach() {}, detach() {}, sendCommand } });
  const place = () => ({ viewport: { width: 10, height: 1 }, rects: [{ x, y: 0, width: 2, height: 1 }], frames: [] });
  page.answers[HANDOFF_ISOLATED_WORLD_ID] = (code: string) =>
    code === HANDOFF_TEXT_SCRIPT ? { title: 'A', text: '' } : place();
  const answer = await ask('inAppBrowser:handoff', { tabId });
  assert.ok(answer.ok && answer.kind === 'tab' && answer.screenshot);
  const isHidden = Array.from({ length: 10 }, (_, at) => picture.data[at * 4] !== 255);
  assert.deepEqual(isHidden, [true, true, false, false, false, false, true, true, false, false]);
});

test('browser data counts as cleared only when all of it went', async () => {
  const { ask, desk, wiped } = openTestBrowser();
  assert.equal(await ask('inAppBrowser:clearData'), true);
  desk.isStuck = true;
  assert.deepEqual([await ask('inAppBrowser:clearData'), wiped.length], [false, 4]);
});

test('clearing all data takes what sites have stored, also where nobody has opened the browser since the start', async () => {
  const [unused, used] = [openTestBrowser(), openTestBrowser()];
  used.openPage(A);
  for (const { host } of [unused, used]) await host.allDataClearing();
  assert.deepEqual(unused.wiped, used.wiped);
});

test('clearing all data leaves nothing that could be written back', async () => {
  const { openPage, host, store, clock, tabs, desk } = openTestBrowser();
  openPage(A);
  await host.allDataClearing();
  store.clear();
  desk.account = null;
  host.sessionEnded();
  await clock.advance(5000);
  assert.deepEqual([tabs(), [...store.keys()]], [[], []]);
});

test('a task has a group, which stays when the task is over', () => {
  const { ask, host, openPage, tabs, tab } = openTestBrowser();
  const { executor } = host;
  const user = openPage(B);
  const open = (url = A) => executor.openTaskTab({ url, conversationId: 'chat' });
  assert.deepEqual(open('http://127.0.0.1/'), { ok: false, code: 'browser_url_host_forbidden' });
  assert.deepEqual(ask('inAppBrowser:snapshot').groups, []);
  const first = open();
  assert.ok(first.ok && first.tabId);
  ask('inAppBrowser:moveTab', user.tabId, 5);
  open();
  assert.deepEqual(
    tabs().map(({ groupId }) => groupId),
    ['task:chat', 'task:chat', null],
  );
  executor.setTabControl(first.tabId, { conversationId: 'chat', state: 'taken_over', hint: 'takeover' });
  assert.deepEqual(Object.keys(tab(first.tabId).controlled!).includes('hint'), false);
  executor.finishTask('chat');
  ask('inAppBrowser:noteConversation', { conversationId: 'chat', title: 'x'.repeat(25) });
  const [group] = ask('inAppBrowser:snapshot').groups;
  assert.deepEqual([group!.taskState, group!.name, tab(first.tabId).controlled], ['done', `${'x'.repeat(19)}…`, null]);
  ask('inAppBrowser:group', 'task:chat', { kind: 'collapse', collapsed: true });
  assert.equal(ask('inAppBrowser:snapshot').activeTabId, user.tabId);
  ask('inAppBrowser:group', 'task:chat', { kind: 'close' });
  assert.equal(tabs().length, 1);
});
