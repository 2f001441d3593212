import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assistantRunTerminalClosureOf,
  assistantRunTerminalReplyOf,
  readAssistantRunClosure,
  readAssistantRunTerminalReply,
  withholdAssistantRunTerminalExtras,
} from './terminalExtras.ts';

const event = (type: string, payload: object) => ({ type, runId: 'r', payload });
const reply = { messageId: 'm', length: 12, replyShape: 'text' };
const closure = { kind: 'partial', reasons: ['a.b', 'c', 'a.b'], unverified: ['x'.repeat(401), 'y'], missing: 7 };

test('the newer keys of a terminal fact come off, and what reads is handed back', () => {
  const kept = { summary: 's' };
  const cases: [string, object, object, object][] = [
    // type, payload, what stays in the payload, what is handed back
    ['run_succeeded', kept, kept, {}],
    [
      'run_failed',
      { ...kept, reply, closure: { kind: 'who knows' }, delivery: [1] },
      kept,
      { reply, delivery: [1], dropped: true },
    ],
    [
      'run_failed',
      { error: { code: 'c', message: 'm', provider: 'p' } },
      { error: { code: 'c', message: 'm' } },
      { failure: { provider: 'p' } },
    ],
    [
      'run_succeeded',
      { ...kept, folderAutoCreate: [], folderAutoCreateUnavailable: { action: 'a' }, bindFolder: { name: 'n' } },
      kept,
      {
        folderAutoCreateUnavailable: { action: 'a' },
        bindFolder: { projectId: null, name: 'n', reason: null, resumeRunId: null },
      },
    ],
    ['run_failed', { bindFolder: {} }, { bindFolder: {} }, {}],
    [
      'run_succeeded',
      {
        completionFacts: { execution: 'done', delivery: 'sent', verification: 'passed', newer: 1 },
        completionCounts: { tools: 3 },
        runState: 'odd',
      },
      {},
      {
        completionFacts: { execution: 'done', delivery: 'sent', verification: 'passed' },
        completionCounts: { tools: 3 },
        dropped: true,
      },
    ],
    [
      'run_cancelled',
      { ...kept, source: 'user_menu', cancelSource: 'no code!' },
      kept,
      { cancelled: { source: 'user_menu' } },
    ],
    ['assistant_content_done', { delivery: 1 }, { delivery: 1 }, {}],
  ];
  for (const [type, payload, rest, extras] of cases) {
    const input = event(type, payload);
    const result = withholdAssistantRunTerminalExtras(input);
    assert.deepEqual(result, { event: event(type, rest), cancelled: null, ...extras });
    if (rest === payload) assert.equal(result.event, input);
  }
});

test('replies and closures are read by their own rules', () => {
  assert.deepEqual(readAssistantRunTerminalReply({ ...reply, replySource: 'model' }), {
    ...reply,
    replySource: 'model',
  });
  for (const bad of [
    { ...reply, newer: 1 },
    { ...reply, length: 0 },
    { ...reply, replyShape: 'sonnet' },
    { ...reply, replySource: null },
    { messageId: 'm', length: 1 },
  ]) {
    assert.equal(readAssistantRunTerminalReply(bad), null, JSON.stringify(bad));
  }
  assert.deepEqual(
    readAssistantRunClosure({ ...closure, completedSteps: 10_000, models: [{ model: 'x', calls: 0 }] }),
    {
      kind: 'partial',
      reasons: ['a.b', 'c'],
      unverified: ['y'],
      missing: [],
      models: [],
      completedSteps: null,
    },
  );
  assert.equal(readAssistantRunClosure({ ...closure, reasons: Array(9).fill('a') }), null);
  assert.equal(readAssistantRunClosure({ ...closure, reasons: ['No!'] }), null);
});

test('only the last terminal fact speaks for a run', () => {
  const failed = event('run_failed', { reply, closure });
  const { type, ...projected } = failed;
  assert.deepEqual(assistantRunTerminalReplyOf([{ ...projected, eventType: type }, event('billing', {}), null]), reply);
  assert.equal(assistantRunTerminalClosureOf([failed, event('run_cancelled', {})]), null);
  assert.equal(assistantRunTerminalReplyOf([]), null);
});
