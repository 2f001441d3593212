import assert from 'node:assert/strict';
import test from 'node:test';
import { differenceOf, partsOf } from './difference.ts';

const told = { path: 'a', current: null, binary: false, truncated: false };
const drawn = (before: string | null, after: string | null) =>
  differenceOf({ ...told, before, after }).hunks.map(lines =>
    lines.map(({ is, from, to, text, isOpen }) => `${from ?? ''}|${to ?? ''}${is}${text}${isOpen ? '¶' : ''}`),
  );
const many = (count: number, line: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => `${line(at)}\n`).join('');

test('lines have their numbers before and after, and what is far from a change is left out', () => {
  const text = many(20, at => `${at + 1}`);
  assert.deepEqual(drawn(text, text.replace('\n5\n', '\nfive\n5b\n').replace('\n18\n', '\n')), [
    ['2|2 2', '3|3 3', '4|4 4', '5|-5', '|5+five', '|6+5b', '6|7 6', '7|8 7', '8|9 8'],
    ['15|16 15', '16|17 16', '17|18 17', '18|-18', '19|19 19', '20|20 20'],
  ]);
  assert.deepEqual(drawn(null, 'a\nb\n'), [['|1+a', '|2+b']]);
  assert.deepEqual(drawn('a\n', null), [['1|-a']]);
  assert.deepEqual(drawn('a', 'a\n'), [['1|-a¶', '|1+a']]);
  assert.deepEqual(drawn('a\r\nb\r\n', 'a\r\nc\r\n'), [['1|1 a', '2|-b', '|2+c']]);
});

test('where there are no lines to show, it says why, and counts only what it knows', () => {
  const says = (more: object) => {
    const { says: why, count } = differenceOf({ ...told, before: 'a\nb\n', after: 'a\nb\n', ...more });
    return [why, count && [count.added, count.removed]];
  };
  assert.deepEqual(says({}), ['same', [0, 0]]);
  assert.deepEqual(says({ after: 'a\r\nb\r\n' }), ['lineEnds', [0, 0]]);
  assert.deepEqual(says({ before: null, after: '' }), ['empty', [0, 0]]);
  assert.deepEqual(says({ before: null, after: null }), ['notCompared', null]);
  assert.deepEqual(says({ before: null, after: null, binary: true }), ['binary', [0, 0]]);
  assert.deepEqual(says({ after: 'a\nc\n', truncated: true }), [null, null]);
});

test('ten thousand changed lines take no time worth a word', () => {
  const { count } = differenceOf({
    ...told,
    before: many(10_000, at => `a${at}`),
    after: many(10_000, at => `b${at}`),
  });
  assert.deepEqual(count, { added: 10_000, removed: 10_000 });
});

test('the changed words of a line are marked, also of one that is too long to be shown', () => {
  const marked = (text: string, pair: string | null, is: '+' | '-' = '-') =>
    partsOf({ is, text, pair })
      .map(part => (part.isChanged ? `[${part.text}]` : part.text))
      .join('');
  const [old, now] = ['  <p>Open Saturdays from 10 to 16.</p>', '  <p>Open {{ hours.summer }}.</p>'];
  assert.equal(marked(old, now), '  <p>Open [Saturdays from 10 to 16].</p>');
  assert.equal(marked(now, old, '+'), '  <p>Open [{{ hours.summer }}].</p>');
  assert.equal(marked('alone', null), 'alone');
  assert.equal(marked('周六开放', '周日开放'), '周[六]开放');
  const long = (middle: string) => `${'a'.repeat(900_000)}${middle}${'b'.repeat(90_000)}`;
  const shown = marked(long('old'), long('new'));
  assert.match(shown, /^a+ … a+\[old\]b+ … b+$/);
  assert.ok(shown.length < 1_000);
});
