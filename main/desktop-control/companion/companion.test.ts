import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { createTestHelper, openTestDesk } from '../testing/desk.ts';
import { gateComputerInput } from './computerGate.ts';
import { NativeComputerHelper } from './nativeComputerHelper.ts';

/** A companion that answers each request line with what this body writes. */
function scriptedHelper(t: TestContext, body: string): NativeComputerHelper {
  const folder = mkdtempSync(join(tmpdir(), 'companion-'));
  mkdirSync(join(folder, 'bin'));
  const program = join(folder, 'bin', 'veskbrell-companion');
  const code = `const say = text => process.stdout.write(text);
    require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
      const { id, method, params } = JSON.parse(line); ${body} });`;
  writeFileSync(program, `#!${process.execPath}\n${code}`);
  chmodSync(program, 0o755);
  const helper = new NativeComputerHelper({ platform: 'darwin', scripts: join(folder, 'none'), resources: folder });
  t.after(() => {
    helper.stop();
    rmSync(folder, { recursive: true });
  });
  return helper;
}

test('answers are matched by their ids, however they are cut', async t => {
  const said: unknown[][] = [];
  t.mock.method(console, 'error', (...words: unknown[]) => said.push(words));
  const helper = scriptedHelper(
    t,
    `if (method === 'info') return say(JSON.stringify({ id, ok: true, result: {} }) + '\\n');
     if (method === 'first') return (globalThis.first = id);
     const all = '\\n  []\\n{"ok":true}\\nsecret text on the screen\\n' +
       JSON.stringify({ id, ok: true, result: [method, params ?? 'none'] }) + '\\n' +
       JSON.stringify({ id: first, ok: false, error: { message: 'No.' } });
     say(all.slice(0, 60)); setTimeout(() => say(all.slice(60)), 20); setTimeout(() => say('\\n'), 40);`,
  );
  assert.deepEqual(await Promise.all([helper.start(), helper.start()]), [true, true]);
  const first = helper.call('first');
  const second = helper.call('second', {});
  await assert.rejects(first, { message: 'No.' });
  assert.deepEqual(await second, ['second', {}]);
  assert.deepEqual(said, [['[veskbrell-native-helper]', 'bad line:', '25 characters']], 'never what the screen showed');
});

test('a companion that ends fails what waits for it, and never this process', async t => {
  t.mock.method(console, 'error', () => {});
  const helper = scriptedHelper(
    t,
    `if (method === 'info') say(JSON.stringify({ id, ok: params === undefined }) + '\\n');
     if (method === 'end') { say('{"id":'); process.exit(3); }`,
  );
  await assert.rejects(helper.call('click'), { message: 'helper not running' });
  assert.equal(await helper.start(), true);
  await assert.rejects(helper.call('slow', {}, 5), { message: 'helper timeout: slow' });
  const exited = new Promise(resolve => helper.once('exit', resolve));
  const writing = Array.from({ length: 50 }, () => helper.call('type-text', { text: 'x'.repeat(100_000) }));
  const all = Promise.allSettled([helper.call('end'), ...writing]);
  assert.deepEqual(await exited, { code: 3, signal: null });
  assert.ok((await all).every(({ status }) => status === 'rejected'));
  assert.equal(helper.isRunning(), false);

  assert.equal(await helper.start(), true, 'and it may be started again');
  const waiting = helper.call('never');
  helper.stop();
  await assert.rejects(waiting, { message: 'helper stopped' });

  const broken = scriptedHelper(t, `say(JSON.stringify({ id, ok: false }) + '\\n');`);
  assert.deepEqual([await broken.start(), broken.isRunning()], [false, false]);
  writeFileSync(broken.getBinaryPath()!, 'no program');
  assert.equal(await broken.start(), false);
  assert.equal(createTestHelper('linux').isAvailable(), false);
});

