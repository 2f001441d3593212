import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as later } from 'node:timers/promises';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { until } from '../../../shared/testing/until.ts';
import type { Rectangle, ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import { desktopOverlayActionWords } from '../overlay/desktopControlOverlayWording.ts';
import type { StepPresenter } from '../step-kinds/stepPresenter.ts';
import { openControlDesk, refusal } from '../testing/controlCore.ts';
import { resolveKeyChord, typingChunks } from './keyChord.ts';
import { safeDesktopUrl } from './webAddress.ts';

const point = (x: number, y: number, more: JsonRecord = {}) => ({ kind: 'point', x, y, ...more });
const click = (x: number, y: number, more: JsonRecord = {}) => ({
  action: 'desktop.click',
  target: point(x, y),
  ...more,
});
const SAVE = click(148, 432);
/** It has typed something, and goes on. */
const isTyping = ({ desktop }: Awaited<ReturnType<typeof openControlDesk>>) =>
  until(
    'Some of the text is there',
    () => (desktop.focused?.value ?? '').length >= 5,
    () => later(5),
  );
const type = (text: string, more: JsonRecord = {}) => ({ action: 'desktop.type', text, ...more });

test('a run opens an app, writes, saves and sees what it did', async t => {
  const desk = await openControlDesk(t);
  desk.desktop.openApp('Reminders');
  const observeAfter = { grid: false, elements: true, settleMaxMs: 1000 };
  const receipts = await desk.run(
    { action: 'desktop.open_app', appName: 'TextEdit' },
    type('Ferry at 8:15 — 你好', { targetApp: 'TextEdit', hitCheck: 'stop' }),
    { ...SAVE, observeAfter, hitCheck: 'stop' },
    { action: 'desktop.key', keys: ['Cmd', 'a'] },
    { action: 'desktop.key', keys: ['Backspace'] },
  );
  assert.deepEqual(
    receipts.map(({ evidence, failureCode }) => failureCode ?? evidence['outcomeCode']),
    ['desktop_app_opened', 'desktop_text_typed', 'desktop_clicked', 'desktop_key_pressed', 'desktop_key_pressed'],
  );
  const [, typed, clicked] = receipts.map(({ evidence }) => evidence);
  assert.equal(JSON.stringify(typed).includes('Ferry'), false, 'no receipt holds the text');
  assert.equal(typed!['textBytes'], 24);
  assert.deepEqual((clicked!['hit'] as { verdict: object }).verdict, { result: 'hit', reason: null });
  const observation = clicked!['observation'] as Record<string, string>;
  assert.equal(desk.pictures.get(observation['screenshotAttachmentId']!)?.purpose, 'observation_screenshot');
  const tree = JSON.parse(desk.pictures.get(observation['accessibilityTreeAttachmentId']!)!.bytes.toString());
  assert.ok(tree.elements.some(({ value }: { value?: string }) => value === 'Saved, 18 characters'));
  assert.equal(desk.desktop.focused?.value, '');
  assert.equal(desk.desktop.inputSource, 'com.apple.inputmethod.SCIM.ITABC', 'the person has their own keyboard back');
});

const colourAt = ({ width, data }: ScreenshotBitmap, x: number, y: number) => [
  ...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 3),
];
const isGrey = (picture: ScreenshotBitmap, { x, y, width, height }: Rectangle, scale: number) =>
  [0.05, 0.3, 0.6, 0.95].every(part =>
    colourAt(picture, Math.round((x + width * part) * scale), Math.round((y + height * part) * scale)).every(
      value => Math.abs(value - 128) < 12,
    ),
  );

test('secrets are grey on either display, in a window alone and in a zoom', async t => {
  const desk = await openControlDesk(t);
  const observed = async (params: JsonRecord) => {
    const [receipt] = await desk.run({ action: 'desktop.observe_screen', ...params });
    assert.equal(receipt!.evidence['maskApplied'], true, receipt!.failureCode);
    const { screenshotAttachmentId } = receipt!.evidence['observation'] as JsonRecord;
    return desk.decoded(screenshotAttachmentId);
  };
  const banner = { x: 1100, y: 36, width: 324, height: 72 };
  assert.ok(isGrey(await observed({}), banner, 1));
  desk.desktop.openApp('Accounts');
  const password = { x: 1584 - 1440, y: 244, width: 472, height: 32 };
  assert.ok(isGrey(await observed({ displayId: 1 }), password, 1));
  const window = await observed({ targetApp: 'com.example.accounts' });
  assert.deepEqual([window.width, window.height], [520, 320]);
  assert.ok(isGrey(window, { x: 24, y: 124, width: 472, height: 32 }, 1));
  const zoom = await observed({ displayId: 0, region: { x: 1100, y: 36, width: 200, height: 60 } });
  assert.ok(colourAt(zoom, 700, 200).every(value => value === 128));
  assert.equal(zoom.width, 1280);

  desk.desktop.openApp('TextEdit');
  desk.served.switches = { refuse: { 'list-windows': 'busy' } };
  await desk.run({ action: 'desktop.key', keys: ['x'] });
  const [unread] = await desk.run({ action: 'desktop.observe_screen' });
  assert.equal(unread!.evidence['maskApplied'], false, 'a mask that nobody could make is not claimed');
});

