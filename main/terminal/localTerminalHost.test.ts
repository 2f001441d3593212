import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { until } from '../../shared/testing/until.ts';
import { defaultChildEnvContext } from '../shared/platform/childEnvironment.ts';
import { openTerminal } from './openTerminal.ts';
import { canRun, folder, setUp } from './testing/terminals.ts';

const isRunning = (words: string) => spawnSync('ps', ['-A', '-o', 'args=']).stdout.includes(words);

test('a shell runs in the folder, takes a new size, and its end is seen with its code', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, open, shows, exits } = desk;
  const id = await open();
  assert.equal(await host.resize(id, { cols: 101.5, rows: 31 }), true);
  // Where the environment names a size, programs take that for the terminal's own.
  host.write(id, 'pwd; stty size; env | grep -c -e ^LINES= -e ^COLUMNS=; exit 3\r');
  await shows(id, new RegExp(`${folder}\\r\\n31 101\\r\\n0\\r\\n`));
  await until('The window hears of its end', () => exits.get(id));
  assert.deepEqual(exits.get(id), { code: 3, signal: null });
  assert.equal(host.sessionsOf('site')[0]?.exit?.code, 3, 'it stays until it is closed');
  host.close(id);
  assert.deepEqual(host.sessionsOf('site'), []);
});

