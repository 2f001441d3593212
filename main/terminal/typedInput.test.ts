import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import type { NativeConfirmOutcome } from '../shared/native/personAsked.ts';
import { drawnRow } from './drawnRow.ts';
import { KeystrokeLedger } from './keystrokeLedger.ts';
import type { KeyPress } from './keystrokes.ts';
import { createTerminalAccessGate } from './terminalAccessGate.ts';
import { isTerminalAutomaticReply, reportsMouse } from './terminalReplies.ts';
import { stripTerminalControl, terminalPromptLinePayload, utf8Tail } from './terminalText.ts';
import { TypedLine } from './typedLine.ts';

const press = (key: string, more: Partial<KeyPress> = {}): KeyPress => ({
  type: 'keyDown',
  key,
  code: /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : '',
  shift: false,
  control: false,
  alt: false,
  meta: false,
  isComposing: false,
  ...more,
});

test('only what a terminal answers by itself passes without a key', () => {
  const replies = [
    '\x1b[12;40R',
    '\x1b[?1;2c',
    '\x1b[>0;276;0c',
    '\x1b[?2026;2$y',
    '\x1b[I',
    '\x1b[<0;12;3M',
    '\x1b[0n\x1b[O',
  ];
  const coloured = ['\x1b]11;rgb:1010/1010/1010\x1b\\', '\x1b]4;1;rgb:f0/71/78\x1b\\', '\x1bP1$r0;1m\x1b\\'];
  for (const reply of [...replies, ...coloured]) assert.ok(isTerminalAutomaticReply(reply), JSON.stringify(reply));
  const commands = [
    'ls',
    '',
    '\x1b[A',
    '\x1b]1;x; touch a #\x0f\x1b\\',
    '\x1bP; touch a #\x1b\\',
    '\x1b[200~ls\r\x1b[201~',
    '\x1b[M ls',
  ];
  for (const text of [...commands, '\x1b[0n\r', '\x1b[0n'.repeat(200)]) {
    assert.equal(isTerminalAutomaticReply(text), false, JSON.stringify(text));
  }
  assert.ok(isTerminalAutomaticReply('\x1b[M !!', { oldMouse: true }));
  assert.deepEqual(
    [reportsMouse('\x1b[?1000h', false), reportsMouse('a', true), reportsMouse('\x1b[?1002h\x1b[?1002l', true)],
    [true, true, false],
  );
});

test('a line is begun until it is run, given up or empty again', () => {
  const [up, left, home, back, clear] = ['\x1b[A', '\x1b[D', '\x1b[H', '\x7f', '\x15'];
  const prompt = 'anna@desk:~/a 12:01 $ ';
  const cases: [keys: string[], shown: string, isOpen: boolean][] = [
    [['ls'], `${prompt}ls`, true],
    [['ls', '\r'], 'a\r\n', false],
    [['l', 's', back, back], `${prompt}ls\b\b`, false],
    [['ls', back], `${prompt}ls\b\x1b[K`, true],
    [[up], `${prompt}make`, true],
    [[up, '\x1b[B'], `${prompt}make\b\b\b\b\x1b[K`, false],
    [['ls', home, clear], `${prompt}ls\b\b`, true],
    [['ls', left, clear], `${prompt}s\b`, true],
    [['ls', clear], `${prompt}ls\b \b\b \b`, false],
    [[up, '\x03'], `${prompt}make^C\r\n${prompt}`, false],
    [['\x0c'], `\x1b[H\x1b[2J${prompt}`, false],
    // Read by a program that has ended, and by none.
    [['j', 'q'], `:\r\x1b[K\x1b[?1l${prompt.replace('01', '02')}`, false],
    [['j', 'q'], 'anna@desk:~/b (main) $ ', false],
    [['cat'], `cat${prompt}cat`, true],
    [['cat'], 'anna@desk:~/b (main) $ cat', true],
    // A program in the background has printed something.
    [['ls'], `${prompt}ls\x1b[?1ldone\r\n`, true],
    [['项目', back, '\x0b'], `${prompt}项目\b\b\b\b\x1b[K`, false],
  ];
  for (const [keys, shown, isOpen] of cases) {
    const line = new TypedLine();
    line.begin(drawnRow(prompt));
    for (const key of keys.flatMap(key => (key >= ' ' ? [...key] : [key]))) line.press(key);
    assert.equal(line.isOpen(drawnRow(shown)), isOpen, JSON.stringify([keys, shown]));
  }
});

test('what is typed before the shell has answered makes no prompt of the line before', () => {
  const line = new TypedLine();
  const type = (text: string) => {
    for (const key of text) line.press(key);
  };
  line.begin(drawnRow('$ '));
  type('./p 15\r');
  line.begin(drawnRow('$ ./p 15'));
  type('./p 16\r');
  line.begin(drawnRow('$ '));
  type('./p 17');
  assert.equal(line.isOpen(drawnRow('$ ./p 17')), true);
});

