// Messages from the phone, over real connections to the local Core.
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { RateLimitCircuit } from '../../core-adapter/core-access/rateLimitCircuit.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { deviceBffRoutes } from '../../core-contracts/device-node/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { DEVICE_QUEUE_LONG_POLL_WAIT_MS } from '../../core-contracts/tasks/deviceQueue.ts';
import { remoteControlRoutes } from '../../core-contracts/tasks/remoteControl.ts';
import { systemClock } from '../../shared/clock.ts';
import { recordingLog } from '../../shared/log.ts';
import { until } from '../../shared/testing/until.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { openTestStore } from '../account/testing/openTestStore.ts';
import { startTestChat } from '../chat/testing/testChat.ts';
import { deviceNodeIdForDeviceId } from '../device-node/keys/coreDeviceSignatures.ts';
import { RunStartWhileHidden } from '../device-node/polling/devicePollPause.ts';
import { createHubRequests } from '../shared/core-requests/fetchJson.ts';
import { openDeviceQueue } from './deviceQueue.ts';

const { deviceQueueClaim } = conversationRoutes;
const nodeId = `device_node_${'a'.repeat(32)}`;

async function startDesk(t: TestContext, of: Partial<Parameters<typeof startTestChat>[1]> = {}) {
  const hub = await startTestChat(t, of);
  const { core, account, chat } = hub;
  hub.core.runs.pace(1_000);
  const log = recordingLog();
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };
  const circuit = new RateLimitCircuit(log.warn, systemClock);
  const { fetchJson } = createHubRequests({ log, circuit, bases });
  const notices: string[] = [];
  const told: [string, object][] = [];
  const mayStart: { value: boolean | Promise<boolean> } = { value: true };
  const queue = openDeviceQueue({
    chat,
    fetchJson,
    baseUrl: core.bffUrl,
    log,
    store: of?.store ?? (new Map<string, unknown>() as never),
    nodeId: () => nodeId,
    userToken: () => account.token,
    deviceId: () => 'b'.repeat(64),
    signer: { remoteControlThread: () => ({}) as never },
    emit: (channel: string, payload: object) => void told.push([channel, payload]),
    notify: ({ body }) => void notices.push(body),
    notificationsEnabled: () => true,
    isForeground: () => true,
    language: () => 'en',
    onSessionRevoked() {},
    placementRequest: async () => ({ ok: false, status: 404, data: {} }),
    remoteTaskStartAllowed: async () => mayStart.value,
  });
  t.after(queue.stop);
  const { id } = (await hub.handlers['conversation:create'](null, '', null)) as { id: string };
  return { ...hub, queue, notices, told, mayStart, conversationId: id };
}
type Desk = Awaited<ReturnType<typeof startDesk>>;

const phone = ({ core, conversationId }: Desk, userText = 'From the train', to = nodeId) =>
  core.deviceQueue.add({ conversationId, nodeId: to, userText });
/** Opens the conversation to the person's other devices, or closes it. */
async function steer({ core, queue, conversationId }: Desk, enabled: boolean) {
  const node = { conversationId, nodeId: deviceNodeIdForDeviceId('b'.repeat(64)), deviceSwitch: true };
  const thread = { ...node, enabled, effective: enabled, generation: 1, changedAt: null };
  core.steer(remoteControlRoutes.change, { body: { ok: true, thread }, times: 1 });
  assert.equal((await queue.handlers['remoteControl:setThread'](null, conversationId, enabled)).ok, true);
}
/** What Core has of the conversation: the questions, and how many runs. */
async function questions({ desktop, conversationId }: Pick<Desk, 'desktop' | 'conversationId'>) {
  const path = conversationRoutes.hydrate.path({ conversationId, messageLimit: 50 });
  const { body } = await desktop.ask(conversationRoutes.hydrate, path);
  return body.messages
    .filter((one: { role: string }) => one.role === 'user')
    .map((one: { content: string }) => one.content);
}

