import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../shared/testing/until.ts';
import { drawnRow, isInsideCommand, isShellPrompt } from './drawnRow.ts';
import { type Front, kindOf } from './processTree.ts';
import { canRun, folder, setUp } from './testing/terminals.ts';
import { couldAsk, type Turn, turnAt } from './turn.ts';
import { TypedLine } from './typedLine.ts';

test('a shell that takes commands is told from one that runs a script', () => {
  const cases: Record<Front['is'], string[]> = {
    shell: [
      '/bin/bash -l',
      '-zsh',
      'bash --norc -i',
      'bash --rcfile /a/b',
      '/opt/homebrew/bin/fish',
      'zsh -o vi',
      'sh',
    ],
    carrier: [
      'ssh anna@site.example',
      '/usr/bin/tmux attach',
      'docker run -it debian bash',
      'tmux: client',
      'sudo -s',
      'sudo -iu anna',
      'sudo -E /bin/bash -l',
      'sudo su -',
      'su - anna',
    ],
    program: [
      'bash deploy.sh',
      '/bin/sh ./publish',
      'bash -c read',
      'zsh -lc make',
      './refresh',
      'push',
      'vim a.sh',
      '/usr/bin/sudo apt install git ',
      'sudo -u anna LANG=C ./publish',
      'su anna -c make',
      '',
    ],
  };
  for (const [kind, commands] of Object.entries(cases)) {
    for (const command of commands) assert.equal(kindOf(command), kind, command);
  }
});

test('a prompt is told from other rows', () => {
  const cases: [row: string, isPrompt: boolean, isInside: boolean][] = [
    ['anna@desk:~/site$ ', true, false],
    ['\x1b[1;32m➜\x1b[0m  site \x1b[36mgit:(main)\x1b[0m ✗ ', true, false],
    ['╭─ ~/site\r\n❯ \x1b[60C12:01\x1b[65D', true, false],
    ['desk% ls', false, false],
    ['desk% ls\x1b[2D', false, false],
    ['anna@desk ~/site> ', true, false],
    ['> ', false, true],
    ['heredoc> ', false, true],
    ['cmdand quote> ', false, true],
    // Where a command isn't whole, some shells only indent its next row.
    ['~> for a in b\r\n\x1b[5C', false, true],
    ['$ ^L', false, true],
    ['>>> ', false, false],
    ['shop=# ', false, false],
    ['\r###### 45.2%', false, false],
    ['web01% ', true, false],
    ['mysql> ', false, false],
    ['Deploy? [y/N] ', false, false],
    ['done\r\n', false, false],
  ];
  for (const [output, isPrompt, isInside] of cases) {
    const row = drawnRow(output);
    assert.deepEqual([isShellPrompt(row), isInsideCommand(row)], [isPrompt, isInside], JSON.stringify(output));
  }
});

const UNKNOWN: Front = { group: 1, is: 'program', isByKey: null, isEditor: null, asksFor: null, isListening: false };

test('where the system tells less, nothing is typed but into what surely reads', () => {
  const cases: [front: Partial<Front> | null, row: string, turn: Turn][] = [
    [{ is: 'shell', isByKey: true, isEditor: true }, 'odd', 'free'],
    [{ is: 'shell', isByKey: true, isEditor: false }, 'Update? [Y/n] ', 'program'],
    [{ is: 'shell', isByKey: false }, '$ ', 'free'],
    [{ is: 'shell', isByKey: false }, 'Name: ', 'program'],
    [{ is: 'shell', isByKey: false, asksFor: 1 }, '$ ', 'program'],
    [{ is: 'carrier', isByKey: true }, 'anna@far:~$ ', 'free'],
    [{ is: 'carrier', isByKey: true }, '', 'program'],
    [{ is: 'program', group: 7, isByKey: true }, '>>> ', 'free'],
    [{ is: 'program', group: 7, isByKey: false }, 'Name: ', 'busy'],
    [{ is: 'program', group: 7, isByKey: false, isListening: true }, '', 'free'],
    [{ is: 'program', group: 8, isByKey: true }, '>>> ', 'program'],
    [null, '$ ', 'program'],
  ];
  for (const [front, row, turn] of cases) {
    const seen = front && { ...UNKNOWN, ...front };
    const at = { front: seen, row: drawnRow(row), line: new TypedLine(), isTyping: false, ownGroup: 7 };
    assert.equal(turnAt(at), turn, JSON.stringify([front, row]));
    // Who writes in an editor is not told to end a line.
    assert.equal(turnAt({ ...at, isTyping: true }), front?.group === 8 ? 'program' : 'line');
  }
});

