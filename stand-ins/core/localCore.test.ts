import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { AssistantRunV1 } from '../../core-contracts/assistant-run/answers.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import { createLocalCore } from './localCore.ts';
import { createTestDesktop } from './testDesktop.ts';

const { create, hydrate, list, messages, metadata } = conversationRoutes;

test('a restart remembers who is signed in and what was said', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'local-core-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const first = await createLocalCore({ folder });
  const before = createTestDesktop(first);
  await before.login();
  await before.register();
  const { conversation } = (
    await before.ask(create, create.path(), { body: { conversationId: 'conversation-1', title: ' Mine ' } })
  ).body;
  assert.deepEqual([conversation.title, conversation.metadata.version], ['Mine', 1]);
  first.conversations.putMessage('conversation-1', {
    messageId: 'm1',
    runId: 'r1',
    role: 'user',
    content: 'Hello',
    createdAt: conversation.createdAt,
  });
  await first.close();

  const second = await createLocalCore({ folder });
  t.after(second.close);
  assert.deepEqual(second.people, first.people);
  const after = createTestDesktop(second);
  after.token = before.token;
  const newest = (await after.ask(list, list.path({ limit: 100 }))).body.conversations[0];
  assert.deepEqual([newest.conversationId, newest.messageCount], ['conversation-1', 1]);
  assert.equal(second.devices.of(second.people.user.userId)[0]?.deviceId, before.deviceId);
});

test('a long conversation comes page by page, each message with its run', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const all = core.conversations.of(core.people.user.userId);
  assert.equal(all.length, 120);
  const { conversationId } = all.find(one => one.messageCount === 2_000)!;
  let { body } = await desktop.ask(hydrate, hydrate.path({ conversationId, messageLimit: 50 }));
  const seen: number[] = [];
  for (;;) {
    const runs = new Map(body.runs.map((run: AssistantRunV1) => [run.runId, AssistantRunV1(run)]));
    for (const message of body.messages) {
      const run = runs.get(message.runId) as AssistantRunV1;
      assert.equal(message.messageId, message.role === 'user' ? run.clientMessageId : run.assistantMessageId);
    }
    seen.unshift(...body.messages.map((one: { conversationSeq: number }) => one.conversationSeq));
    if (!body.hasMoreMessages) break;
    const { beforeConversationSeq } = body;
    body = (await desktop.ask(messages, messages.path({ conversationId, beforeConversationSeq, limit: 50 }))).body;
  }
  assert.deepEqual(
    seen,
    Array.from({ length: 2_000 }, (_, at) => at + 1),
  );

  const rename = (expectedVersion: number) =>
    desktop.ask(metadata, metadata.path({ conversationId }), {
      method: 'PATCH',
      body: { title: 'New', expectedVersion },
    });
  assert.equal((await rename(1)).body.conversation.version, 2);
  assert.equal((await rename(1)).status, 409);
});

test('a test decides what a route answers, when, and how much of it', async t => {
  const clock = new TestClock();
  const core = await createLocalCore({ clock });
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const ask = () => desktop.ask(list, list.path());

  core.steer(list, { status: 503, body: '<html>', headers: { 'retry-after': '7' }, times: 1 });
  const forced = await ask();
  assert.deepEqual([forced.status, forced.body, forced.headers.get('retry-after')], [503, '<html>', '7']);

  const undo = core.steer(list, { delayMs: 5_000 });
  const slow = ask();
  await core.requestTo(list, request => request.status === null);
  await clock.advance(5_000);
  assert.equal((await slow).status, 200);
  undo();

  core.steer(list, { cutAfterBytes: 100, times: 1 });
  await assert.rejects(ask());
  assert.equal(await core.requests(list).at(-1)?.end, 'cut');

  core.revoke(desktop.token, 'auth_jwt_expired');
  assert.equal((await ask()).body.error.code, 'auth_jwt_expired');
  assert.deepEqual(
    core.requests(list).map(one => [one.status, one.at - clock.now()]),
    [
      [503, -5_000],
      [200, -5_000],
      [200, 0],
      [401, 0],
    ],
  );
});

test('what was asked for is done although its answer is lost, and a slow line is uneven', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const first = async () => (await desktop.ask(list, list.path())).body.conversations[0];
  const { conversationId } = await first();
  for (const [at, lose] of (['cut', 'error', 'late'] as const).entries()) {
    const title = `Lost ${lose}`;
    core.steerAll({ lose, when: ({ method }) => method === 'PATCH', times: 1 });
    const answer = desktop.ask(metadata, metadata.path({ conversationId }), {
      method: 'PATCH',
      body: { title, expectedVersion: at + 1 },
      signal: AbortSignal.timeout(lose === 'late' ? 500 : 60_000),
    });
    if (lose === 'error') assert.equal((await answer).status, 503);
    else await assert.rejects(answer);
    assert.equal((await first()).title, title);
  }
  core.slowDown({ fromMs: 20, toMs: 400 });
  const ended: number[] = [];
  await Promise.all([0, 1, 2, 3].map(one => first().then(() => ended.push(one))));
  assert.notDeepEqual(ended, [0, 1, 2, 3], 'answers overtake each other');
});
