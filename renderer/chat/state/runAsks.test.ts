import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ASSISTANT_RUN_BROWSER_BINDING_CARD_KIND,
  ASSISTANT_RUN_BROWSER_PLANE_CHOICES,
} from '../../../core-contracts/run-step-facts/browser/browserPlane.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import type { Ask } from '../../page/slots.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createRunAsks } from './runAsks.ts';

const runId = 'run-1';
const path = runRoutes.browserPlane.path({ runId });
const payload = {
  stepId: 'run.browser_plane',
  phase: 'agent',
  status: 'completed',
  safeCode: 'run_browser_plane',
  plane: 'cloud',
  reasonCode: 'login_needs_desktop',
  bindingCard: {
    kind: ASSISTANT_RUN_BROWSER_BINDING_CARD_KIND,
    options: ASSISTANT_RUN_BROWSER_PLANE_CHOICES,
    decisionPath: path,
  },
};

test('where to sign in is answered once, by whichever device was first', async () => {
  const [own, other] = ASSISTANT_RUN_BROWSER_PLANE_CHOICES;
  for (const first of [null, own, other]) {
    const choice = first && { choice: first, decidedAt: '2026-03-02T14:05:00Z', runId };
    const fake = createFakeApi({
      'core:localRunnerRelayRequest': () => ({ success: true, payload: { ok: true, runId, plane: null, choice } }),
    });
    const shown = new Map<string, Ask>();
    createRunAsks({
      api: fake.api,
      asks: { put: one => void shown.set(one.id, one), drop: id => void shown.delete(id) },
      browser: { handOff: async () => false, handBack: async () => null },
      saidIn: () => '',
    }).start();
    const wait = {
      reason: 'browser_takeover',
      since: '2026-03-02T14:00:00Z',
      localizedDetail: null,
      attachmentIds: [],
    };
    const tell = (events: object[]) =>
      fake.emit('runtime:run', { sessionId: 'c', runId, run: { pending: true, events } } as never);
    const ask = () => shown.get(`run:${runId}`)!;
    tell([{ seq: 1, payload }]);
    assert.equal(ask().choices.length, 2, 'whether or not the run says that it waits');
    tell([{ seq: 2, payload: { ...payload, choice: 'bind_desktop' } }]);
    assert.equal(shown.size, 0);
    fake.emit('chat:turnLive', { sessionId: 'c', runId, waitingUser: wait } as never);
    tell([{ seq: 3, payload }]);
    assert.equal(ask().choices.length, 2);
    // Who chose the other one must not believe that it counts.
    assert.equal((await ask().choices[0]!.run()) === null, first !== other);
    const asked = fake.asked.filter(([channel]) => channel === 'core:localRunnerRelayRequest');
    assert.equal(asked.length, choice ? 1 : 2, JSON.stringify(asked));
    assert.equal(ask().choices.length, choice ? 0 : 2);
  }
});

test('a question that the answer holds is not said twice, even where the answer is known after it', () => {
  const fake = createFakeApi();
  const words = 'For how many people?';
  let said = '';
  let shown: Ask | undefined;
  createRunAsks({
    api: fake.api,
    asks: { put: one => void (shown = one), drop() {} },
    browser: { handOff: async () => false, handBack: async () => null },
    saidIn: () => said,
  }).start();
  const wait = { reason: 'clarification', since: '2026-03-02T14:00:00Z', attachmentIds: [] };
  const localizedDetail = { zh: '几个人？', en: words };
  fake.emit('chat:turnLive', { sessionId: 'c', runId, waitingUser: { ...wait, localizedDetail } } as never);
  assert.equal(shown?.isInAnswer, false);
  said = words;
  fake.emit('runtime:run', { sessionId: 'c', runId, run: { pending: true, events: [] } } as never);
  assert.equal(shown?.isInAnswer, true);
});
