import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  commentaryCoveredByReply,
  currentCallReplyText,
  mergeDurableRunRecords,
  mergeRunEventLists,
} from './chatFlowMerge.ts';

const events = (copy: string, ...seqs: number[]) => seqs.map(seq => ({ seq, copy }));

test('copies of one run keep every event once, as the last copy has it', () => {
  assert.deepEqual(mergeRunEventLists(events('a', 1, 2, 3), events('b', 2, 3, 5, 4)), [
    ...events('a', 1),
    ...events('b', 2, 3, 4, 5),
  ]);
  assert.deepEqual(mergeRunEventLists(undefined, [null, 'x', { seq: 1 }]), [{ seq: 1 }]);
});

test('an event without a sequence stays where it first came', () => {
  const early = { eventId: 'early' };
  const between = { eventId: 'between', copy: 1 };
  const again = { eventId: 'between', copy: 2 };
  const named = { type: 'note', createdAt: 't' };
  assert.deepEqual(
    mergeRunEventLists([early, ...events('a', 2, 4), between, named], [again, ...events('a', 5), named]),
    [...events('a', 2, 4), again, named, ...events('a', 5), early],
  );
});

test('a copy of a run never takes away what another one told', () => {
  const held = { runId: 'r', status: 'completed', events: events('a', 1, 2), eventCount: 5, route: 'chat' };
  const cases: [previous: unknown, incoming: unknown, merged: unknown][] = [
    [held, { runId: 'r', status: null, route: undefined, events: null, eventCount: 1 }, held],
    [
      held,
      { status: 'failed', events: events('b', 3) },
      { ...held, status: 'failed', events: [...events('a', 1, 2), ...events('b', 3)] },
    ],
    [{ runId: 'r' }, { events: events('b', 3) }, { runId: 'r', events: events('b', 3), eventCount: 1 }],
    [{ runId: 'r', events: [] }, { eventCount: 0 }, { runId: 'r', events: [], eventCount: 0 }],
    [held, { runId: 'other' }, { runId: 'other' }],
    [held, null, null],
    ['x', held, held],
  ];
  for (const [previous, incoming, merged] of cases)
    assert.deepEqual(mergeDurableRunRecords(previous, incoming), merged, JSON.stringify(previous));
});

const secret = 'sk-7f3a9c2151b0';
const calls: [name: string, streamed: string, commentaries: string[], reply: string][] = [
  ['nothing committed', ' Reading.', [], ' Reading.'],
  ['one call committed', 'I read the file.\n\n  It is empty.', ['I read  the file.'], 'It is empty.'],
  ['white space alone differs', 'I read\nthe file.\n \nDone.', ['I read the file.'], 'Done.'],
  ['two calls', 'One.\n\nTwo.\n\nThree.', ['One.', 'Two.'], 'Three.'],
  ['a call between that was never committed', 'One.\n\nTwo.\n\nThree.', ['Two.'], 'Three.'],
  ['a draft that is behind', 'I read the', ['I read the file.'], ''],
  [
    'the words of a commentary within a paragraph',
    'Now: I read the file.\n\nDone.',
    ['I read the file.'],
    'Now: I read the file.\n\nDone.',
  ],
  ['a shortened commentary', 'I read the file and the other one.\n\nDone.', ['I read the file…'], 'Done.'],
  ['a shortened commentary without an end', 'I read the file and the other one.', ['I read the file…'], ''],
  ['a hidden secret', `The key ${secret} works.\n\nDone.`, ['The key [redacted] works.'], 'Done.'],
  ['a hidden secret at the end', `The key is ${secret}\n\nDone.`, ['The key is [REDACTED]'], 'Done.'],
  ['a hidden secret at the beginning', `${secret} is the key.\n\nDone.`, ['[redacted] is the key.'], 'Done.'],
  ['a secret that could be any text', 'Done.\n\n', ['[redacted] is the key.'], 'Done.\n\n'],
  ['nothing but a secret', `${secret}\n\nDone.`, ['[redacted]'], `${secret}\n\nDone.`],
  [
    'too much in place of the secret',
    `The key ${'x'.repeat(513)} works.${'y'.repeat(600)}`,
    ['The key [redacted] works.'],
    `The key ${'x'.repeat(513)} works.${'y'.repeat(600)}`,
  ],
];
for (const [name, streamed, commentaries, reply] of calls) {
  test(`the reply of the current call: ${name}`, () =>
    assert.equal(currentCallReplyText(streamed, commentaries), reply));
}

test('a commentary is covered by a reply that has its words', () => {
  const long = 'I compared both versions of the file.';
  const cases: [commentary: string, reply: string | null, covered: boolean][] = [
    [long, `First.\n${long} Then I stopped.`, true],
    [long, 'I compared both versions of the', false],
    [`I compared [redacted] with the other version.`, `So I compared ${secret} with the other version.`, true],
    [`I compared [redacted] with the other version.`, `So I compared ${secret}`, false],
    ['Done.', 'Is it done? Done. Yes.', false],
    ['Done.', 'It works.\n \n D one.\n\nYes.', true],
    [' ', 'x', false],
    ['[redacted]', 'x', false],
    [long, ' ', false],
    [long, null, false],
  ];
  for (const [commentary, reply, covered] of cases) {
    assert.equal(commentaryCoveredByReply(commentary, reply), covered, `${commentary} / ${reply}`);
  }
});
