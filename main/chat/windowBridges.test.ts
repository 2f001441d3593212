import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WindowChannel } from '../../window-contract/channels.ts';
import { type CommandBusOptions, createCommandBus } from '../approvals/commandBus.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { askAsPage } from '../shared/window/testing/askAsPage.ts';
import type { Chat } from './chat.ts';
import { chatHandlers } from './chatHandlers.ts';
import { createRunReads } from './runReads.ts';
import { createWindowBridges } from './windowBridges.ts';

const task = `ctask_${'a'.repeat(32)}`;

/** All bridges over a Core that answers alike, and what was sent to it. */
function bridges(answer: Partial<JsonAnswer> & { retryAfter?: string } = {}, options: Partial<CommandBusOptions> = {}) {
  const sent: string[] = [];
  const given = { ok: true, status: 200, data: { a: 1 }, ...answer };
  const bffUserJsonRequest = async (method: string, path: string, body?: unknown) => {
    sent.push(`${method} ${path}${body === undefined ? '' : ` ${JSON.stringify(body)}`}`);
    return given;
  };
  const fetchJson = async (url: string, { method = 'GET', headers, body }: FetchJsonOptions) => {
    const key = (headers as Record<string, string>)['Idempotency-Key'];
    sent.push(`${method} ${url}${key ? ` [${key}]` : ''}${body ? ` ${body}` : ''}`);
    return given;
  };
  const of = { bffUserJsonRequest, fetchJson, gatewayBaseUrl: 'core:', userToken: () => 't' };
  const sendGatedApproval = () => Promise.reject(new Error('no approval'));
  const chat = {
    held: { identity: () => new AbortController().signal },
    runReads: createRunReads(of),
    bridges: createWindowBridges(of),
    commandBus: createCommandBus({ ...of, sendGatedApproval, ...options }),
  };
  return { sent, ask: askAsPage(chatHandlers(chat as unknown as Chat)) };
}
type Bridges = ReturnType<typeof bridges>;

const refusals: [string, (of: Bridges) => Promise<unknown>, object][] = [
  ...['..', '%2e%2e', 'a/b', 'r'.repeat(513)].map((runId): (typeof refusals)[number] => [
    `the run ${String(runId).slice(0, 9)}`,
    of => of.ask('run:mediaGenerationRead', runId),
    { status: 400, error: 'runId is invalid.' },
  ]),
  ['a page that is a number', of => of.ask('run:textSegmentsRead', 'r', 3), { status: 400, error: 'page is invalid.' }],
  [
    'a page without its place',
    of => of.ask('run:textSegmentsRead', 'r', {}),
    { status: 400, error: 'page is invalid.' },
  ],
  [
    'a line of no run',
    of => of.ask('run:statusLineRead', { runId: '' }),
    { status: 400, error: 'Request is invalid.' },
  ],
  [
    'a relay method in small letters',
    of => of.ask('core:localRunnerRelayRequest', '/api/local-runner/runs/r/decision', { method: 'post' }),
    { status: 400, error: 'local_runner_relay_path_invalid' },
  ],
  [
    'tasks of no conversation',
    of => of.ask('core:backgroundTasksList', 'a/b'),
    { status: 400, error: 'background_tasks_conversation_invalid' },
  ],
  ...[
    ['Get', '..'],
    ['Control', task, { action: 'pause', expectedRevision: 0 }],
    ['Interject', task, []],
  ].map(([action, ...args]): (typeof refusals)[number] => [
    `a continuous task’s ${action}`,
    of => of.ask(`core:continuousTask${action}` as WindowChannel, ...args),
    { status: 400, error: 'continuous_task_request_invalid' },
  ]),
  [
    'a capability path of two slashes',
    of => of.ask('core:capabilityFetchJson', '//x'),
    { error: 'core_path_required' },
  ],
  [
    'another path of the gateway',
    of => of.ask('core:capabilityFetchJson', '/v1/capability-catalog/skills/../../auth/sessions'),
    { error: 'core_path_not_allowed:/v1/auth/sessions' },
  ],
  [
    'a command path outside the bus',
    of => of.ask('core:commandBusRequest', '/api/commands/../auth/logout', { method: 'POST' }),
    { error: 'command_bus_path_not_allowed' },
  ],
  [
    'a command path with an encoded letter',
    of => of.ask('core:commandBusRequest', `/api/commands/%63ommand_${'a'.repeat(32)}/confirm`, { method: 'POST' }),
    { error: 'command_bus_path_not_allowed' },
  ],
  [
    'a plan without its key',
    of => of.ask('core:commandBusRequest', '/api/commands/edit/plan', { method: 'POST' }),
    { error: 'command_bus_idempotency_required' },
  ],
  [
    'a key with a space',
    of => of.ask('core:commandBusRequest', '/api/commands/edit/plan', { method: 'POST', idempotencyKey: 'a b' }),
    { error: 'command_bus_idempotency_invalid' },
  ],
];
for (const [name, ask, refusal] of refusals) {
  test(`refused before anything is sent: ${name}`, async () => {
    const of = bridges();
    assert.deepEqual(await ask(of), { success: false, ...refusal });
    assert.deepEqual(of.sent, []);
  });
}

