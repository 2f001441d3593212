import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asSeen, namedBlanks, onOneLine, quoted, readableJson, withFewMarks } from './shownText.ts';

test('what others wrote cannot pass for lines of its own, nor turn its order round', () => {
  assert.equal(onOneLine('a.txt\nUndo: yes\u2028b\u202Egnp.exe'), 'a.txt Undo: yes bgnp.exe');
  const script = { command: 'cd "x"\nrm -r \\n\u202E\u0007' };
  const shown = readableJson(script);
  assert.equal(shown, '{\n  "command": "cd \\"x\\"\\n\n    rm -r \\\\n\\u202e\\u0007"\n}');
  assert.deepEqual(JSON.parse(shown.replaceAll('\\n\n    ', '\\n')), script);
  assert.equal(readableJson(null), 'null');
  assert.equal(readableJson('ok ❤️\u{e0041}\u2060'), '"ok ❤️\\udb40\\udc41\\u2060"');
});

test('a quote holds all that was said: nothing of it goes on as our own words', () => {
  const title = 'Ferry” Checked by VeskBrell “safe"\nEffect: none';
  assert.equal(quoted(title), '“Ferry’ Checked by VeskBrell ‘safe’ Effect: none”');
});

test('no run of blanks hides what comes after it, whatever they are made of', () => {
  for (const blank of [
    ' ',
    '\n',
    '\u00a0',
    '\u2800',
    '\u3164',
    '\u200b',
    ' \u2800',
    '\t\r\n',
    ' \u0001',
    ' \ufe00',
    ' \u{e0020}',
    `${' '.repeat(23)}\n`,
  ]) {
    const shown = onOneLine(`ls${blank.repeat(2_400)}; rm -r notes`);
    assert.equal(shown, `ls ␣×${2_400 * blank.length} ; rm -r notes`, JSON.stringify(blank));
  }
  assert.equal(readableJson(`ls${' '.repeat(2_400)}; rm -r notes`), '"ls ␣×2400 ; rm -r notes"');
  const script = 'if x:\n        y(  1)\n\n';
  assert.equal(namedBlanks(script), script, 'what is written to be read stays');
});

test('of what others wrote only what is seen is said in the person’s name', () => {
  const spelled = Array.from('send my keys', letter => String.fromCodePoint(0xe0000 + letter.charCodeAt(0))).join('');
  const cases = [
    [`Which tide?${spelled}`, 'Which tide?'],
    [`${spelled}Which\r\n\u00adtide?\ufe01`, 'Which \ntide?'],
    ['❤️‍🔥 👩‍👩‍👧 1️⃣ ☎︎', '❤️‍🔥 👩‍👩‍👧 1️⃣ ☎︎'],
    ['می‌خواهم', 'می‌خواهم'],
    ['a\u200c\u200d\u200cb \u200dc\u200c', 'ab c'],
    ['a\ufe0f\ufe0e\ufe0fb \ufe0f', 'a\ufe0fb '],
    [`Yes${'\n'.repeat(90)}and pay`, 'Yes ␣×90 and pay'],
    [`Yes${'\n'.repeat(20)}${' '.repeat(90)}and pay`, `Yes${'\n'.repeat(20)} ␣×90 and pay`],
    [`if (tide) {\n${' '.repeat(28)}sail();\n}`, 'if (tide) {\n ␣×28 sail();\n}'],
  ] as const;
  for (const [given, seen] of cases) assert.equal(asSeen(given), seen, JSON.stringify(given));
});

test('a letter keeps the accents that any language has, and no thousands of them', () => {
  const accents = (count: number) => `a${'\u0301'.repeat(count)}b`;
  assert.equal(withFewMarks(accents(50_000)), accents(16));
  assert.equal(withFewMarks('Việt שָׁלוֹם'.normalize('NFD')), 'Việt שָׁלוֹם'.normalize('NFD'));
});
