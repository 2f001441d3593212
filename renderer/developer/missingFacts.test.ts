import assert from 'node:assert/strict';
import test from 'node:test';
import { missingFactsOf } from './missingFacts.ts';

test('a finished step that tells too little is named with what it lacks', () => {
  const step = (seq: number, stepId: string, facts: object) => ({
    seq,
    payload: { stepId, status: 'completed', ...facts },
  });
  const events = [
    step(1, 'tool.project.run_command', { durationMs: 4, command: { exitCode: 0 } }),
    step(2, 'tool.project.run_command', { command: {} }),
    step(3, 'tool.web.read_public', { status: 'started' }),
    step(4, 'agent.step.completed', {}),
  ] as unknown as Parameters<typeof missingFactsOf>[0];
  assert.deepEqual(
    missingFactsOf(events).map(({ at, missing }) => [at, ...missing.map(one => one.field)]),
    [
      ['tool.project.run_command#2', 'durationMs', 'exitCode'],
      ['agent.step.completed#4', 'durationMs'],
    ],
  );
});