test('this application is never operated, and nothing is while a person is being asked', async t => {
  const clicks: object[] = [];
  const own = {
    pid: process.pid,
    bundleId: 'com.veskbrell.desktop',
    name: 'VeskBrell',
    list: () => [{ id: 1, title: 'VeskBrell', frame: { x: 700, y: 0, width: 740, height: 900 } }],
    click: (at: object) => void clicks.push(at),
    type: (text: string) => void clicks.push({ text }),
  };
  const desk = await openControlDesk(t, { own });
  const codes = async (...steps: JsonRecord[]) =>
    (await desk.run(...steps)).map(({ failureCode, evidence }) => failureCode ?? evidence['outcomeCode']);
  const refused = 'desktop_target_app_not_frontmost';
  // Nothing was acted on so far, so there is no other app to go back to.
  assert.deepEqual(await codes(click(900, 300), type('yes'), { action: 'desktop.key', keys: ['Return'] }), [
    refused,
    refused,
    refused,
  ]);
  assert.deepEqual(await codes(click(900, 300, { targetApp: 'com.veskbrell.desktop' })), [refused]);
  assert.deepEqual(await codes({ action: 'desktop.open_app', appName: 'com.veskbrell.desktop' }), [refused]);
  assert.deepEqual(await codes({ action: 'desktop.key', keys: ['Cmd', 'Tab'] }), ['desktop_key_pressed']);
  const element = { kind: 'element', elementRef: `ax1:${process.pid}:0123abcd:0.1` };
  assert.deepEqual(
    await codes(...['Return', 'v'].map(key => ({ action: 'desktop.key', keys: ['Cmd', key] })), {
      action: 'desktop.click',
      target: element,
    }),
    [refused, refused, refused],
    'it is sent with Cmd+Return, pasted into, and pressed without a pointer',
  );
  // After a confirmation in this application the app of the run comes back first.
  assert.deepEqual(await codes({ action: 'desktop.open_app', appName: 'TextEdit' }), ['desktop_app_opened']);
  desk.desktop.activate(null);
  assert.deepEqual(await codes(type('done')), ['desktop_text_typed']);
  assert.equal(desk.desktop.focused?.value, 'done');

  // A look at another app changes nothing in that.
  await codes({ action: 'desktop.observe_screen', targetApp: 'Calculator' });
  desk.desktop.activate(null);
  assert.deepEqual(await codes(type(' and told', { targetApp: {} })), ['desktop_text_typed']);
  assert.equal(desk.desktop.focused?.value, 'done and told');

  desk.desktop.activate(null);
  desk.state.isPersonAsked = true;
  const asked = await codes(
    ...[SAVE, { ...SAVE, targetApp: 'TextEdit' }, { action: 'desktop.open_app', appName: 'TextEdit' }],
  );
  assert.deepEqual(new Set(asked), new Set(['desktop_confirmation_open']));
  await codes({ action: 'desktop.observe_screen' });
  assert.equal(desk.desktop.front, null, 'nothing comes before the question');
  Object.assign(desk.state, { isPersonAsked: false, isWithdrawn: true });
  assert.deepEqual(await codes(SAVE), ['desktop_control_not_granted']);
  assert.deepEqual(clicks, []);
});