test('a letter that is taken back is gone whole, in any language', { skip: !canRun }, async () => {
  await using desk = setUp();
  const id = await desk.open();
  desk.host.write(id, 'read -r a; echo "<$a>"\r');
  await desk.shows(id, /a>"\r\n$/);
  for (const key of ['中', '文', '\x7f', 'b', '\r']) desk.host.write(id, key);
  await desk.shows(id, /<中b>/);
});

test('a terminal has no line before one is begun', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, open, shows } = desk;
  const id = await open();
  await shows(id, /# $/);
  for (const [keys, shown, hasNone] of [
    ['', /# $/, true],
    ['l', /# l$/, false],
    ['\x7f', /# l/, true],
    ['cat\r', /cat\r\n$/, false],
    ['\x04', /# $/, true],
    ['printf "Password: "; read -r a\r', /a\r\nPassword: $/, false],
  ] as const) {
    for (const key of keys) host.write(id, key);
    await shows(id, shown);
    await until(`After ${JSON.stringify(keys)} it is ${hasNone}`, () => host.hasNoLine(id) === hasNone);
  }
});

test('what ignores its end is killed, also when it outlives its shell, and a quit leaves nothing behind', {
  skip: !canRun,
}, async () => {
  const { host, open, shows, log } = setUp({ killGraceMs: 300 });
  const id = await open();
  const name = `sleep 98${process.pid}`;
  host.write(id, `(trap "" HUP TERM; echo trap\\ped; ${name}; ${name}1) & \r`);
  await shows(id, /trapped/);
  const second = await open();
  host.write(second, `trap "" HUP; ${name}2\r`);
  await until('The program runs', () => isRunning(`${name}2`));
  await host.dispose();
  assert.equal(isRunning(name), false);
  assert.ok(!log.lines.some(line => line.includes('sleep')), 'no word of what was typed');
  assert.equal(host.open({ projectId: 'site' }).success, false);
});

test('the programs of a terminal end with an application that was killed', { skip: !canRun }, async () => {
  await using desk = setUp({ reconcileIntervalMs: 0 });
  const id = await desk.open();
  const name = `sleep 97${process.pid}`;
  desk.host.write(id, `${name}\r`);
  await until('The program runs', () => isRunning(name));
  // All that the shell hears of it.
  desk.host.sessions.get(id)!.child.stdin!.destroy();
  await until('The program has ended', () => !isRunning(name));
});

test('a yes in a box that was left open at a sign-out opens no terminal, and none for the next person', async () => {
  const boxes: ((answer: { response: number }) => void)[] = [];
  let isDrawn = false;
  const contents = Object.assign(new EventEmitter(), { id: 5, loadFile: async () => {} });
  const terminal = openTerminal(
    {
      hostWindow: () => ({ addBrowserView() {}, removeBrowserView() {} }),
      createView() {
        isDrawn = true;
        const page = { isLive: () => isDrawn, close: async () => void (isDrawn = false) };
        return { page, view: { webContents: contents, setBounds() {}, setBackgroundColor() {} } };
      },
      log: recordingLog(),
      home: folder,
      prefersChinese: () => false,
      sshAgentSocket: () => null,
      person: {
        log: recordingLog(),
        automation: () => ({ automated: false, reasons: [] }),
        showMessageBox: () => new Promise(resolve => void boxes.push(resolve)),
      },
    } as never,
    { rootFor: () => folder, isRootThere: () => true, emit() {} },
  );
  const ask = async () => {
    const answer = terminal.forAssistant.authorize('site');
    answer.catch(() => {});
    await new Promise(setImmediate);
    return { answer, press: boxes.pop() };
  };
  const left = await ask();
  terminal.sessionEnded();
  left.press!({ response: 1 });
  await assert.rejects(left.answer, { code: 'terminal_open_cancelled' });
  const next = await ask();
  next.press!({ response: 1 });
  await next.answer;
  assert.equal((await ask()).press, undefined, 'once for a folder');
  const opened = await terminal.handlers['localTerminal:open']({ sender: { id: 1 } }, { projectId: 'site' });
  const bounds = { x: 0, y: 0, width: 640, height: 480 };
  if (opened.success) await terminal.view.show({ sessionId: opened.session.sessionId, bounds });
  assert.equal(isDrawn, canRun);
  terminal.sessionEnded();
  assert.equal(isDrawn, false, 'the next person would see for a moment what it showed');
  assert.deepEqual(terminal.forAssistant.listSessions(), [], 'its programs may take a while to end');
  assert.ok((await ask()).press, 'what the last person allowed is over');
  await terminal.stop();
});

test('what cannot be opened says why', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host } = desk;
  const codeOf = (projectId: string) => {
    const answer = host.open({ projectId });
    return answer.success ? 'opened' : answer.code;
  };
  assert.deepEqual(['', 'other', 'gone', 'away', 'site', 'site', 'site', 'site'].map(codeOf), [
    ...['terminal_invalid_input', 'terminal_project_unbound', 'terminal_root_missing', 'terminal_root_missing'],
    ...['opened', 'opened', 'opened', 'terminal_session_limit'],
  ]);
  assert.equal(setUp({ platform: 'win32' }).host.open({ projectId: 'site' }).success, false);
});

test('the assistant never sees what is typed at a password prompt, and waits until it is answered', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, hands, log } = desk;
  const id = await open();
  const wait = { waitMs: 5000, quietMs: 400 };
  const asked = await agent.send(
    id,
    `printf 'password for anna: '; read -r a; echo "got $a"; sleep 0.2; echo end\n`,
    wait,
  );
  assert.deepEqual([asked.needsUserTakeover, asked.outputTail], [true, '[needs_user_takeover]']);
  assert.equal(agent.tail(id).text, '[needs_user_takeover]');
  assert.throws(() => agent.resumeTakeover(id), { code: 'terminal_user_takeover_required' });
  await desk.reads(id);
  // Begun wrongly, dropped, and typed again.
  for (const key of ['wrong', '\x15', 'hunter', '3', '\x7f', '2']) host.write(id, key);
  assert.throws(() => agent.resumeTakeover(id), { code: 'terminal_user_takeover_required' });
  host.write(id, '\r');
  await desk.shows(id, /got hunter2\r\nend\r\n/);
  assert.deepEqual(agent.resumeTakeover(id), { resumed: true });
  const { text } = agent.tail(id);
  assert.match(text, /got ••••/);
  assert.ok(!/hunter2|wrong/.test(text), text);
  assert.deepEqual(hands.filter(Boolean).slice(0, 2), ['assistant', 'person']);
  assert.ok(!log.lines.some(line => /hunter2|anna/.test(line)));
});

