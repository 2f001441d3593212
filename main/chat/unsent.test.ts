import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { MESSAGE_PAGE } from '../../core-contracts/conversations/values.ts';
import { agentAreaRoutes } from '../../core-contracts/knowledge/agentRoutes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { openTestStore } from '../account/testing/openTestStore.ts';
import type { PrepareAttachments } from '../attachments/sendAttachments.ts';
import { VeskConversationScopes } from '../shared/core-requests/conversationScopes.ts';
import { startTestChat } from './testing/testChat.ts';
import { createUnsentMessages } from './unsent.ts';

test('a message that was on its way when the process was killed is sent by the next one, and arrives once', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const { store, open } = openTestStore(t);
  const killed = await startTestChat(t, { core, store });
  const { id } = (await killed.handlers['conversation:create'](null, '', null)) as { id: string };
  core.steer(runRoutes.create, { until: new Promise(() => {}), times: 1 });
  const folder = { id: 'dir', type: 'folder', name: 'docs', rootPath: '/home/me/docs', entryCount: 3 };
  const options = { clientMessageId: 'm', permissionMode: 'ask' };
  void killed.handlers['chat:send'](null, 'Hello', id, [folder], options);
  await core.requestTo(runRoutes.create);

  const refused = { ok: false, error: { code: 'core_busy', message: 'Core is busy.' } };
  core.steer(runRoutes.create, { status: 503, body: refused, times: 2 });
  const clock = new TestClock();
  const next = await startTestChat(t, { core, store: open().store, clock });
  // Whoever opens the conversation sees it, and hears what becomes of it.
  const shown = await next.handlers['conversation:loadMessages'](null, id);
  const answer = next.handlers['chat:send'](null, 'Hello', id, [], { clientMessageId: 'm' });
  const isAskedAgain = () => core.requests(runRoutes.create).length >= 4;
  await until('Core is asked for the run a fourth time', isAskedAgain, () => clock.advance(500));
  assert.equal((await answer).success, true);
  assert.ok(Array.isArray(shown));
  assert.deepEqual(
    shown.map(one => [one.id, one.content, one.status]),
    [['m', 'Hello', 'unsent']],
  );
  const [first, ...later] = core.requests(runRoutes.create).map(({ text }) => text);
  assert.deepEqual(new Set(later), new Set([first]), 'the same run each time');
  assert.match(first!, /docs.*"permissionMode":"ask"/);
  assert.deepEqual(next.chat.unsent.messages(), []);
});

test('a message that is given up at the end of the process is not given back: the next one sends it', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const { store, open } = openTestStore(t);
  const registered = Promise.withResolvers<void>();
  const prepareAttachments: PrepareAttachments = async ({ content: userText }) => {
    await registered.promise;
    return { userText, attachments: [], refs: [], newlyRegisteredRefs: [] };
  };
  const ending = await startTestChat(t, { core, store, prepareAttachments });
  const { id } = (await ending.handlers['conversation:create'](null, '', null)) as { id: string };
  let isGivenBack = false;
  const answer = ending.handlers['chat:send'](null, 'Hello', id, [], { clientMessageId: 'm' });
  void answer.then(() => void (isGivenBack = true));
  ending.chat.stop();
  registered.resolve();
  await settle();
  assert.deepEqual([isGivenBack, core.requests(runRoutes.create).length], [false, 0]);
  const next = await startTestChat(t, { core, store: open().store });
  const options = { clientMessageId: 'm', isUnderWay: true };
  assert.equal((await next.handlers['chat:send'](null, 'Hello', id, [], options)).success, true);
});

test('a page that was loaded anew hears what became of a message on its way, and nothing is sent in its place', async t => {
  const { core, handlers, desktop } = await startTestChat(t);
  const { id } = (await handlers['conversation:create'](null, '', null)) as { id: string };
  const file = { id: 'f', name: 'a.txt', type: 'file', mimeType: 'text/plain', size: 5, base64: 'aGVsbG8=' };
  const refused = { ok: false, error: { code: 'credits_used_up', message: 'No credits.' } };
  const isUnderWay = true;
  for (const [at, refusal] of [{ status: 402, body: refused }, {}].entries()) {
    const clientMessageId = `m${at}`;
    const answered = Promise.withResolvers<void>();
    t.after(() => answered.resolve());
    core.forgetRequests();
    core.steer(runRoutes.create, { until: answered.promise, ...refusal, times: 1 });
    const sent = handlers['chat:send'](null, 'Hello', id, [file], { clientMessageId, permissionMode: 'ask' });
    await core.requestTo(runRoutes.create);
    const shown = await handlers['conversation:loadMessages'](null, id);
    assert.ok(Array.isArray(shown));
    assert.deepEqual(
      shown.map(one => [one.id, one.status]),
      [[clientMessageId, 'unsent']],
    );
    // Before the page has asked for it.
    answered.resolve();
    const answer = await sent;
    assert.equal(answer.success, at === 1);
    const heard = await handlers['chat:send'](null, 'Hello', id, [], { clientMessageId, isUnderWay });
    assert.deepEqual([heard, core.requests(runRoutes.create).length], [answer, 1]);
  }
  // It arrives while what Core told of the chat is on its way: then it isn't there, and not unsent any more.
  const path = conversationRoutes.hydrate.path({ conversationId: id, messageLimit: MESSAGE_PAGE });
  const { body } = await desktop.ask(conversationRoutes.hydrate, path);
  const [answered, told] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  core.forgetRequests();
  core.steer(runRoutes.create, { until: answered.promise, times: 1 });
  core.steer(conversationRoutes.hydrate, { until: told.promise, body, times: 1 });
  const sent = handlers['chat:send'](null, 'Hello', id, [file], { clientMessageId: 'm2' });
  await core.requestTo(runRoutes.create);
  const reading = handlers['conversation:loadMessages'](null, id);
  await core.requestTo(conversationRoutes.hydrate);
  answered.resolve();
  await sent;
  told.resolve();
  const read = await reading;
  assert.ok(Array.isArray(read) && read.some(one => one.id === 'm2'));
  // Of one that nobody has sent yet the chat will tell.
  const open = await handlers['chat:send'](null, 'Hello', id, [], { clientMessageId: 'other', isUnderWay });
  assert.deepEqual([open, core.requests(runRoutes.create).length], [{ success: false, isOpen: true }, 1]);
});

