import assert from 'node:assert/strict';
import test from 'node:test';
import { context, DIGEST, hex } from '../../../core-adapter/projects/testing/coreProjects.ts';
import { settle } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { madeUpSignIn, madeUpState } from '../../testing/madeUp.ts';

const commandId = hex('command');
const productContext = { ...context, sessionGeneration: 1 };

test('a plan that was made anew is not applied in place of the one that was shown', async () => {
  const { api, answers, asked } = createFakeApi({
    'app:getState': () => madeUpState(true),
    'auth:getUser': () => ({ ...madeUpSignIn('Lena'), productContext, token: '' }) as never,
  });
  Object.assign(globalThis, { veskbrell: api, addEventListener() {} });
  const { session } = await import('../../state/stores.ts');
  const { decidePlan, readPlan } = await import('./decidePlan.ts');
  session.start();
  await settle();

  let digit = '1';
  const hydrate = () => {
    const planId = hex('command_plan', digit);
    const ids = { commandId, planId, authorizationVersion: 1 };
    return {
      command: { ...ids, ...context, domain: 'assistant', generation: 1, fence: 1, latestEventSeq: 0 },
      plan: { ...ids, planDigest: digit.repeat(64), confirmationChallenge: DIGEST, operations: [] },
      receipt: null,
      actionReceipts: [],
      events: [],
    };
  };
  answers['core:commandBusRequest'] = path => {
    if (path.endsWith('/hydrate')) return { success: true, payload: { ok: true, hydrate: hydrate() } };
    return { success: false, status: 409, payload: { error: { code: 'command_plan_replaced' } } };
  };
  const shown = await readPlan(commandId);
  digit = '2';
  const end = await decidePlan(shown, true);
  const [, , sent] = asked.find(([, path]) => String(path).endsWith('/confirm')) ?? [];
  assert.equal((sent as { body: { planId: string } }).body.planId, hex('command_plan', '1'));
  assert.equal(typeof end === 'string' ? end : end.code, 'plan_changed');
});
