import assert from 'node:assert/strict';
import { test } from 'node:test';
import { record } from '../../shared/reading/read.ts';
import { count } from '../../shared/reading/values.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import { observation } from './observation.ts';

const event = (payload: object, more?: object) =>
  stepEvent({ stepId: 's', phase: 'p', status: 'done', n: 1, ...payload }, more);
const rules = { stepIds: ['s'], phase: 'p', statuses: ['done'], payload: record({ n: count }) } as const;

test('a step is read by its id, phase, status, envelope and payload', () => {
  const same = observation({ ...rules, result: 'same' });
  const open = observation({ ...rules, keys: 'open', result: 'rebuilt' });
  const good = event({ newer: 1 });
  assert.equal(same(good), good);
  assert.deepEqual(open(event({}, { ninth: 1 }))?.payload, { n: 1 });
  assert.deepEqual(Object.keys(open(event({}, { ninth: 1 })) ?? {}).length, 8);
  const refused = [
    event({}, { ninth: 1 }),
    event({ stepId: 'toString' }),
    event({ phase: 'q' }),
    event({ status: 'x' }),
    event({ n: -1 }),
    event({}, { seq: 0 }),
    event({}, { messageId: ' m' }),
    event({}, { type: 'run_created' }),
    { ...event({}), createdAt: undefined },
    null,
  ];
  for (const input of refused) assert.equal(same(input), null, JSON.stringify(input));
});
