import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ASSISTANT_RUN_WEB_CRAWL_PAUSE_KIND } from '../../../core-contracts/run-step-facts/networkSession.ts';
import {
  assistantRunKernelRouteHandoffKey,
  assistantRunKernelRouteHandoffStatusText,
  readAssistantRunKernelClosure,
  readAssistantRunKernelPause,
  readAssistantRunKernelPlanProposal,
  readAssistantRunKernelTodo,
} from './kernelRunState.ts';

test('a pause tells what its reason asks of the user', () => {
  const all = ['change_approach', 'accept_current', 'stop'];
  const clarify = { reason: 'clarification_required' };
  const confirm = { reason: 'confirmation_required' };
  const plan = { summary: 'Tidy up', steps: ['Look', '', 'Move'] };
  const capacity = { reason: 'context_capacity', kind: 'request_too_large', requestBytes: 5, limitBytes: -1 };
  const crawl = { kind: ASSISTANT_RUN_WEB_CRAWL_PAUSE_KIND, webCrawl: { state: 'other' } };
  const rows: [sent: object, read: object][] = [
    [{ reason: 'budget_confirmation', options: ['stop'], question: 'Why?' }, { reason: 'budget' }],
    [
      { ...clarify, detail: { options: ['stop', 'stop', 'other'], question: 'Which?' } },
      { ...clarify, options: ['stop'], question: 'Which?' },
    ],
    [
      { ...clarify, options: ['other'], question: 'x'.repeat(2_001) },
      { ...clarify, options: all },
    ],
    [clarify, { ...clarify, options: all }],
    [
      { ...confirm, detail: { kind: 'plan', ...plan } },
      { ...confirm, confirmationKind: 'plan', plan: { summary: 'Tidy up', steps: ['Look', 'Move'] } },
    ],
    [
      { ...confirm, kind: 'plan', summary: 'Tidy up', steps: [''] },
      { ...confirm, confirmationKind: 'plan' },
    ],
    [
      { ...confirm, kind: 'tool', ...plan },
      { ...confirm, confirmationKind: 'tool' },
    ],
    [capacity, { reason: 'context_capacity', requestTooLarge: { requestBytes: 5, limitBytes: null } }],
    [{ ...capacity, kind: 'other' }, { reason: 'context_capacity' }],
    [{ reason: 'user_input', detail: crawl }, { reason: 'user_input' }],
  ];
  for (const [sent, read] of rows) {
    const nothing = { options: [], question: null, confirmationKind: null, plan: null };
    assert.deepEqual(readAssistantRunKernelPause(sent), { ...nothing, ...read }, JSON.stringify(sent));
  }
  assert.equal(readAssistantRunKernelPause({ reason: 'newer' }), null);
});

const counts = {
  turns: 3,
  toolCalls: 4,
  toolResults: { ok: 2, toolError: 1, refused: 1 },
  sideEffects: { succeeded: 1, failed: 0, unknown: 0 },
};
const closure = { ...counts, state: 'completed', pauseReason: null, reply: { provenance: 'model', text: 'Done' } };

test('a closure counts what happened', () => {
  const { reply: _, ...read } = closure;
  assert.deepEqual(readAssistantRunKernelClosure(closure), { ...read, replyProvenance: 'model' });
  const refused: object[] = [
    { state: 'paused' },
    { pauseReason: 'budget' },
    { state: 'newer' },
    { toolCalls: 3 },
    { turns: -1 },
    { turns: 1.5 },
    { reply: { provenance: 'user' } },
    { reply: null },
  ];
  for (const more of refused)
    assert.equal(readAssistantRunKernelClosure({ ...closure, ...more }), null, JSON.stringify(more));
});

test('a paused run says to which route its turn goes', () => {
  const handedOver = { state: 'paused', pauseReason: 'route_handoff_image_generate' } as const;
  assert.equal(readAssistantRunKernelClosure({ ...closure, ...handedOver })?.pauseReason, handedOver.pauseReason);
  assert.equal(assistantRunKernelRouteHandoffKey(handedOver), 'image_generate');
  assert.equal(assistantRunKernelRouteHandoffStatusText(handedOver, 'en'), 'Moving on to making an image');
  const others = [
    null,
    { ...handedOver, state: 'failed' },
    { state: 'paused', pauseReason: 'route_handoff_' },
  ] as const;
  for (const other of others) assert.equal(assistantRunKernelRouteHandoffKey(other), null, JSON.stringify(other));
  for (const [en, shown] of [
    [' Moving on ', 'Moving on'],
    ['On {device}', null],
    [' ', null],
  ] as const) {
    const templates = { 'kernel.route_handoff.image_generate': { zh: '', en } };
    assert.equal(assistantRunKernelRouteHandoffStatusText(handedOver, 'en', templates), shown);
  }
  assert.equal(assistantRunKernelRouteHandoffStatusText(handedOver, 'en', {}), null);
});

test('the to-do list and the plan keep what reads of their first entries', () => {
  const done = { text: 'Look', status: 'completed' };
  const items = [done, { text: '', status: 'completed' }, { text: 'Move', status: 'newer' }];
  const now = { text: 'Sort', status: 'in_progress' };
  assert.deepEqual(readAssistantRunKernelTodo({ items: [...items, now, { ...now, text: 'Name' }] }), {
    items: [done, now, { ...now, text: 'Name' }],
    completed: 1,
    total: 3,
    current: 'Sort',
  });
  assert.deepEqual(readAssistantRunKernelTodo({ items: [...Array(100).fill(null), now] }), {
    items: [],
    completed: 0,
    total: 0,
    current: null,
  });
  assert.equal(readAssistantRunKernelTodo({}), null);

  const steps = Array.from({ length: 51 }, (_, at) => `Step ${at}`);
  assert.equal(readAssistantRunKernelPlanProposal({ summary: 'All', steps })?.steps.length, 50);
  assert.equal(readAssistantRunKernelPlanProposal({ summary: '', steps }), null);
});