test('messages from the phone become runs here, in order and once, also behind a hidden window', async t => {
  const hiddenStart = new RunStartWhileHidden();
  const noted = t.mock.method(hiddenStart, 'noteStart');
  const desk = await startDesk(t, { hiddenStart, windowHidden: () => true });
  desk.queue.start();
  phone(desk, 'One');
  phone(desk, 'Two');
  await until('Both messages are in the chat', async () => (await questions(desk)).length === 2);
  assert.deepEqual(await questions(desk), ['One', 'Two']);
  await until('The window is told', () => desk.told.some(([, payload]) => 'sent' in payload));
  assert.deepEqual(desk.notices, ['The message from your iPhone is now running on this computer']);
  assert.deepEqual(desk.chat.unsent.messages(), []);
  assert.deepEqual(
    noted.mock.calls.map(call => call.arguments),
    [[true], [true]],
  );
});

test('the second of two messages to the open chat goes as soon as the first one is answered', async t => {
  const desk: Desk = await startDesk(t, { nudgeDeviceQueue: () => desk.queue.nudge() });
  const { conversationId, queue, core } = desk;
  const { handlers } = queue;
  core.runs.pace(0);
  handlers['deviceQueue:viewing'](null, conversationId);
  const ids = ['One', 'Two', 'Three'].map(words => phone(desk, words).queueId);
  const begun = performance.now();
  queue.start();
  const handedOver = () =>
    desk.told.flatMap(([, payload]) => ('queueIds' in payload ? [payload.queueIds as string[]] : []));
  const claim = (id: string) => handlers['deviceQueue:claim'](null, conversationId, id);
  for (const [at, id] of ids.entries()) {
    await until(`The window is handed ${at}`, () => handedOver().length === at + 1);
    assert.deepEqual(handedOver()[at], ids.slice(at));
    assert.equal((await claim(id)).ok, true);
    const next = ids[at + 1];
    if (next) assert.equal((await claim(next)).ok, false, 'Its chat is busy.');
    await until('The run is there', async () => (await questions(desk)).length === at + 1);
    core.runs.play(JSON.parse(core.requests(runRoutes.create).at(-1)!.text).runId);
  }
  assert.ok(
    performance.now() - begun < DEVICE_QUEUE_LONG_POLL_WAIT_MS,
    'Nobody waited for Core’s next word of the queue.',
  );
  assert.deepEqual(await questions(desk), ['One', 'Two', 'Three']);
});

test('what Core refuses comes back to the field of its chat, once', async t => {
  const desk = await startDesk(t);
  const refusal = { ok: false, error: { code: 'credits_used_up', message: 'No credits.' } };
  desk.core.steer(runRoutes.create, { status: 402, body: refusal, times: 1 });
  phone(desk, 'Too dear');
  desk.queue.start();
  await until('The person is told', () => desk.notices.length > 0);
  assert.deepEqual(desk.notices, ['A message from your iPhone could not be sent on this computer']);
  const read = () => desk.handlers['conversation:loadMessages'](null, desk.conversationId);
  const [left] = await read();
  assert.deepEqual([left?.status, left?.content], ['unsent', 'Too dear']);
  const options = { clientMessageId: left?.id, isUnderWay: true };
  const answer = await desk.handlers['chat:send'](null, 'Too dear', desk.conversationId, [], options);
  assert.deepEqual([answer.success, answer.errorCode], [false, 'credits_used_up']);
  assert.deepEqual(await read(), []);
  assert.equal(desk.core.requests(runRoutes.create).length, 1);
});

test('a conversation that is opened to other devices sends all that waits in it, and no more', async t => {
  // Without a word of the end of a run Core may be asked only half a minute later.
  const desk: Desk = await startDesk(t, { nudgeDeviceQueue: () => desk.queue.nudge() });
  desk.mayStart.value = false;
  for (const words of ['One', 'Two', 'Three']) phone(desk, words);
  desk.queue.start();
  await until('The person is told', () => desk.notices.length > 0);
  await steer(desk, true);
  await until('All three messages are in the chat', async () => (await questions(desk)).length === 3);
  assert.deepEqual(await questions(desk), ['One', 'Two', 'Three']);
  phone(desk, 'Four');
  await until(
    'The fourth one waits',
    () => desk.queue.handlers['deviceQueue:waiting']().conversations[0]?.auto === false,
  );
  assert.equal((await questions(desk)).length, 3);
});