test('text is accepted when it is made of pressed keys, each used once', () => {
  const cases: [presses: KeyPress[], text: string, isTyped: boolean][] = [
    [[press('l'), press('s'), press('Enter')], 'ls\r', true],
    [[press('l')], 'ls', false],
    [[press('s'), press('l')], 'ls', false],
    [[press('a', { type: 'keyUp' })], 'a', false],
    [[press('PageUp', { shift: true }), press('x')], 'x', true],
    [[press('ArrowUp')], '\x1b[1;5A', true],
    [[press('ArrowUp')], '\x1b[Als', false],
    [[press('c', { control: true })], '\x03', true],
    [[press('3', { control: true, code: 'Digit3' })], '\x1b', true],
    [[press('Enter', { alt: true })], '\x1b\r', true],
    [[press('ƒ', { alt: true, code: 'KeyF' })], '\x1bf', true],
    [[press('{', { control: true, alt: true, code: 'Digit7' })], '{', true],
    [[press('Dead', { code: 'BracketLeft' }), press(' ')], '^', true],
    [[press('Dead'), press('e')], 'ê', true],
    [[press('c', { meta: true })], 'c', false],
    [[press('Process', { code: 'KeyN' })], '你好', true],
    [[press('Process', { code: 'KeyL' }), press('Process', { code: 'KeyS' })], 'ls', true],
    [[press('Process', { code: 'KeyN' })], '你 rm', false],
    [[], '你好', false],
  ];
  for (const [presses, text, isTyped] of cases) {
    const ledger = new KeystrokeLedger({ clock: new TestClock() });
    for (const one of presses) ledger.note(one);
    assert.equal(ledger.consume(text), isTyped, JSON.stringify(text));
    assert.equal(ledger.consume(text) && !/[^\0-\x7f]/.test(text), false, `${JSON.stringify(text)} twice`);
  }
  const clock = new TestClock();
  const late = new KeystrokeLedger({ clock });
  for (const [afterMs, isTyped] of [
    [3000, true],
    [11_000, false],
  ] as const) {
    late.note(press('a'));
    clock.set(clock.now() + afterMs);
    assert.equal(late.consume('a'), isTyped, `pressed ${afterMs} ms ago`);
  }
});

test('a paste is the text of the clipboard, read by this process at the key for it', async () => {
  const ledger = new KeystrokeLedger({ readClipboard: async () => 'one\r\ntwo\n' });
  assert.equal(ledger.consume('one\rtwo\r'), false);
  ledger.note(press('V', { control: true, shift: true }));
  await ledger.pendingPasteReads();
  assert.equal(ledger.consume('one\rtwo\rthree\r'), false);
  assert.equal(ledger.consume('\x1b[200~one\rtwo\r\x1b[201~'), true);
  assert.equal(ledger.consume('one\rtwo\r'), false, 'once');
});

test('a folder is asked about once, and a page writes only with its own token', async () => {
  let answer = (_: NativeConfirmOutcome) => {};
  let asked = 0;
  const gate = createTerminalAccessGate({
    log: recordingLog(),
    confirmOpen() {
      asked++;
      return new Promise(resolve => (answer = resolve));
    },
  });
  const both = [gate.authorizeOpen('p', '~/site'), gate.authorizeOpen('p', '~/site')];
  await Promise.resolve();
  answer('confirmed');
  assert.deepEqual(await Promise.all([...both, gate.authorizeOpen('p', '~/site')]), Array(3).fill({ ok: true }));
  assert.equal(asked, 1);
  const refused = gate.authorizeOpen('q', '~/other');
  await Promise.resolve();
  answer('automation_context');
  assert.deepEqual(await refused, { ok: false, code: 'terminal_open_unavailable' });
  assert.equal(gate.issueToken('term_2', 'q', 1), null);

  const token = gate.issueToken('term_1', 'p', 7);
  const codeOf = (...given: Parameters<typeof gate.checkWrite>) => {
    const access = gate.checkWrite(...given);
    return access.ok ? 'ok' : access.code;
  };
  assert.equal(codeOf('term_1', token, 7, '\x1b[1;1R'), 'ok');
  assert.equal(codeOf('term_1', token, 7, 'ls'), 'terminal_write_in_view_only');
  assert.equal(codeOf('term_1', token, 8, '\x1b[1;1R'), 'terminal_write_token_invalid');
  assert.equal(codeOf('term_1', undefined, 7, '\x1b[1;1R'), 'terminal_write_token_invalid');
  gate.reset();
  assert.equal(codeOf('term_1', token, 7, '\x1b[1;1R'), 'terminal_write_token_invalid');
  assert.equal(gate.sessionGranted('term_1'), false);

  const left = gate.authorizeOpen('p', '~/site');
  await Promise.resolve();
  const lateAnswer = answer;
  gate.reset();
  const next = gate.authorizeOpen('p', '~/site');
  await Promise.resolve();
  lateAnswer('confirmed');
  assert.deepEqual(await left, { ok: false, code: 'terminal_open_cancelled' });
  assert.equal(gate.hasFolderGrant('p'), false, 'the yes of the last person');
  answer('confirmed');
  assert.deepEqual(await next, { ok: true });
});

test('output becomes plain text, of which the end can be taken', () => {
  const cases: [raw: string, plain: string][] = [
    ['abc\rxy', 'xy'],
    ['ab\bc\r\r\nd', 'ac\nd'],
    ['\x1b]0;title\x07\x1b[1;31mred\x1b[0m\x1b(B\x1b=!', 'red!'],
    ['\x1bP1$r0m\x1b\\a\x1b_x\x1b\\b\x1b[3', 'ab'],
    ['tab\tbell\x07', 'tab\tbell'],
  ];
  for (const [raw, plain] of cases) assert.equal(stripTerminalControl(raw), plain);
  assert.deepEqual(utf8Tail('a你好', 5), { text: '好', cut: true });
  assert.equal(terminalPromptLinePayload('ls\r'), '');
});
