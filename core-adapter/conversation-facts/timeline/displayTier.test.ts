import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assistantRunTimelineDisplayTier } from './displayTier.ts';

test('everybody reads what the run did, and the details tell the rest', () => {
  const step = (stepId: unknown, more: object = {}) => ({ type: 'run_progress_step', payload: { stepId, ...more } });
  const shown: unknown[] = [
    { type: 'run_failed' },
    { eventType: 'assistant_commentary' },
    { ...step('tool.web.search', { status: 'completed' }), type: undefined, eventType: 'run_progress_step' },
    step('run.incident'),
    step('agent.step.failed'),
    step('provider.Chat.started'),
    step('memory.proposal'),
  ];
  const hidden: unknown[] = [
    null,
    {},
    { type: 'route_decision' },
    { type: 'run_progress_step' },
    step(7),
    step('tool.web.search', { status: 'started' }),
    step('provider.chat_answer.started'),
    step('context.assembled'),
    step('context.of_tomorrow'),
    step('model.call'),
  ];
  for (const event of shown) assert.equal(assistantRunTimelineDisplayTier(event), 'timeline', JSON.stringify(event));
  for (const event of hidden) assert.equal(assistantRunTimelineDisplayTier(event), 'detail', JSON.stringify(event));

  const failed = step('agent.step.failed');
  assert.equal(assistantRunTimelineDisplayTier(failed, { incidents: true }), 'detail');
  assert.equal(assistantRunTimelineDisplayTier(failed, { incidents: 'yes' as never }), 'timeline');
});
