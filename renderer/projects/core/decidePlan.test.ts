import assert from 'node:assert/strict';
import test from 'node:test';
import {
  context,
  DIGEST,
  hex,
  projectId,
  hydrate as projectOf,
} from '../../../core-adapter/projects/testing/coreProjects.ts';
import { until } from '../../../shared/testing/until.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { madeUpConversation, madeUpSignIn, madeUpState } from '../../testing/madeUp.ts';

const commandId = hex('command');
const productContext = { ...context, sessionGeneration: 1 };
let digit = '1';
let lifecycle = 'awaiting_confirmation';

const hydrate = () => {
  const planId = hex('command_plan', digit);
  const ids = { commandId, planId, authorizationVersion: 1 };
  return {
    command: { ...ids, ...context, domain: 'assistant', generation: 1, fence: 1, latestEventSeq: 0, lifecycle },
    plan: { ...ids, planDigest: digit.repeat(64), confirmationChallenge: DIGEST, operations: [] },
    receipt: null,
    actionReceipts: [],
    events: [],
  };
};
const changeset = { projectId, changesetId: 'one', commandId, lifecycle: 'awaiting_confirmation' };
const { api, asked, emit } = createFakeApi({
  'app:getState': () => madeUpState(true),
  'auth:getUser': () => ({ ...madeUpSignIn('Lena'), productContext, token: '' }) as never,
  'conversation:list': () => [madeUpConversation('c', { projectId })],
  'project:list': () => [{ id: projectId, label: 'Garden' } as never],
  'project:request': () => ({ success: true, payload: projectOf({ changesets: [changeset] }) }),
  'core:commandBusRequest'(path) {
    if (path.endsWith('/hydrate')) return { success: true, payload: { ok: true, hydrate: hydrate() } };
    return { success: false, status: 409, payload: { error: { code: 'command_plan_replaced' } } };
  },
});
Object.assign(globalThis, { veskbrell: api, addEventListener() {} });
const { conversations, session } = await import('../../state/stores.ts');
const { asks } = await import('../../page/asks.ts');
const { decidePlan, readPlan } = await import('./decidePlan.ts');
session.start();
await until('Somebody is signed in', () => session.get().phase === 'signedIn');

const confirmed = () => {
  const [, , sent] = asked.findLast(([, path]) => String(path).endsWith('/confirm')) ?? [];
  return (sent as { body: { planId: string } }).body.planId;
};

test('a plan that was made anew is not applied in place of the one that was shown', async () => {
  const shown = await readPlan(commandId);
  digit = '2';
  const end = await decidePlan(shown, true);
  assert.equal(confirmed(), hex('command_plan', '1'));
  assert.equal(typeof end === 'string' ? end : end.code, 'plan_changed');
});

test('a card stands for its plan until the person heard of another, and says so when somebody decided before', async () => {
  await import('../planAsks.ts');
  await conversations.load();
  const reads = () => asked.filter(([, path]) => String(path).endsWith('/hydrate')).length;
  const card = () => asks.get().list[0];
  await until('The plan is asked about', () => card()?.choices.length === 2);
  digit = '3';
  const before = reads();
  emit('chat:terminal', { sessionId: 'c' } as never);
  await until('The project was looked into again', () => reads() > before);
  const old = card()!;
  assert.equal((await old.choices[0]!.run())?.code, 'plan_changed');
  assert.equal(confirmed(), hex('command_plan', '2'));
  await until('The new plan is asked about', () => card() !== old);
  assert.equal((await card()!.choices[0]!.run())?.code, 'command_plan_replaced');
  assert.equal(confirmed(), hex('command_plan', '3'));

  lifecycle = 'succeeded';
  assert.equal((await card()!.choices[1]!.run())?.success, false);
  assert.equal(card(), undefined);
});