test('the service acts on the desktop, and draws the pointer only for what arrived', async t => {
  const { computer, desktop, served } = await openTestDesk(t);
  const events: JsonRecord[] = [];
  const page = { isDestroyed: () => false, send: (_: string, event: JsonRecord) => events.push(event) };
  const { sessionId } = computer.startSession(page, { purpose: 'A note' });
  assert.deepEqual(computer.startSession(page), { sessionId });

  assert.equal(computer.getAvailability().mode, 'native');
  assert.equal((await computer.frontmostApp()).name, 'TextEdit');
  assert.deepEqual((await computer.ensureAsciiInput()).switched, true);
  assert.equal(await computer.click({ x: 200, y: 200, clickCount: 7 }), true);
  assert.equal(served.asked.at(-1)!.params['clickCount'], 3);
  assert.equal(await computer.typeText({ text: 'A note for tomorrow' }), true);
  assert.equal(desktop.focused?.value, 'A note for tomorrow');
  assert.deepEqual(
    events.map(({ kind, label }) => [kind, label]),
    [
      ['session-started', undefined],
      ['agent-pointer', 'left'],
      ['agent-pointer', 'A note for tomorro…'],
    ],
  );
  const activity = await computer.inputActivity();
  assert.ok(activity!.mouseDownAgoMs! >= activity!.keyDownAgoMs!);

  const tree = (await computer.axTree({ maxElements: 9, maxDepth: 4, timeBudgetMs: 100 })) as {
    elements: { ref: string; title: string }[];
  };
  const refOf = (title: string) => tree.elements.find(one => one.title === title)!.ref;
  assert.deepEqual(await computer.axPress(refOf('Save')), { ok: true, code: null, role: 'AXButton' });
  assert.deepEqual(await computer.axSetValue(refOf('Save'), 'x'), {
    ok: false,
    code: 'not-settable',
    role: 'AXButton',
  });
  assert.equal(computer.stopSession(sessionId), true);
  assert.equal(computer.stopSession('computer-none'), false);
});

test('without companion, feature or permission nothing is claimed', async t => {
  t.mock.method(console, 'error', () => {});
  const permissions = { accessibility: false, screenCapture: false };
  const { computer, served } = await openTestDesk(t, {
    permissions: () => permissions,
    switches: { without: ['click-count', 'drag'], refuse: { 'get-permissions': 'busy' } },
  });
  assert.equal((await computer.getPermissions()).accessibility, 'not-determined');
  served.switches = {};
  assert.equal((await computer.getPermissions()).accessibility, 'denied');
  assert.equal(await computer.click({ x: 1, y: 1 }), false);
  const before = served.asked.length;
  await assert.rejects(computer.click({ x: 1, y: 1, clickCount: 2 }), /does not support multi-click/);
  await assert.rejects(computer.desktopHelper('drag'), /cannot drag/);
  await assert.rejects(computer.desktopHelper('info'), /cannot info/);
  assert.equal(served.asked.length, before, 'and nothing was sent');

  served.switches = { exitAt: 'frontmost-app' };
  await assert.rejects(computer.frontmostApp(), /helper exited/);
  assert.deepEqual([computer.getAvailability().mode, computer.supports('drag')], ['mock', false]);
  await assert.rejects(computer.scroll({ x: 1, y: 1, deltaX: 0, deltaY: 1 }), /not running/);
  assert.equal(await computer.inputActivity(), null);
});

test('nobody but the person answers a confirmation', async t => {
  const { computer, desktop } = await openTestDesk(t);
  const state = { asked: true, withdrawn: false };
  const gated = gateComputerInput(computer, { isPersonAsked: () => state.asked, isWithdrawn: () => state.withdrawn });
  const inputs = () => [
    gated.click({ x: 820, y: 490 }),
    gated.typeText({ text: 'x' }),
    gated.pressKey({ key: 'return' }),
    gated.axPress('ax1:1:00000000:0'),
    gated.desktopHelper('menu-select', { path: ['File', 'New'] }),
  ];
  const refused = async (code: string) => {
    for (const [at, input] of inputs().entries()) await assert.rejects(input, { code }, `row ${at}`);
  };
  const { version } = desktop;
  await refused('desktop_confirmation_open');
  assert.ok(await gated.desktopHelper('windows-list', {}), 'looking is no input');
  Object.assign(state, { asked: false, withdrawn: true });
  await refused('desktop_control_not_granted');
  assert.equal(desktop.version, version);
  state.withdrawn = false;
  assert.equal(await gated.click({ x: 820, y: 490 }), true);
});