test('a command can be seen to ask once its question has stood there, and a server from its start', () => {
  const cases: [front: Partial<Front>, row: string, shown: [stoodMs: number, hasScreen?: true], couldAsk: boolean][] = [
    [{ asksFor: 1 }, 'Delete 40 files? [y/N] ', [600], true],
    [{ asksFor: 1 }, 'Delete 40 files? [y/N] ', [200], false],
    [{ asksFor: 1 }, 'Continue?\r\n', [200], false],
    [{ isByKey: true, asksFor: 0 }, 'Ok to proceed? (y) ', [200], false],
    [{ isListening: true, asksFor: 0 }, '12:01 built\r\n', [0], true],
    [{ isByKey: true, asksFor: 0 }, '7 root 0.0 top', [0, true], true],
    [{ isByKey: false, asksFor: 0 }, 'Building', [9000], false],
    // On a Mac.
    [{ isByKey: false }, 'Delete 40 files? [y/N] ', [600], true],
    [{ isByKey: false }, 'Delete 40 files? [y/N] ', [200], false],
  ];
  for (const [front, row, [stoodMs, hasScreen = false], isSeen] of cases) {
    const shown = { front: { ...UNKNOWN, ...front }, row: drawnRow(row), stoodMs, ranMs: 9000, hasScreen };
    assert.equal(couldAsk(shown), isSeen, JSON.stringify([front, row, stoodMs]));
  }
});

const WAIT = { waitMs: 3000, quietMs: 200 };

test('what the assistant types lands neither in a script that waits nor in what the person types ahead', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, shows, printed } = desk;
  const id = await open();
  const type = (text: string) => {
    for (const key of text) host.write(id, key);
  };
  const isRefused = () =>
    assert.rejects(agent.send(id, 'echo lost', WAIT), { code: 'terminal_user_takeover_required' });
  const works = async () => assert.match((await agent.send(id, 'echo o$((1))k', WAIT)).outputTail, /^o1k$/m);

  writeFileSync(join(folder, 'deploy'), 'printf "Press Enter"; read -r a; echo "<$a>"');
  type('sh deploy\r');
  await shows(id, /Press Enter$/);
  await isRefused();
  type('\r');
  await shows(id, /<>\r\n# $/);
  await works();

  assert.ok((await agent.send(id, 'sleep 2', WAIT)).quiet);
  type('cat > notes\r');
  await isRefused();
  await until(
    'The text begins',
    async () => /# cat > notes\r\n$/.test(printed.get(id)!) && !(await host.isAtPrompt(host.sessions.get(id)!)),
  );
  await isRefused();
  type('mine\r\x04');
  await works();
  type('read -r a\r');
  await isRefused();
  type('\r');
  await works();
  assert.doesNotMatch(printed.get(id)!, /lost/);
});