const command = `command_${'a'.repeat(32)}`;
const passing: [string, (of: Bridges) => Promise<unknown>][] = [
  ['GET /api/chat/runs/r/text-segments?after=64&limit=64', of => of.ask('run:textSegmentsRead', 'r', { after: 64 })],
  ['GET /api/chat/runs/r/text-segments', of => of.ask('run:textSegmentsRead', 'r')],
  ['GET /api/chat/runs/r/kernel-tool-calls', of => of.ask('assistantRun:getKernelToolCalls', 'r')],
  ['GET /api/chat/status-line/greeting?lang=zh', of => of.ask('run:statusLineRead', { lang: 'zh' })],
  [
    'POST /api/local-runner/runs/r/decision {}',
    of => of.ask('core:localRunnerRelayRequest', '/api/local-runner/runs/r/decision', { method: 'POST' }),
  ],
  [
    'DELETE /api/local-runner/nodes/n1/control-grant',
    of =>
      of.ask('core:localRunnerRelayRequest', '/api/local-runner/nodes/n1/control-grant', { method: 'DELETE', body: 1 }),
  ],
  [`GET /api/chat/continuous-tasks/${task}`, of => of.ask('core:continuousTaskGet', task, { x: 1 })],
  [
    `POST /api/chat/continuous-tasks/${task}/interject {"text":"Go","clientMessageId":"m"}`,
    of => of.ask('core:continuousTaskInterject', task, { text: 'Go', clientMessageId: 'm', more: 1 }),
  ],
  [
    'GET core:/v1/capability-catalog/skills?x=1',
    of => of.ask('core:capabilityFetchJson', 'HTTPS://elsewhere.test/v1/capability-catalog/skills?x=1#top'),
  ],
  [
    `GET core:/v1/commands/${command}/hydrate`,
    of => of.ask('core:commandBusRequest', `/api/commands/${command}/hydrate`, { idempotencyKey: 'k' }),
  ],
  [
    'GET core:/v1/commands/approval-reviews/device_task/device_confirmation_x',
    of => of.ask('core:commandBusRequest', '/api/commands/approval-reviews/device_task/device_confirmation_x', null),
  ],
  [
    'POST core:/v1/commands/edit/plan [k] {}',
    of => of.ask('core:commandBusRequest', '/api/commands/edit/plan', { method: 'POST', idempotencyKey: 'k' }),
  ],
];
for (const [request, ask] of passing) {
  test(`sent: ${request}`, async () => {
    const of = bridges();
    assert.deepEqual(await ask(of), { success: true, status: 200, payload: { a: 1 } });
    assert.deepEqual(of.sent, [request]);
  });
}

test('Core’s refusals keep their words, and only the relay tells the wait', async () => {
  const refused = { ok: false, data: { error: { message: 'Later.' } }, retryAfter: '12' };
  const relay = (status: number) =>
    bridges({ ...refused, status }).ask('core:localRunnerRelayRequest', '/api/local-runner/runs/r', null);
  assert.equal((await relay(429)).retryAfterMs, 12_000);
  assert.ok(!('retryAfterMs' in (await relay(503))));
  assert.equal((await relay(503)).error, 'Later.');
  const of = bridges({ ...refused, status: 404 });
  assert.equal((await of.ask('assistantRun:getKernelToolCalls', 'r')).error, 'Kernel run records unavailable.');
  const own = bridges({ ok: false, status: 404, data: { message: 'Gone.' } });
  assert.equal((await own.ask('assistantRun:getKernelProvenance', 'r')).error, 'Gone.');
  assert.equal((await own.ask('run:statusLineRead', { runId: 'r' })).error, 'Status line unavailable.');
});

test('an approval passes its gate, which may refuse it, in the form in which it is sent', async () => {
  const seen: unknown[] = [];
  const refusal = { action: 'refuse', code: 'approval_review_stale', message: 'Changed.', status: 409 } as const;
  const of = bridges(
    { headers: new Headers({ 'x-vesk-pending-sources': 'chat' }) },
    {
      async sendGatedApproval(key, body, transmit) {
        seen.push([key, body]);
        return body['reviewDigest'] ? { action: 'sent', result: await transmit({ reviewed: true }) } : refusal;
      },
    },
  );
  const planId = `command_plan_${'b'.repeat(32)}`;
  const confirm = (body: unknown) =>
    of.ask('core:commandBusRequest', `/api/commands/${command}/confirm`, { method: 'POST', body });
  // A key without a value survives the way from the page and is gone in what Core gets.
  assert.deepEqual(await confirm({ planId, taskId: undefined }), {
    success: false,
    status: 409,
    error: 'Changed.',
    payload: { ok: false, error: { code: 'approval_review_stale', message: 'Changed.' } },
  });
  assert.deepEqual(of.sent, []);
  assert.equal((await confirm({ planId, reviewDigest: 'd' })).pendingSources, 'chat');
  assert.deepEqual(of.sent, [`POST core:/v1/commands/${command}/confirm {"reviewed":true}`]);
  assert.deepEqual(seen[0], [{ kind: 'command_plan', id: planId }, { planId }]);
});