test('the chat of a named agent outlives a restart, with what was on its way there, before anybody lists the agents', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const { store, open } = openTestStore(t);
  const scopes = new VeskConversationScopes();
  const killed = await startTestChat(t, { core, store, scopes });
  const headers = { Authorization: `Bearer ${killed.account.token}`, 'Content-Type': 'application/json' };
  const body = JSON.stringify({ name: 'Gardener' });
  const made = await fetch(core.bffUrl + agentAreaRoutes.list.path(), { method: 'POST', headers, body });
  const { agent } = (await made.json()) as { agent: { id: string; conversationId: string } };
  const { id: veskId, conversationId: id } = agent;
  scopes.register(id, veskId);
  core.steer(runRoutes.create, { until: new Promise(() => {}), times: 1 });
  void killed.handlers['chat:send'](null, 'Hello', id, [], { clientMessageId: 'm' });
  await core.requestTo(runRoutes.create);

  // Who doesn't know the agent hasn't learned that its chat is gone, and deletes nothing there.
  const stranger = await startTestChat(t, { core });
  await assert.rejects(async () => stranger.handlers['conversation:get'](null, id), /no such conversation/);
  await assert.rejects(async () => stranger.handlers['conversation:delete'](null, id), /no such conversation/);

  const next = await startTestChat(t, { core, store: open().store, scopes: new VeskConversationScopes() });
  assert.equal((await next.handlers['conversation:get'](null, id))?.id, id);
  const answer = await next.handlers['chat:send'](null, 'Hello', id, [], { clientMessageId: 'm' });
  assert.deepEqual([answer.success, next.chat.unsent.messages()], [true, []]);
  // Nor does the run there count as stopped.
  const { chat, account } = stranger;
  const target = { sessionId: id, runId: answer.runId!, clientMessageId: 'm', ownerKey: '' };
  const stop = () => chat.cancel.reconcileInFlightAssistantRun(chat.held.of(id), account.token, target);
  await assert.rejects(stop, /no such conversation/);
});

test('a draft is on the disk a second after it was written, a sent one at once, and belongs to its account', async t => {
  const { store, open } = openTestStore(t);
  const clock = new TestClock();
  const start = (of = store) => createUnsentMessages({ store: of, account: () => 'lena', clock });
  const draft = (text: string, sessionId = 'a') => ({ sessionId, text, onTheWay: [] });
  const unsent = start();
  unsent.keepDraft('lena', draft('Hel'));
  await clock.advance(500);
  unsent.keepDraft('lena', draft('Hello'));
  unsent.keepDraft('lena', draft('', 'b'));
  await clock.advance(500);
  const next = start(open().store);
  assert.deepEqual([next.drafts('lena'), next.drafts('bo')], [[draft('Hello')], []]);
  const sent = { ...draft('', 'c'), onTheWay: [{ id: 'message-1', text: 'Sent' }] };
  next.keepDraft('lena', sent);
  assert.deepEqual(start(open().store).drafts('lena').at(-1), sent, 'at once');
  const following = { ...sent, onTheWay: [{ id: 'message-2', text: 'Sent as the first one arrived' }] };
  next.keepDraft('lena', following);
  assert.deepEqual(start(open().store).drafts('lena').at(-1), following, 'at once, too');
  const waiting = { ...draft('Sent, and its chat is still being made', 'c'), sent: ['message-3'] };
  next.keepDraft('lena', waiting);
  assert.deepEqual(start(open().store).drafts('lena').at(-1), waiting, 'and while it waits');
  const leaving = { ...draft('', 'c'), onTheWay: [{ id: 'message-3', text: waiting.text }] };
  next.keepDraft('lena', leaving);
  assert.deepEqual(start(open().store).drafts('lena').at(-1), leaving, 'and once it has left');
  next.keepDraft('lena', draft('', 'c'));
  const chosen = { ...draft('Hello'), permissionMode: 'plan' };
  next.keepDraft('lena', chosen);
  assert.deepEqual(start(open().store).drafts('lena'), [chosen], 'and what it may do');
  // The bytes of a file are not written once more.
  const message = { sessionId: 'a', text: '', choices: {}, clientMessageId: 'm', runId: 'r', assistantMessageId: 'a' };
  const letGo = next.keep({ ...message, attachments: [{ base64: 'c2VjcmV0' }] });
  assert.deepEqual([next.messages().length, start(open().store).messages()], [1, []]);
  next.keep({ ...message, clientMessageId: 'of bo', attachments: [{ base64: 'c2VjcmV0' }] }, 'bo');
  letGo();
  assert.deepEqual(next.messages(), []);
  // At the end of the process nothing waits, not even what comes after it.
  next.keepDraft('lena', draft('Hello!'));
  next.close();
  next.keepDraft('lena', draft('For b', 'b'));
  assert.deepEqual(start(open().store).drafts('lena'), [draft('Hello!'), draft('For b', 'b')]);
});