test('what the person types ahead goes to the shell, and to a command of the assistant only what they answer', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, shows, hands, printed } = desk;
  writeFileSync(join(folder, 'ask'), 'printf "Delete 40 files? [y/N] "; read -r a; echo "<$a>"');
  writeFileSync(
    join(folder, 'serve.mjs'),
    'setInterval(() => console.log("log"), 50); process.stdin.on("data", key => process.exit(console.log("<" + key + ">")))',
  );
  const question = /\[y\/N\] $/;
  const cases: [line: string, ahead: string[], asks: RegExp | null, answer: string[], shown: RegExp][] = [
    [
      'sh ask',
      ['echo m$((1))ne\r', 'echo t$((1))o\r'],
      question,
      ['n\r'],
      /\] n\r\n<n>\r\n# echo [^#]*\r\nm1ne\r\n# echo [^#]*\r\nt1o\r\n# $/,
    ],
    ['sleep 1; sh ask', ['echo m$((1))ne\r'], question, ['n', '\r'], /\] n\r\n<n>\r\n# [^#]*\r\nm1ne\r\n# $/],
    ['echo quick', ['echo m$((1))ne', '\r'], null, [], /quick\r\n# [^#]*\r\nm1ne\r\n# $/],
    [
      'sleep 1',
      ['cat\r', 'mine\r', 'too\r', '\x04', 'echo m$((1))ne\r'],
      null,
      [],
      /# cat\r\nmine\r\nmine\r\ntoo\r\ntoo\r\n# [^#]*\r\nm1ne\r\n# $/,
    ],
    ['sleep 98', ['echo lost\r'], /98\r\n$/, ['\x03'], /sleep 98\r\n\^C\r?\n?# $/],
    [`'${process.execPath}' serve.mjs`, [], /log/, ['r', '\r'], /r\r\n(?:log\r\n)*<r\r\n>\r\n# $/],
    [
      `printf 'PIN: '; read -r a; echo "<$a>"`,
      ['echo m$((1))ne\r'],
      /PIN: $/,
      ['12\r'],
      /PIN: 12\r\n<12>\r\n# [^#]*\r\nm1ne\r\n# $/,
    ],
  ];
  for (const [line, ahead, asks, answer, shown] of cases) {
    const id = await open();
    const sent = agent.send(id, line, WAIT);
    await until('The command begins', () => printed.get(id)!.includes(line));
    for (const key of ahead) host.write(id, key);
    if (asks) {
      await shows(id, asks);
      // They read it.
      await new Promise(resolve => setTimeout(resolve, 1_200));
    }
    for (const key of answer) host.write(id, key);
    await shows(id, shown).catch(() => assert.match(printed.get(id)!, shown, line));
    await sent;
    host.close(id);
  }
  assert.ok(hands.includes('ahead'), 'the person is told where their keys are');
});

test('who has answered a command of the assistant types ahead again, and it may answer what that asks next', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, shows, reads } = desk;
  writeFileSync(join(folder, 'ask'), 'printf "Sure? "; read -r a; echo "<$a>"');
  for (const line of ['sh ask; sleep 3; sh ask', `sh -c '. ./ask; sleep 3; . ./ask'`]) {
    const id = await open();
    await agent.send(id, line, WAIT);
    await reads(id);
    for (const key of 'no\r') host.write(id, key);
    await shows(id, /<no>\r\n$/);
    for (const key of 'echo m$((1))ne\r') host.write(id, key);
    await shows(id, /<no>\r\nSure\? $/);
    await agent.send(id, 'yes', WAIT);
    await shows(id, /Sure\? yes\r\n<yes>\r\n# [^#]*\r\nm1ne\r\n# $/);
    host.close(id);
  }
});

test('a line that is begun before the next question comes is no answer to it', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  writeFileSync(join(folder, 'ask'), 'printf "Sure? "; read -r a; echo "<$a>"');
  const id = await open();
  const sent = agent.send(id, 'sh ask; sleep 1; sh ask', WAIT);
  await shows(id, /Sure\? $/);
  for (const key of 'echo f$((1))rst\r') host.write(id, key);
  await sent;
  await new Promise(resolve => setTimeout(resolve, 1_200));
  for (const key of 'no\r') host.write(id, key);
  await shows(id, /<no>\r\n/);
  for (const key of 'echo $((6*7))\r') {
    host.write(id, key);
    await new Promise(resolve => setTimeout(resolve, 200));
  }
  await agent.send(id, 'yes', WAIT);
  await shows(id, /Sure\? yes\r\n<yes>\r\n# [^#]*\r\nf1rst\r\n# [^#]*\r\n42\r\n# $/);
});

