import assert from 'node:assert/strict';
import test from 'node:test';
import { readMarkdown } from './blocks.ts';
import { type Direction, directionOf, textDirection } from './direction.ts';

test('a block runs as most of its letters do, and names go along with what is around them', () => {
  const cases: [text: string, direction: Direction][] = [
    ['Git یک سیستم کنترل نسخه است', 'rtl'],
    ['GitHub و GitLab و Bitbucket برای نگه‌داری پروژه‌ها', 'rtl'],
    ['שלום,', 'rtl'],
    ['الرد على البريد الإلكتروني support.for.everybody@long-name.example.com', 'rtl'],
    ['So "the big book" is الكتاب الكبير: the adjective follows.', 'ltr'],
    ['مرحبا means hello, and is heard everywhere', 'ltr'],
    ['مرحبا（marhaba）：最常用的问候语', 'ltr'],
    ['Two English words', 'own'],
    ['This one is longer', 'ltr'],
    ['这是一个很长的句子。', 'ltr'],
    ['Это тоже обычное предложение', 'ltr'],
    ['Microsoft Excel', 'own'],
    ['ب (ba)', null],
    ['C++', 'own'],
    ['5 + 5 = 10.', null],
    ['', null],
  ];
  for (const [text, direction] of cases) assert.equal(directionOf(text), direction, text);
});

test('a text runs as most of it does, and code in it says nothing', () => {
  const code = '```bash\ngit init\ngit add everything that is new here\n```';
  const cases: [text: string, direction: 'rtl' | undefined][] = [
    [`**Git** یک سیستم\n\n${code}\n\nGitHub \`git log --oneline and much more\``, 'rtl'],
    ['Sure, here is the letter:\n\nשלום רב,\n\nאני מבקש חופשה של שבוע אחד בחודש הבא.', 'rtl'],
    ['This is how people say thank you in Arabic:\n\nشكرًا', undefined],
    ['مرحبا', 'rtl'],
    [code, undefined],
  ];
  for (const [text, direction] of cases) assert.equal(textDirection(readMarkdown(text).blocks), direction, text);
});