test('a conversation that is closed again keeps what has not gone yet', async t => {
  const desk = await startDesk(t);
  const { core, queue } = desk;
  desk.mayStart.value = false;
  for (const words of ['One', 'Two']) phone(desk, words);
  queue.start();
  await until('The person is told', () => desk.notices.length > 0);
  core.runs.pace();
  await steer(desk, true);
  await until('The first message is in the chat', async () => (await questions(desk)).length === 1);
  await steer(desk, false);
  core.runs.play(JSON.parse(core.requests(runRoutes.create).at(-1)!.text).runId);
  queue.nudge();
  await until('The second one waits', () => queue.handlers['deviceQueue:waiting']().conversations[0]?.auto === false);
  assert.deepEqual(await questions(desk), ['One']);
});

test('what waits in the same chat for another computer of the person is left to that', async t => {
  const desk = await startDesk(t);
  const { core, queue } = desk;
  const laptop = `device_node_${'c'.repeat(32)}`;
  phone(desk, 'For the laptop', laptop);
  phone(desk, 'For here');
  queue.start();
  await until('The message is in the chat', async () => (await questions(desk)).length > 0);
  core.runs.play(JSON.parse(core.requests(runRoutes.create).at(-1)!.text).runId);
  await steer(desk, true);
  phone(desk, 'And this');
  await until('The next one is there, too', async () => (await questions(desk)).length > 1);
  assert.deepEqual(await questions(desk), ['For here', 'And this']);
  assert.equal(core.deviceQueue.waitingFor(laptop).length, 1);
});

test('nothing is taken while others may not start work here, and it is said once', async t => {
  const desk = await startDesk(t);
  desk.mayStart.value = false;
  phone(desk);
  desk.queue.start();
  await until('The person is told', () => desk.notices.length > 0);
  desk.queue.nudge();
  await desk.core.requestTo(deviceBffRoutes.queueSummary, ({ path }) => path.includes('waitMs'));
  assert.deepEqual(desk.notices, ['From your iPhone: 1 message waiting for you to send']);
  assert.equal(desk.core.deviceQueue.waitingFor(nodeId).length, 1);
  desk.mayStart.value = true;
  desk.queue.forgetAutoSend();
  await until('The message is in the chat', async () => (await questions(desk)).length === 1);
});

test('what is forbidden at the last moment, or while Core still says that it may go, waits', async t => {
  const desk = await startDesk(t);
  const { core, queue, mayStart } = desk;
  const forbid = () => {
    mayStart.value = false;
    queue.forgetAutoSend();
  };
  const waits = () => until('It waits', () => queue.handlers['deviceQueue:waiting']().conversations[0]?.auto === false);
  const read = Promise.withResolvers<void>();
  core.steer(conversationRoutes.metadata, { until: read.promise, times: 1 });
  phone(desk);
  queue.start();
  await core.requestTo(conversationRoutes.metadata);
  forbid();
  read.resolve();
  await waits();

  const allowed = Promise.withResolvers<boolean>();
  mayStart.value = allowed.promise;
  queue.forgetAutoSend();
  const listed = core.requests(conversationRoutes.deviceQueue).length;
  await new Promise(done => setTimeout(done, 500));
  forbid();
  allowed.resolve(true);
  await until('It is looked at again', () => core.requests(conversationRoutes.deviceQueue).length > listed);
  await waits();
  assert.deepEqual(core.requests(deviceQueueClaim), []);
});

test('Core fails after the claim: the same run is asked for until it is there', async t => {
  const desk = await startDesk(t);
  const refused = { ok: false, error: { code: 'core_busy', message: 'Core is busy.' } };
  desk.core.steer(runRoutes.create, { status: 503, body: refused, times: 1 });
  phone(desk);
  desk.queue.start();
  await until('The message is in the chat', async () => (await questions(desk)).length === 1);
  const asked = desk.core.requests(runRoutes.create).map(({ text }) => JSON.parse(text).runId);
  assert.equal(asked.length, 2);
  assert.equal(new Set(asked).size, 1);
});

