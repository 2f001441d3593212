import assert from 'node:assert/strict';
import { test } from 'node:test';
import { detectTimelineAnomalies } from './timelineAnomalies.ts';

const at = (second: number) => `2026-01-01T00:00:0${second}Z`;
const call = (seq: number, status: string) => ({ seq, payload: { toolCallId: 'c', status } });
const source = (seq: number, number: number, space = 'p') => ({
  seq,
  payload: { timeline: { sourceSeq: { space, seq: number } } },
});

const cases: [name: string, facts: unknown[], expected: string[]][] = [
  ['in order', [{ seq: 1 }, null, { sequence: 2 }], []],
  ['missing', [{ eventType: 'x' }, {}], ['seq_missing x', 'seq_missing ']],
  ['lower', [{ seq: 1 }, { seq: 3 }, { seq: 2 }], ['seq_regressed 3 → 2']],
  ['repeated', [{ seq: 1 }, { seq: 1 }], ['seq_duplicate seq 1']],
  [
    'earlier than a fact before it',
    [
      { seq: 1, createdAt: at(5) },
      { seq: 2, createdAt: 'soon' },
      { seq: 3, createdAt: at(3) },
      { seq: 4, createdAt: at(4) },
    ],
    ['time_contradicts_seq seq 1 → 3, 2000 ms earlier'],
  ],
  [
    'a source that counts down, each space for itself',
    [source(1, 5), source(2, 1, 'q'), source(3, 4)],
    ['source_seq_contradicts_seq p 5 → 4 (seq 1 → 3)'],
  ],
  [
    'happened earlier',
    [
      { seq: 1, payload: { timeline: { occurredAt: at(2) } } },
      { seq: 2, payload: { timeline: { occurredAt: at(1) } } },
    ],
    ['occurred_at_contradicts_seq occurredAt 1000 ms earlier (seq 1 → 2)'],
  ],
  [
    'a call that starts after its end',
    [call(1, 'completed'), call(2, 'started'), call(3, 'failed')],
    ['status_regressed c: completed → started'],
  ],
  ['a call on its way', [call(1, 'started'), call(2, 'awaiting_confirmation'), call(3, 'toString')], []],
  [
    'a call without a sequence',
    [call(1, 'failed'), { type: 't', payload: call(0, 'started').payload }],
    ['seq_missing t', 'status_regressed c: failed → started'],
  ],
];

for (const [name, facts, expected] of cases) {
  test(name, () =>
    assert.deepEqual(
      detectTimelineAnomalies(facts).map(({ code, detail }) => `${code} ${detail}`),
      expected,
    ),
  );
}

test('an anomaly names its event', () => {
  assert.deepEqual(detectTimelineAnomalies([{ eventId: 'e' }, { seq: 1 }, { eventId: 7, seq: 1 }]), [
    { code: 'seq_missing', eventId: 'e', seq: null, detail: '' },
    { code: 'seq_duplicate', eventId: null, seq: 1, detail: 'seq 1' },
  ]);
});
