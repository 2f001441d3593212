import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { RateLimitCircuit } from '../../core-adapter/core-access/rateLimitCircuit.ts';
import { parseApprovalReviewResponse } from '../../core-contracts/approvals/approvalReviewContract.ts';
import { systemClock } from '../../shared/clock.ts';
import { recordingLog } from '../../shared/log.ts';
import { until } from '../../shared/testing/until.ts';
import { createIdentityLifetime } from '../account/session/identityLifetime.ts';
import { createSessionEnd } from '../account/session/sessionEndSignal.ts';
import { switchInEachWait } from '../account/testing/switchInEachWait.ts';
import { createApprovalReviewGate } from '../approvals/approvalReviewGate.ts';
import { createCoreReviewReader } from '../approvals/coreReviewReader.ts';
import { createGatedApprovalSender } from '../approvals/gatedApprovalSender.ts';
import { startTestChat } from '../chat/testing/testChat.ts';
import { createHubRequests } from '../shared/core-requests/fetchJson.ts';
import { createUserRequests } from '../shared/core-requests/userRequests.ts';
import { askAsPage } from '../shared/window/testing/askAsPage.ts';
import { openTasks } from '../tasks/openTasks.ts';

test('every listener hears of another identity, after the number has changed', () => {
  const lifetime = createIdentityLifetime();
  const seen: string[] = [];
  lifetime.onIdentityTransition(() => {
    seen.push(`first ${lifetime.generation}`);
    throw new Error('broken');
  });
  const stop = lifetime.onIdentityTransition(() => void seen.push('second'));
  lifetime.generation += 1;
  stop();
  lifetime.generation += 1;
  assert.deepEqual(seen, ['first 1', 'second', 'first 2']);
});

test('the end of a session aborts what ran under it, and is done when all listeners are', async () => {
  const log = recordingLog();
  const { onSessionEnded, sessionSignal, notifySessionEnded } = createSessionEnd(log);
  const seen: unknown[] = [];
  const before = sessionSignal();
  onSessionEnded(() => {
    throw new Error('broken');
  });
  onSessionEnded(async reason => {
    seen.push(before.aborted, sessionSignal().aborted);
    await Promise.resolve();
    seen.push(reason);
  });
  await notifySessionEnded('account_switch');
  assert.deepEqual(seen, [true, false, 'account_switch']);
  assert.deepEqual(log.lines, ['warn: A listener to the end of the session failed.', 'info: The session has ended.']);
});

const nodeId = `device_node_${'a'.repeat(32)}`;

/** The chat, the tasks and the files of messages as the hub joins them, at a local Core. */
async function startDesk(t: TestContext) {
  const hub = await startTestChat(t);
  const { core, account, chat } = hub;
  core.runs.pace(1_000);
  const log = recordingLog();
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };
  const { fetchJson } = createHubRequests({ log, bases, circuit: new RateLimitCircuit(log.warn, systemClock) });
  const userToken = () => account.token;
  const { sessionSignal, notifySessionEnded } = createSessionEnd(log);
  const readReview = createCoreReviewReader({ fetchJson, userToken, gatewayBaseUrl: core.gatewayUrl });
  const sendGatedApproval = createGatedApprovalSender(
    createApprovalReviewGate({
      readReview,
      person: {
        log,
        automation: () => ({ automated: false, reasons: [] }),
        showMessageBox: async ({ buttons = [] }) => ({ response: buttons.length - 1 }),
      },
      openParamsWindow: async () => true,
      signApproval: () => null,
      sessionSignal,
    }),
  );
  const tasks = openTasks({
    chat,
    log,
    bases,
    fetchJson,
    userToken,
    sendGatedApproval,
    baseUrl: core.bffUrl,
    nodeId: () => nodeId,
    deviceId: () => 'b'.repeat(64),
    signer: { remoteControlThread: () => ({}) as never },
    placementRequest: async () => ({ ok: false, status: 404, data: {} }),
    remoteTaskStartAllowed: async () => true,
    onSessionRevoked() {},
    language: () => 'en',
    heartbeat: async () => {},
    settings: { get: () => undefined },
    chatStore: new Map<string, unknown>() as never,
    send() {},
    window: () => null,
    notifications: { show: () => true, closeAll() {} } as never,
    bffRequest: createUserRequests({ fetchJson, userToken, bases }).bffUserJsonRequest,
    runFacts: chat.agentTaskRunFacts,
    isSignedIn: () => account.token !== '',
  });
  t.after(tasks.stop);
  const signIn: typeof hub.signIn = async person => {
    await notifySessionEnded('account_switch');
    return hub.signIn(person);
  };
  return { ...hub, signIn, readReview, ask: askAsPage({ ...hub.handlers, ...tasks.handlers }) };
}

test('what one person asked for is not gone on with in the name of the next, wherever it waited', async t => {
  const desk = await startDesk(t);
  const { ask, core } = desk;
  const { id } = (await ask('conversation:create')) as { id: string };
  await ask('chat:send', '/decision', id, [], {});
  const { taskId, toolCallId } = await until('A task waits for an answer', async () => {
    const list = await ask('agentTasks:list', { groups: ['awaiting_confirmation'], limit: 20 });
    const task = list.success ? list.tasks[0] : undefined;
    return task?.pendingConfirmation && { taskId: task.taskId, ...task.pendingConfirmation };
  });
  await ask('chat:send', '/relay', 'c2', [], {});
  const { confirmationId, ...relay } = await until('A message to another chat waits for an answer', async () => {
    const list = await ask('agentTasks:crossChatConfirmations', { state: 'pending' });
    return 'items' in list && list.items[0];
  });
  const review = parseApprovalReviewResponse(await desk.readReview({ kind: 'agent_tool_call', id: toolCallId }));
  const allow = { decision: 'approve', reviewDigest: review?.binding.bindingDigest };
  /** In how many waits somebody else can come. */
  const wishes: [string, waits: number, wish: () => unknown][] = [
    ['a message', 1, () => ask('chat:send', 'Hello', 'c', [], {})],
    ['a long message, which goes in parts', 2, () => ask('chat:send', 'Hello '.repeat(40_000), 'c', [], {})],
    ['another name for a chat', 2, () => ask('conversation:updateMetadata', id, { title: 'Coast' })],
    ['a decision of a task', 2, () => ask('agentTasks:confirm', taskId, toolCallId, allow)],
    [
      'a message to another chat',
      2,
      () => ask('agentTasks:decideCrossChat', confirmationId, { ...allow, reviewDigest: relay.reviewDigest }),
    ],
    [
      'a message from the phone',
      3,
      () => {
        const { queueId } = core.deviceQueue.add({ conversationId: id, nodeId, userText: 'From the train' });
        return ask('deviceQueue:claim', id, queueId);
      },
    ],
    ['a chat opened to other devices', 2, () => ask('remoteControl:setThread', id, true)],
  ];
  for (const [name, waits, wish] of wishes) assert.equal(await switchInEachWait(desk, name, wish), waits, name);
});
