import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { parseAssistantRunSkillsContextEvent } from './skillsContext.ts';

test('the skills of a turn are kept without what does not read beside them', () => {
  const payload = { stepId: 'context.skills', count: 3, skillIds: ['pdf', 'maker/charts'] };
  const event = stepEvent({ ...payload, phase: 'context', publicTitle: '', order: -1, eventSeq: 0, newer: 1 });
  assert.deepEqual(
    parseAssistantRunSkillsContextEvent(event),
    stepEvent({ ...payload, phase: 'context', eventSeq: 0 }),
  );
  const refused: object[] = [
    { skillIds: ['pdf', 'pdf'] },
    { skillIds: ['pdf', 7] },
    { skillIds: Array.from({ length: 65 }, (_, at) => `s${at}`) },
    { count: -1 },
  ];
  for (const more of refused)
    assert.equal(parseAssistantRunSkillsContextEvent(stepEvent({ ...payload, ...more })), null, JSON.stringify(more));
  assert.equal(parseAssistantRunSkillsContextEvent({ ...event, ninth: 1 }), null);
});