test('the person’s hand wins before the next input, and a finished one stays finished', async t => {
  const desk = await openControlDesk(t);
  const typing = desk.run(type('a'.repeat(900)), SAVE);
  await isTyping(desk);
  desk.executor.pauseForUser();
  const [stopped, ...more] = await typing;
  assert.deepEqual([stopped!.failureCode, more.length, desk.waiting.length], ['interrupted_by_user', 0, 1]);
  const length = desk.desktop.focused!.value!.length;
  assert.ok(length <= 40, 'at most the piece that was under way');

  await desk.claim();
  const report = desk.asked.at(-1)!.body['pausedByUser'] as JsonRecord;
  assert.equal(report['runId'], 'run-1');
  assert.equal(desk.waiting.length, 1, 'and no step is taken meanwhile');
  desk.state.inProgress = false;
  await desk.claim();
  assert.deepEqual(
    (await desk.run()).map(({ kind }) => kind),
    ['complete'],
    'the run is over, and others go on',
  );

  const clicking = desk.run(SAVE);
  const { version } = desk.desktop;
  await until(
    'The click has arrived',
    () => desk.desktop.version !== version,
    () => later(1),
  );
  desk.executor.pauseForUser();
  assert.equal((await clicking)[0]!.kind, 'complete');
  desk.executor.resumeForUser();
});

test('what goes wrong around a finished input neither fails nor repeats it', async t => {
  let [completes, isBroken, hasNoRoom] = [0, true, false];
  const desk = await openControlDesk(t, {
    answer(path, body) {
      if (path.endsWith('/complete') && ++completes <= 2) throw refusal(503, 'core_unavailable');
      const isAfter = body['purpose'] === 'screenshot_after';
      if (isBroken && isAfter) throw refusal(500, 'storage');
      if (hasNoRoom && body['purpose'] === 'screenshot_before') throw refusal(500, 'storage');
      return undefined;
    },
  });
  const addOne = { action: 'desktop.click', target: point(640, 344) };
  desk.desktop.openApp('Calculator');
  const sum = () => desk.desktop.front!.windows[0]!.elements[0]!.value;
  const [late] = await desk.run(addOne);
  assert.deepEqual(
    [late!.kind, late!.evidence['afterScreenshotAttachmentId'], completes, sum()],
    ['complete', null, 3, '1'],
  );

  isBroken = false;
  // Before it, nothing is done of which the person could not see what was there.
  hasNoRoom = true;
  const [unseen] = await desk.run(addOne);
  assert.deepEqual([unseen!.kind, sum()], ['fail', '1']);
  hasNoRoom = false;
  desk.served.switches = { silent: ['click'], lateMs: {} };
  desk.served.switches = { exitAt: 'click' };
  const [gone] = await desk.run(addOne);
  assert.deepEqual([gone!.failureCode, sum()], ['desktop_input_unconfirmed', '2']);
  const [unavailable] = await desk.run(addOne);
  assert.deepEqual([unavailable!.failureCode, sum()], ['desktop_executor_unavailable', '2']);
});

test('a step ends before its next effect once it is not ours any more', async t => {
  const cases: [string, (desk: Awaited<ReturnType<typeof openControlDesk>>) => void, boolean][] = [
    ['signed out', ({ state }) => void (state.session = false), false],
    ['another account', ({ state }) => void state.context++, false],
    ['grant withdrawn', ({ state }) => void (state.isWithdrawn = true), true],
  ];
  for (const [name, change, isTold] of cases) {
    await t.test(name, async t => {
      const desk = await openControlDesk(t);
      const typing = desk.run(type('b'.repeat(600)));
      await isTyping(desk);
      change(desk);
      const receipts = await typing;
      assert.ok(desk.desktop.focused!.value!.length <= 200);
      assert.equal(receipts.length, isTold ? 1 : 0, 'nobody else hears of it');
    });
  }
  for (const [targetApp, code] of [
    [undefined, 'desktop_frontmost_app_changed'],
    ['TextEdit', 'desktop_target_app_not_frontmost'],
  ]) {
    await t.test(`another app comes to the front: ${code}`, async t => {
      const desk = await openControlDesk(t);
      const field = desk.desktop.focused!;
      const typing = desk.run(type('e'.repeat(600), { targetApp }));
      await isTyping(desk);
      desk.desktop.openApp('Accounts');
      const [email] = desk.desktop.front!.windows[0]!.elements;
      desk.desktop.focus(email!);
      assert.equal((await typing)[0]?.failureCode, code);
      // At most the piece that was under way.
      assert.ok(field.value!.length + email!.value!.length <= 200);
    });
  }
  await t.test('run stopped by the person', async t => {
    const desk = await openControlDesk(t);
    const typing = desk.run(type('d'.repeat(600)));
    await isTyping(desk);
    desk.executor.runStopped('another');
    desk.executor.runStopped('run-1');
    assert.deepEqual(await typing, []);
    assert.ok(desk.desktop.focused!.value!.length < 600);
  });
  await t.test('lease taken back', async t => {
    const desk = await openControlDesk(t, {
      executor: { heartbeatMs: 200 },
      answer: path => {
        if (path.endsWith('/heartbeat')) throw refusal(403, 'revoked');
      },
    });
    assert.deepEqual(await desk.run(type('c'.repeat(900))), []);
    assert.ok(desk.desktop.focused!.value!.length < 900);
  });
});