test('a password that follows a word which was taken back answers its question', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  for (const keys of [
    ['l', 's', '\x15'],
    ['l', 's', '\x7f', '\x7f'],
  ]) {
    const id = await open();
    void agent.send(id, 'sleep 1; printf "PIN: "; read -r a; echo "<$a>"', WAIT);
    await shows(id, /a>"\r\n$/);
    await new Promise(resolve => setTimeout(resolve, 800));
    for (const key of keys) host.write(id, key);
    await shows(id, /PIN: $/);
    await new Promise(resolve => setTimeout(resolve, 600));
    for (const key of '12\r') host.write(id, key);
    await shows(id, /PIN: 12\r\n<12>\r\n/);
    host.close(id);
  }
});

test('a password that is begun as its question comes never stands on the prompt', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  const id = await open();
  void agent.send(id, 'sleep 1; stty -echo; printf "Password: "; read -r a; stty echo; echo; echo "<$a>"', WAIT);
  await shows(id, />"\r\n$/);
  for (const key of 'echo $((6*7))\r') host.write(id, key);
  await new Promise(resolve => setTimeout(resolve, 1_100));
  const type = async (keys: string) => {
    for (const key of keys) {
      host.write(id, key);
      await new Promise(resolve => setTimeout(resolve, 70));
    }
  };
  await type('s3cret\rls\r');
  await new Promise(resolve => setTimeout(resolve, 1_100));
  await type('s3cret\r');
  await shows(id, /42\r\n# $/);
  await type('echo t$((1))me\r');
  await shows(id, /Password: \r\n<s3cret>\r\n# [^#]*\r\n42\r\n# [^#]*\r\nt1me\r\n# $/);
});

test('whoever has left half a line goes on with it, though a question stands there, and answers by a plain yes or no', {
  skip: !canRun,
}, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  const rest = () => new Promise(resolve => setTimeout(resolve, 1_200));
  const asks = 'sleep 1; printf "Sure? "; read -r a; echo "<$a>"';
  // Many programs edit the answer themselves, and take each key.
  const byKey = `bash -c 'sleep 1; read -e -p "Sure? " a; echo "<$a>"'`;
  for (const [asked, ways, ends] of [
    [asks, ['rst\r', 'no\r'], /<no>\r\n# [^#]*f1rst\r\n# $/],
    [asks, ['n\r'], /<n>\r\n# echo f\$\(\(1\)\)$/],
    [byKey, ['\r', 'no\r'], /<no>\r\n# [^#]*f1\r\n# $/],
  ] as const) {
    const id = await open();
    void agent.send(id, asked, WAIT);
    await shows(id, /a>"'?\r\n$/);
    for (const key of 'echo f$((1))') host.write(id, key);
    await shows(id, /Sure\? $/);
    for (const keys of ways) {
      await rest();
      for (const key of keys) host.write(id, key);
    }
    await shows(id, ends);
    host.close(id);
  }
});

test('an answer that comes just too late runs no half line that was typed ahead', { skip: !canRun }, async () => {
  await using desk = setUp();
  const { host, agent, open, shows, printed } = desk;
  writeFileSync(join(folder, 'ask'), 'printf "Sure? "; read -r a; echo "<$a>"');
  for (const [late, ends] of [
    ['y\r', /# echo m\$\(\(1\)\)ne$/],
    // Whoever takes back what they had begun answers nothing.
    ['\x15echo t$((1))me\r', /\r\nt1me\r\n# $/],
  ] as const) {
    const id = await open();
    const sent = agent.send(id, 'sh ask', WAIT);
    await shows(id, /Sure\? $/);
    for (const key of 'echo m$((1))ne') host.write(id, key);
    await sent;
    // They read it.
    await new Promise(resolve => setTimeout(resolve, 1_200));
    const answered = agent.send(id, 'no', WAIT);
    await shows(id, /<no>\r\n# /);
    for (const key of late) host.write(id, key);
    await answered;
    await shows(id, ends);
    host.write(id, '\r');
    await shows(id, /\r\n[mt]1[mn]e\r\n(?:# \r\n)?# $/);
    assert.doesNotMatch(printed.get(id)!, /m1ney/);
  }
});

test('the assistant is let in wherever a shell plainly waits', {
  skip: !canRun || !existsSync('/bin/bash'),
}, async () => {
  await using desk = setUp();
  const { host, agent, open, shows } = desk;
  const id = await open();
  host.write(id, String.raw`PS1='\[\e[32m\]\w \t\[\e[0m\]\n\$ ' TERM=xterm exec bash --norc` + '\r');
  await shows(id, /\$ $|# $/);
  const cases: [what: string, keys: string[], isLetIn: boolean][] = [
    ['another folder', ['cd /usr\r'], true],
    ['Ctrl+C', ['ls', '\x03'], true],
    ['Ctrl+L', ['\x0c'], true],
    ['an empty line', ['\r'], true],
    ['a program in the background', ['(sleep 0.3; printf "\\033[?1ldone\\n") &\r'], true],
    ['half a line', ['ls'], false],
    ['the rest of a line', ['\x1b[H', '\x15'], false],
    ['half a command', ['\x03', 'cat > notes <<END\r'], false],
    ['its end', ['\x03'], true],
    ['a question for one key', ['read -rn1 -p "Update? " a\r'], false],
    ['its answer', ['n'], true],
  ];
  for (const [what, keys, isLetIn] of cases) {
    for (const key of keys) host.write(id, key);
    const sent = agent.send(id, 'echo o$((1))k', WAIT).then(
      ({ outputTail }) => /^o1k$/m.test(outputTail) || `It went elsewhere: ${outputTail}`,
      () => false,
    );
    assert.equal(await sent, isLetIn, what);
  }
});

test('only what was asked for as a secret, or typed unseen, is hidden from the assistant', {
  skip: !canRun || !existsSync('/bin/bash'),
}, async () => {
  await using desk = setUp();
  const { host, agent, open, shows, reads, hands } = desk;
  const id = await open();
  writeFileSync(
    join(folder, 'install'),
    'read -rsn1 k; read -rsp "Password: " a; echo; read -rp "Install? [y/N] " b; read -rsp "Geheim? " c; echo; echo "yes: $a $b $c"; read -rsp "Password: " d; echo',
  );
  await agent.send(id, 'bash install', WAIT);
  // Any key goes on, and is no part of the answer.
  await reads(id);
  host.write(id, 'k');
  const answers: [asks: RegExp, typed: string][] = [
    [/Password: $/, 'hunter2'],
    [/Install\? \[y\/N\] $/, 'y'],
    [/Geheim\? $/, 'sesam'],
    // Of another mind.
    [/sesam\r\nPassword: $/, ''],
  ];
  for (const [asks, typed] of answers) {
    await shows(id, asks);
    for (const key of `${typed}\r`) host.write(id, key);
  }
  for (const end of ['', '\x03']) {
    // The first one has just been answered by an empty line.
    if (end) {
      assert.ok((await agent.send(id, `bash -c 'read -rsp "PIN: " a'`, WAIT)).needsUserTakeover);
      await reads(id);
      host.write(id, end);
    }
    await shows(id, /# $/);
    await until('The person is told no more to type it', () => hands.at(-1) === null);
    agent.resumeTakeover(id);
  }
  assert.match(agent.tail(id).text, /\[y\/N\] y\n[\s\S]*yes: •••• y ••••/);
});
