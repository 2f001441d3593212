// What was asked under one account never reaches the window of the next, however late it comes.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import type { AnyRoute } from '../../core-contracts/routes.ts';
import { runGatewayRoutes, runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import { settle } from '../../shared/testClock.ts';
import { startTestChat, type TestChat } from './testing/testChat.ts';

const CHANGED = /^Authentication changed\. (?:Please retry|Retry in the current session)\.$/;
const moment = () => new Promise(resolve => setTimeout(resolve, 60));

const asks: [string, AnyRoute, (hub: TestChat, runId: string) => unknown][] = [
  ['history', conversationRoutes.hydrate, ({ handlers }) => handlers['conversation:loadMessages'](null, 'c')],
  ['list', conversationRoutes.list, ({ handlers }) => handlers['conversation:list']()],
  ['one conversation', conversationRoutes.metadata, ({ handlers }) => handlers['conversation:get'](null, 'c')],
  ['a new conversation', conversationRoutes.create, ({ handlers }) => handlers['conversation:create'](null, 'x', null)],
  ['a run', runRoutes.get, ({ handlers }, runId) => handlers['run:get'](null, runId)],
  ['events', runRoutes.events, ({ handlers }, runId) => handlers['run:listEvents'](null, runId, {})],
  ['text', runRoutes.textSegments, ({ handlers }, runId) => handlers['run:textSegmentsRead'](null, runId, null)],
  ['artifacts', runGatewayRoutes.artifacts, ({ handlers }, runId) => handlers['run:listArtifacts'](null, runId)],
  ['tasks', agentTaskRoutes.backgroundTasks, ({ handlers }) => handlers['core:backgroundTasksList'](null, 'c')],
];

test('answers that come after the switch are nobody’s', async t => {
  const hub = await startTestChat(t);
  hub.core.runs.pace(0);
  const { runId = '' } = await hub.handlers['chat:send'](null, 'Hello', 'c', [], {});
  await hub.core.requestTo(runRoutes.stream);
  for (const [name, route, ask] of asks) {
    await hub.signIn();
    const release = Promise.withResolvers<void>();
    hub.core.forgetRequests();
    const undo = hub.core.steer(route, { until: release.promise });
    const asked = Promise.resolve(ask(hub, runId)).catch(error => ({ success: false, error: error.message }));
    await hub.core.requestTo(route);
    await hub.signIn(hub.core.people.admin);
    hub.told.length = 0;
    release.resolve();
    const { success, error } = (await asked) as { success: boolean; error: string };
    undo();
    assert.equal(success, false, name);
    assert.match(error, CHANGED, name);
    await moment();
    assert.deepEqual(hub.told, [], name);
  }
});

test('a run that is followed falls silent with its account, and with its conversation', async t => {
  const hub = await startTestChat(t);
  hub.core.runs.pace(0);
  for (const end of ['switch', 'delete'] as const) {
    const sessionId = `c-${end}`;
    const { runId = '' } = await hub.handlers['chat:send'](null, 'Hello', sessionId, [], {});
    const line = await hub.core.requestTo(runRoutes.stream, ({ path }) => path.includes(runId));
    hub.core.runs.play(runId, 12);
    await hub.heard('chat:textSegments', one => one.runId === runId);
    if (end === 'switch') await hub.signIn(hub.core.people.admin);
    else await hub.handlers['conversation:delete'](null, sessionId);
    const isLost = hub.on('chat:error').some(one => one.runId === runId && one.lost);
    assert.equal(isLost, end === 'switch', 'a page that still shows it reads it again');
    hub.told.length = 0;
    hub.core.runs.play(runId);
    await line.end;
    await moment();
    assert.deepEqual(hub.told, []);
    assert.equal(hub.chat.held.find(sessionId), null);
    await hub.signIn();
  }
});

test('a run that Core creates after the switch is stopped in the name of whoever began it', async t => {
  const hub = await startTestChat(t);
  const release = Promise.withResolvers<void>();
  hub.core.steer(runRoutes.create, { until: release.promise, times: 1 });
  const sent = hub.handlers['chat:send'](null, 'Hello', 'c', [], { clientMessageId: 'm' });
  const { text } = await hub.core.requestTo(runRoutes.create);
  await hub.signIn(hub.core.people.admin);
  release.resolve();
  const { success, wasStopped, error = '' } = await sent;
  assert.deepEqual([success, wasStopped], [false, true]);
  // A later page of theirs finds the question in its chat.
  const asked = { clientMessageId: 'm', isUnderWay: true };
  assert.deepEqual(await hub.handlers['chat:send'](null, 'Hello', 'c', [], asked), { success: false, isOpen: true });
  assert.match(error, CHANGED);
  const { runId } = JSON.parse(text);
  const { body } = await hub.desktop.ask(runRoutes.get, runRoutes.get.path({ runId }));
  assert.equal(body.run.status, 'cancelled');
  await settle();
  assert.deepEqual(hub.told, []);
});
