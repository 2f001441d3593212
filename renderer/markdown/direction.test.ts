import assert from 'node:assert/strict';
import test from 'node:test';
import { readMarkdown } from './blocks.ts';
import { type Direction, directionOf, followDirections, way } from './direction.ts';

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
    ['مرحبا', 'own'],
    ['Dear Mr. Smith,', 'ltr'],
    ['C++', 'own'],
    ['5 + 5 = 10.', null],
    ['', null],
  ];
  for (const [text, direction] of cases) assert.equal(directionOf(text), direction, text);
});

test('names go along with the text before them, and code says nothing', () => {
  const code = '```bash\ngit init\ngit add everything that is new here\n```';
  const cases: [blocks: string[], directions: string][] = [
    [
      ['Git', 'یک سیستم کنترل نسخه', code, '`git log --oneline and much more`', '- C++\n- Python'],
      'rtl rtl rtl rtl rtl',
    ],
    [
      ['Here is the letter, as you asked:', 'שלום רב,', 'Radiator', 'Let me know if it suits you', 'Yael'],
      'ltr rtl rtl ltr -',
    ],
    [['רשימה', 'Dear Sara,', 'Thanks for all of it', 'Mia'], '- ltr ltr -'],
    [['مرحبا'], 'rtl'],
    [['This is how people say hello:', 'مرحبا', 'مرحبا means hello'], 'ltr - -'],
    [['Excel', 'And a sentence in English'], '- ltr'],
  ];
  for (const [texts, directions] of cases) {
    const { blocks } = readMarkdown(texts.join('\n\n'));
    followDirections(blocks);
    assert.equal(blocks.map(block => way(block).dir ?? '-').join(' '), directions, texts[0]);
  }
});