test('permissions that are missing have their own names', async t => {
  const permissions = { accessibility: false, screenCapture: true };
  const desk = await openControlDesk(t, { permissions: () => permissions });
  const code = async (step: JsonRecord) => (await desk.run(step))[0]!.failureCode;
  assert.equal(await code(SAVE), 'desktop_permission_accessibility_required');
  Object.assign(permissions, { accessibility: true, screenCapture: false });
  assert.equal(await code(SAVE), 'desktop_permission_screen_recording_required');
  assert.equal(await code({ action: 'desktop.observe_screen' }), 'desktop_permission_screen_recording_required');
});

test('an older Core is asked without what it does not know', async t => {
  const claims: string[][] = [];
  const desk = await openControlDesk(t, {
    executor: { inAppBrowserAvailable: () => true },
    answer(path, body) {
      if (path.endsWith('/claim')) {
        claims.push(['features', 'waitMs'].filter(key => key in body));
        if ('waitMs' in body) throw refusal(400, 'device_task_v2_claim_invalid');
      }
      const evidence = (body['evidence'] ?? {}) as JsonRecord;
      if ('inputSourceSwitched' in evidence) throw refusal(400, 'desktop_control_evidence_invalid');
      return undefined;
    },
  });
  const claim = () => desk.executor.claim({ waitMs: 1000, signal: new AbortController().signal });
  desk.waiting.push(desk.work({ action: 'desktop.key', keys: ['x'] }));
  await claim();
  assert.deepEqual(claims, [['features', 'waitMs'], ['waitMs'], ['features'], ['features']]);
  assert.equal(desk.receipts.length, 1);
  assert.ok(desk.receipts[0]!.evidence['frontmostApp']);
});

test('menus, drags, dialogs, windows and waits work on what is in front, and are shown as what they are', async t => {
  const shown: string[] = [];
  const presenter = {
    stepStarted: ({ capability }: { capability: string }) => void shown.push(capability),
    injecting: () => () => {},
  } as Partial<StepPresenter> as StepPresenter;
  const desk = await openControlDesk(t, { executor: { presenter } });
  const receipts = await desk.run(
    { action: 'desktop.click', target: { kind: 'menu', path: ['File', 'Open…'] } },
    type('~/Downloads', { fileDialog: true }),
    { action: 'desktop.observe_screen', wait: { for: 'text', text: 'not saved' } },
    { action: 'desktop.observe_screen', include: ['windows'] },
    click(300, 100, { drag: { to: { x: 340, y: 130 } } }),
  );
  assert.deepEqual(
    receipts.map(({ failureCode }) => failureCode),
    Array(5).fill(undefined),
  );
  assert.equal((receipts[2]!.evidence['wait'] as JsonRecord)['met'], true);
  const [window] = desk.desktop.front!.windows;
  assert.deepEqual([window!.frame.x, window!.frame.y], [140, 120]);
  assert.deepEqual(
    shown.map(capability => desktopOverlayActionWords('en', capability)),
    ['choosing from a menu', 'choosing a folder', 'waiting', 'looking at the screen', 'dragging'],
  );

  for (const at of [0, 1, 4]) {
    const { beforeScreenshotAttachmentId: before, afterScreenshotAttachmentId: after } = receipts[at]!.evidence;
    assert.ok(desk.pictures.has(String(before)) && desk.pictures.has(String(after)), 'the person sees what was done');
  }

  desk.served.switches = { exitAt: 'drag' };
  const [torn] = await desk.run(click(300, 130, { drag: { to: { x: 340, y: 160 } } }));
  assert.equal(torn!.failureCode, 'desktop_input_unconfirmed', 'nobody knows whether it was dragged');
});

test('keys on a display that nobody has looked at are not called missed', async t => {
  const desk = await openControlDesk(t);
  desk.desktop.openApp('Accounts');
  const email = desk.desktop.front!.windows[0]!.elements[0]!;
  desk.desktop.focus(email);
  const [somewhere, there] = await desk.run(
    type('.org', { hitCheck: 'stop' }),
    type('.uk', { hitCheck: 'stop', displayId: 1 }),
  );
  assert.equal(email.value, 'person@example.com.org.uk');
  assert.deepEqual([somewhere!.kind, there!.kind], ['complete', 'complete']);
  const after = desk.decoded(there!.evidence['afterScreenshotAttachmentId']);
  const { width, height } = desk.desktop.displays[1]!.bounds;
  assert.deepEqual([after.width, after.height], [width, height]);
});