test('killed between claim and send, the next start sends it; killed before the answer, it comes back', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const { store, open } = openTestStore(t);
  const killed = await startDesk(t, { core, store });
  const { conversationId } = killed;
  core.steer(runRoutes.create, { until: new Promise(() => {}), times: 1 });
  phone(killed, 'Sent late');
  killed.queue.start();
  await core.requestTo(runRoutes.create);
  const next = { ...(await startDesk(t, { core, store: open().store })), conversationId };
  next.queue.start();
  await until('The message is in the chat', async () => (await questions(next)).length === 1);
  assert.deepEqual(await questions(next), ['Sent late']);
  await until('Nothing is left unsent', () => next.chat.unsent.messages().length === 0);
  next.queue.stop();

  // Core hands the text over, and the answer never comes.
  const stores = openTestStore(t);
  const torn = { ...(await startDesk(t, { core, store: stores.store })), conversationId };
  core.steer(deviceQueueClaim, { lose: 'late', times: 1 });
  const { queueId } = phone(torn, 'Lost');
  torn.queue.start();
  await core.requestTo(deviceQueueClaim, ({ path }) => path.includes(queueId));
  await until('Core has handed the message over', () => core.deviceQueue.waitingFor(nodeId).length === 0);
  const last = { ...(await startDesk(t, { core, store: stores.open().store })), conversationId };
  last.queue.start();
  await until('The person is told', () => last.notices.length > 0);
  assert.deepEqual(last.notices, ['A message from your iPhone could not be sent on this computer']);
  assert.equal((await questions(last)).length, 1);
  // Its text was listed before: it is in the field of its chat.
  const left = (await last.handlers['conversation:loadMessages'](null, conversationId)).at(-1);
  assert.deepEqual([left?.status, left?.content], ['unsent', 'Lost']);
});

test('a message whose claim was not answered is in its chat again with its files, and the window looks there', async t => {
  const desk = await startDesk(t);
  const { core, conversationId } = desk;
  core.steer(deviceQueueClaim, { lose: 'cut', times: 1 });
  const picture = { attachmentId: `assistant_attachment_${'a'.repeat(32)}`, fileName: 'tunnel.png' };
  core.deviceQueue.add({ conversationId, nodeId, userText: 'From the tunnel', attachments: [picture] });
  desk.queue.start();
  await until('The window is told', () =>
    desk.told.some(([, payload]) => 'sent' in payload && desk.chat.unsent.messages().length > 0),
  );
  const [left] = await desk.handlers['conversation:loadMessages'](null, desk.conversationId);
  assert.deepEqual([left?.status, left?.content], ['unsent', 'From the tunnel']);
  assert.match(JSON.stringify(left?.['attachments']), /tunnel\.png/);
  assert.deepEqual(desk.core.requests(runRoutes.create), []);
});

test('a message that Core still has after a refused claim is not told as failed', async t => {
  const desk = await startDesk(t);
  const refusal = { ok: false, error: { code: 'vesk_scope_not_found', message: 'There is no such conversation.' } };
  desk.core.steer(deviceQueueClaim, { status: 404, body: refusal, times: 1 });
  desk.core.steer(deviceQueueClaim, { drop: true, times: 1 });
  phone(desk);
  desk.queue.start();
  for (const times of [1, 2]) {
    await until('It is claimed', () => desk.core.requests(deviceQueueClaim).length === times);
    await desk.queue.handlers['deviceQueue:list'](null, desk.conversationId);
    desk.queue.nudge();
  }
  await until('The message is in the chat', async () => (await questions(desk)).length === 1);
  assert.deepEqual([desk.notices, desk.chat.unsent.messages()], [[], []]);
});