test('what only speaks of passwords asks for none, and a question that was given up is over', {
  skip: !canRun || !existsSync('/bin/bash'),
}, async () => {
  await using desk = setUp();
  const { host, agent, open, hands, shows, printed } = desk;
  const id = await open();
  const wait = { waitMs: 5000, quietMs: 400 };
  writeFileSync(join(folder, 'passwords.txt'), 'cat, then bird');
  await agent.send(id, 'TERM=xterm bash --norc', wait);
  for (const line of [
    'echo Reset your password',
    'yes password | head -50000',
    'mkdir -p x/password',
    'cd x/password',
  ]) {
    const { needsUserTakeover, outputTail } = await agent.send(id, line, wait);
    assert.equal(needsUserTakeover, false, line);
    assert.match(outputTail, /[$#] $/, line);
  }
  // Letter by letter, with a rest at the word, and once more by a key.
  for (const keys of ['cd ../.. && cat password', 's.txt\r', 'echo one password', '\r', '\x1b[A', '\r']) {
    for (const key of keys.startsWith('\x1b') ? [keys] : keys) host.write(id, key);
    await new Promise(resolve => setTimeout(resolve, 300));
  }
  await shows(id, /bird[\s\S]*(?:one password\r\n[\s\S]*){2}[$#] $/);
  assert.ok(!hands.includes('person'));
  assert.match(agent.tail(id).text, /cat passwords\.txt/);

  const shown = printed.get(id)!.length;
  assert.ok((await agent.send(id, 'read -t 1 -sp "Password: " a; echo', wait)).needsUserTakeover);
  await until(
    'It is over',
    () => /Password: \r\n.*[$#] $/.test(printed.get(id)!.slice(shown)) && hands.at(-1) === null,
  );
  assert.deepEqual(agent.resumeTakeover(id), { resumed: true });
});

test('a password that is typed half stays hidden, and nobody goes on before it is whole', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  const id = await open();
  const wait = { waitMs: 5000, quietMs: 400 };
  // The second one is given up by the program, and what is there of it goes on the prompt.
  const asks = `printf 'password: '; read -r a; printf 'PIN: '; sleep 1; echo; echo gone`;
  assert.ok((await agent.send(id, asks, wait)).needsUserTakeover);
  await desk.reads(id);
  host.write(id, 'hunter2\r');
  await shows(id, /hunter2\r\nPIN: $/);
  host.write(id, 'hunt');
  await shows(id, /PIN: hunt/);
  assert.throws(() => agent.resumeTakeover(id), { code: 'terminal_user_takeover_required' });
  assert.equal(agent.tail(id).text, '[needs_user_takeover]');
  await shows(id, /hunt\r\ngone\r\n/);
  host.write(id, 'ed\r');
  await shows(id, /not found/);
  agent.resumeTakeover(id);
  const { text } = agent.tail(id);
  assert.match(text, /PIN: ••••/);
  assert.doesNotMatch(text, /hunt/);
});

test('a code is hidden as it went out, also corrected on its line or over two rows', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  const id = await open();
  const token = Array.from({ length: 20 }, (_, at) => `part${at}`).join('-');
  const cases: [typed: string[], sent: string][] = [
    // The last but one was left out, the first one too much.
    [['x48291', '\x1b[D', '7', '\x1b[H', '\x1b[3~', '\x1bOF', '5'], '4829715'],
    [[token], token],
  ];
  for (const [typed, sent] of cases) {
    const asks = `TERM=xterm bash --norc -c 'read -e -p "Verification code: " a; echo "got $a"'`;
    assert.ok((await agent.send(id, asks, { waitMs: 5000, quietMs: 400 })).needsUserTakeover);
    await desk.reads(id);
    for (const key of typed) host.write(id, key);
    host.write(id, '\r');
    await shows(id, new RegExp(`got ${sent}\\r\\n`));
    agent.resumeTakeover(id);
    const { text } = agent.tail(id);
    assert.match(text, /code: ••••\ngot ••••\n/);
    assert.doesNotMatch(text, /part|4829/);
  }
});

test('the assistant does not finish a line of the person, nor one that was placed for them', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, printed } = desk;
  const id = await open();
  const ask = desk.placing();
  const place = { projectId: 'site', command: 'echo pl$((1))aced', cwd: null };
  const placed = await ask('localTerminal:runCommand', place);
  assert.deepEqual(placed, { success: true, sessionId: id, created: false });
  const wait = { waitMs: 3000, quietMs: 300 };
  await assert.rejects(agent.send(id, ' ', wait), { code: 'terminal_user_takeover_required' });
  assert.equal(desk.hands.at(-1), 'line');
  assert.ok(!/pl1aced/.test(printed.get(id) ?? ''));
  host.write(id, '\x03');
  await desk.shows(id, /\^C\r?\n.*# $/);
  const sent = await agent.send(id, 'echo o$((1))k\n', wait);
  assert.match(sent.outputTail, /^o1k$/m);
  assert.equal(sent.quiet, true);
  const [first, second] = [
    agent.send(id, 'echo fi$((1))rst', wait),
    agent.send(id, 'echo sec$((1))ond', { ...wait, isWanted: () => !/fi1rst/.test(printed.get(id)!) }),
  ];
  await assert.rejects(second, { code: 'terminal_host_unavailable' }, 'who asked has gone meanwhile');
  assert.match((await first).outputTail, /^fi1rst$/m);
  assert.doesNotMatch(printed.get(id)!, /sec/);
  for (const input of ['two\nlines', '', 'x'.repeat(2001), '\x1b[A']) {
    await assert.rejects(agent.send(id, input, wait), { code: 'terminal_invalid_input' }, input);
  }
  await assert.rejects(agent.send(id, 'ls', { waitMs: 30_001, quietMs: 200 }), { code: 'terminal_invalid_input' });
  const refused = [{ cwd: '../x' }, { command: 'a\rb' }, { command: 'a\u202eb' }, { projectId: '' }];
  for (const wrong of refused) {
    const answer = await ask('localTerminal:runCommand', { ...place, ...wrong });
    assert.equal(answer.success || answer.code, 'terminal_invalid_input');
  }
});

test('a program that fills the screen is drawn whole again, also where its begin is long gone', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, open, shows, printed } = desk;
  const id = await open();
  const program = [
    `trap 'echo redrawn; stty size' WINCH; printf '\\033[?1049;2004h\\033[?1000h\\033[?1000l'`,
    `head -c 300000 /dev/zero | tr '\\0' x; echo re$((1))ady; while :; do sleep 0.1; done`,
  ];
  await host.redraw(id);
  host.write(id, `sh -c "${program.join('; ').replaceAll('$', '\\$')}"\r`);
  await shows(id, /re1ady/);
  const replayed = host.replay(id);
  assert.match(replayed.success ? replayed.replay.slice(0, 60) : '', /^\x1b\[\?1049h\x1b\[\?2004h\x1b\[\?1000lx/);
  await host.redraw(id);
  await shows(id, /redrawn\r\n24 80\r\n$/);
  assert.doesNotMatch(printed.get(id)!.slice(0, 1000), /redrawn\r/);
});

test('of a command in a new terminal the assistant sees what it printed, also where the shell starts slowly', {
  skip: !canRun,
}, async () => {
  const home = join(folder, 'slow');
  mkdirSync(home);
  writeFileSync(join(home, '.profile'), 'sleep 1');
  await using desk = setUp({ context: () => ({ ...defaultChildEnvContext(), home, env: { SHELL: '/bin/sh' } }) });
  const opened = desk.host.open({ projectId: 'site' });
  const id = opened.success ? opened.session.sessionId : '';
  const sent = await desk.agent.send(id, 'echo o$((1))k', { waitMs: 10_000, quietMs: 400 });
  assert.match(sent.outputTail, /^o1k$/m);
});

test('the assistant runs nothing that the person has only pasted', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, agent, open, printed, shows } = desk;
  const id = await open();
  host.write(id, "PS1='now> ' TERM=xterm bash --norc\r");
  await shows(id, /now> $/);
  // The shell has asked to be told what is pasted, and doesn't run it at the end of its line.
  host.write(id, '\x1b[200~echo pas$((1))ted\r\x1b[201~');
  await shows(id, /pas\$\(\(1\)\)ted/);
  await assert.rejects(agent.send(id, 'echo more', { waitMs: 3000, quietMs: 300 }), {
    code: 'terminal_user_takeover_required',
  });
  assert.doesNotMatch(printed.get(id)!, /pas1ted/);
  host.write(id, '\r');
  await shows(id, /pas1ted/);
  assert.match((await agent.send(id, 'echo m$((1))ore', { waitMs: 3000, quietMs: 300 })).outputTail, /m1ore/);
});

test('a key that ended a program is no line that the person has begun', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  const id = await open();
  host.write(id, `TERM=xterm bash -c 'tput smkx; printf "(E%s)" ND; read -rsn1; printf "\\r\\033[K"; tput rmkx'\r`);
  await shows(id, /\(END\)$/);
  host.write(id, 'q');
  await shows(id, /# $/);
  assert.match((await agent.send(id, 'echo o$((1))k', { waitMs: 3000, quietMs: 300 })).outputTail, /^o1k$/m);
});

test('no program takes a placed command for its own input, nor does the next person find it', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, open, printed, shows } = desk;
  const id = await open();
  host.write(id, 'echo edi$((1))tor; cat\r');
  await shows(id, /edi1tor\r\n$/);
  await until('The program has the keys', async () => !(await host.isAtPrompt(host.sessions.get(id)!)));
  const place = { projectId: 'site', command: 'echo placed', cwd: null };
  assert.equal((await desk.placing(() => false)('localTerminal:runCommand', place)).success, false);
  assert.equal(host.sessionsOf('site').length, 1, 'somebody else is signed in by now');
  const placed = await desk.placing()('localTerminal:runCommand', place);
  assert.equal(placed.success && placed.created, true);
  const { sessionId: isNew } = host.sessionsOf('site')[1]!;
  await shows(isNew, /[$#] [^\n]*echo placed/);
  assert.equal(printed.get(isNew)!.split('echo placed').length, 2, 'it stands there once');
  assert.doesNotMatch(printed.get(id)!, /placed/);
  host.write(id, '\x03');
  await until('The shell has the keys again', () => host.isAtPrompt(host.sessions.get(id)!));
  host.write(id, 'cat > notes <<END\r');
  await shows(id, /END\r\n> $/);
  assert.equal(await host.isAtPrompt(host.sessions.get(id)!), false, 'it would stand in their text');
});

test('the assistant types into no program that the person works with, and answers what its own one asks', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, printed, shows, reads, hands } = desk;
  const id = await open();
  const session = host.sessions.get(id)!;
  const wait = { waitMs: 3000, quietMs: 200 };
  const works = async (words: string) => assert.match((await agent.send(id, words, wait)).outputTail, /\bo1k\b/);
  const isRefused = () =>
    assert.rejects(agent.send(id, 'echo lost', wait), { code: 'terminal_user_takeover_required' });
  const startsCat = async (begin: () => unknown) => {
    await begin();
    await until('The program has the keys', async () => !(await host.isAtPrompt(session)));
  };
  const endsIt = async (key = '\x03') => {
    host.write(id, key);
    await until('The shell has the keys again', () => host.isAtPrompt(session));
  };

  await startsCat(() => host.write(id, 'cat\r'));
  await isRefused();
  await startsCat(() => host.write(id, 'mine\r'));
  await isRefused();
  assert.equal(hands.at(-1), 'program');
  await until('The person is told no more once nobody asks again', () => hands.at(-1) === null);
  await endsIt('\x04');
  await works('echo o$((1))k');

  // Also when the person has answered it before, and in a shell that they have started.
  await startsCat(() => agent.send(id, 'cat', wait));
  await reads(id);
  host.write(id, 'theirs\r');
  await shows(id, /theirs\r\ntheirs/);
  await works('o1k');
  await endsIt();
  host.write(id, "PS1='in> ' sh\r");
  await shows(id, /in> $/);
  await works('echo o$((1))k');
  // The first part has ended when the other takes the keys.
  host.write(id, 'true | cat /dev/tty');
  await shows(id, /dev\/tty$/);
  host.write(id, '\r');
  await until('It has the keys', async () => !(await host.isAtPrompt(session)));
  await isRefused();
  assert.doesNotMatch(printed.get(id)!, /lost/);
});