test('what an element cannot do itself takes place at its point, and a region that is none is refused', async t => {
  const desk = await openControlDesk(t);
  const target = { kind: 'element', elementRef: 'ax1:1:0123abcd:0.1', fallback: { x: 300, y: 200 } };
  const receipts = await desk.run(
    { action: 'desktop.scroll', target, direction: 'down' },
    { action: 'desktop.click', target, clickCount: 2 },
    { action: 'desktop.click', target: { ...target, fallback: null }, clickCount: 2 },
    { action: 'desktop.observe_screen', region: 'all' },
  );
  assert.deepEqual(
    receipts.map(({ failureCode }) => failureCode),
    [undefined, undefined, 'desktop_target_element_unsupported', 'desktop_control_params_invalid'],
  );
  assert.deepEqual(desk.desktop.cursor, { x: 300, y: 200 });

  // Only the person types a password: a field that is refused as one isn't filled by its point either.
  desk.desktop.openApp('Accounts');
  const password = desk.desktop.front!.windows[0]!.elements.find(({ role }) => role === 'AXSecureTextField')!;
  const [seen] = await desk.run({ action: 'desktop.observe_screen', displayId: 1, elements: true });
  const observation = seen!.evidence['observation'] as Record<string, string>;
  const tree = JSON.parse(desk.pictures.get(observation['accessibilityTreeAttachmentId']!)!.bytes.toString());
  const { ref: elementRef, frame } = tree.elements.find(({ role }: JsonRecord) => role === 'AXSecureTextField');
  const fallback = { displayId: 1, x: frame.x + 9, y: frame.y + 9 };
  const [refused] = await desk.run(type('guess', { target: { kind: 'element', elementRef, fallback } }));
  assert.equal(refused!.failureCode, 'desktop_element_secure_field');
  assert.deepEqual([password.value, desk.desktop.cursor], ['correct horse', { x: 300, y: 200 }]);
});

test('what was agreed to is pressed, and nothing that has come to its place meanwhile', async t => {
  const desk = await openControlDesk(t);
  desk.desktop.openApp('TextEdit');
  const { pid, windows } = desk.desktop.front!;
  const place = { x: 148, y: 432 };
  const gone = {
    kind: 'element',
    elementRef: `ax1:${pid}:00000000:0.${windows[0]!.elements.length - 1}`,
    fallback: place,
  };
  const cases: [target: JsonRecord, code: string][] = [
    [point(148, 432, { label: 'Delete' }), 'desktop_element_stale'],
    [gone, 'desktop_element_stale'],
    [{ ...gone, label: 'Delete' }, 'desktop_element_stale'],
    [{ ...gone, label: 'Save' }, 'desktop_clicked'],
    [point(148, 432, { label: 'the Save button' }), 'desktop_clicked'],
  ];
  for (const [target, code] of cases) {
    const { version } = desk.desktop;
    const [receipt] = await desk.run({ action: 'desktop.click', target });
    assert.equal(receipt!.failureCode ?? receipt!.evidence['outcomeCode'], code, JSON.stringify(target));
    assert.equal(desk.desktop.version !== version, code === 'desktop_clicked', JSON.stringify(target));
  }
});

test('keys, texts and addresses are taken apart with care', () => {
  assert.deepEqual(resolveKeyChord(['Cmd', 'Shift', 'a']), { modifiers: ['command', 'shift'], keyCode: 0 });
  assert.deepEqual(resolveKeyChord(['Shift', '?']), { modifiers: ['shift'], keyCode: 44 });
  for (const keys of [['Cmd'], ['a', 'b'], ['constructor']]) {
    assert.throws(() => resolveKeyChord(keys), { code: 'desktop_key_unsupported' }, JSON.stringify(keys));
  }
  const family = '👨‍👩‍👧';
  const text = `${'x'.repeat(39)}${family}`;
  assert.deepEqual(typingChunks(text), ['x'.repeat(39), family]);
  const refused: [string, string][] = [
    ['~/x', 'local_file'],
    ['FILE:///etc/passwd', 'local_file'],
    ['//host/x', 'invalid'],
    ['ftp://x', 'scheme_unsupported'],
    ['https://me:pw@x.example', 'credentials'],
  ];
  for (const [url, code] of refused) assert.throws(() => safeDesktopUrl(url), { code: `desktop_url_${code}` }, url);
  assert.equal(safeDesktopUrl(' https://x.example/a ').href, 'https://x.example/a');
});