test('what is claimed while somebody else signs in waits for whom it belongs to', async t => {
  const desk = await startDesk(t);
  const { core } = desk;
  const late = Promise.withResolvers<void>();
  core.steer(deviceQueueClaim, { until: late.promise, times: 1 });
  phone(desk, 'For Mia');
  desk.queue.start();
  await core.requestTo(deviceQueueClaim);
  await desk.signIn(core.people.admin);
  core.forgetRequests();
  late.resolve();
  await until('Core has handed the message over', () => core.deviceQueue.waitingFor(nodeId).length === 0);
  // Whatever would go now, goes before this is answered.
  for (const _ of [1, 2, 3]) await desk.queue.handlers['deviceQueue:list'](null, desk.conversationId);
  assert.deepEqual([core.requests(runRoutes.create), desk.chat.unsent.messages()], [[], []]);
  Object.assign(desk, { desktop: await desk.signIn() });
  desk.queue.nudge();
  await until('The message is in the chat', async () => (await questions(desk)).length === 1);
  assert.deepEqual(await questions(desk), ['For Mia']);
});

test('what is on its way while the session is renewed arrives all the same', async t => {
  const desk = await startDesk(t);
  const { core, lifetime, handlers, conversationId } = desk;
  const busy = { ok: false, error: { code: 'core_busy', message: 'Core is busy.' } };
  core.steer(runRoutes.create, { status: 503, body: busy, times: 1 });
  const { queueId: clientMessageId } = phone(desk);
  desk.queue.start();
  await core.requestTo(runRoutes.create);
  const asked = { clientMessageId, isUnderWay: true };
  const shown = handlers['chat:send'](null, '', conversationId, [], asked);
  lifetime.generation += 1;
  assert.deepEqual(await shown, { success: false, isOpen: true }, 'it is not for the field');
  await until('The message is in the chat', async () => (await questions(desk)).length === 1);
  assert.deepEqual(await questions(desk), ['From the train']);
});

test('what was written before a question is no answer to it: it comes back to the field of its chat', async t => {
  const desk = await startDesk(t);
  const { core, handlers, conversationId } = desk;
  const claimed = Promise.withResolvers<void>();
  core.steer(deviceQueueClaim, { until: claimed.promise, times: 1 });
  phone(desk);
  desk.queue.start();
  await core.requestTo(deviceQueueClaim);
  await handlers['chat:send'](null, '/question', conversationId, [], {});
  await desk.heard('chat:turnLive', ({ waitingUser }) => Boolean(waitingUser));
  claimed.resolve();
  await until('The person is told', () => desk.notices.length > 0);
  assert.deepEqual(await questions(desk), ['/question']);
  const left = (await handlers['conversation:loadMessages'](null, conversationId)).at(-1);
  assert.deepEqual([left?.status, left?.content], ['unsent', 'From the train']);
});

test('a chat that was closed to other devices stays closed when a start from elsewhere is told again', async t => {
  const desk = await startDesk(t);
  const { conversationId } = desk;
  const switchOf = (changedAt: string | null) => {
    const of = { conversationId, nodeId: deviceNodeIdForDeviceId('b'.repeat(64)), deviceSwitch: true, generation: 1 };
    return { ...of, enabled: false, effective: false, changedAt };
  };
  const claim = async (changedAt: string | null) => {
    desk.core.steer(remoteControlRoutes.list, { body: { ok: true, threads: [switchOf(changedAt)] }, times: 1 });
    await desk.queue.claimRemoteStart(conversationId);
    return desk.core.requests(remoteControlRoutes.change).length;
  };
  assert.equal(await claim(new Date().toISOString()), 0);
  assert.equal(await claim(null), 1);
});

test('what the window claims is sent here, and whoever sends it as well gets the same run', async t => {
  const desk = await startDesk(t);
  const { handlers } = desk.queue;
  const { queueId } = phone(desk);
  const answer = await handlers['deviceQueue:claim'](null, desk.conversationId, queueId);
  assert.ok(answer.ok);
  const { clientMessageId, userText } = answer.item;
  const options = { clientMessageId, isUnderWay: true };
  const shown = await desk.handlers['chat:send'](null, userText, desk.conversationId, [], options);
  assert.equal(shown.success, true);
  assert.deepEqual(await questions(desk), ['From the train']);
  const again = await handlers['deviceQueue:claim'](null, desk.conversationId, queueId);
  assert.equal(!again.ok && again.code, 'conversation_busy');
});
