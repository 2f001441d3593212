import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LiveConsentNews } from '../../window-contract/requests/permissions.ts';
import type { StreamListener } from '../shared/core-requests/followedStream.ts';
import { createLiveConsents } from './liveConsents.ts';

function setUp({ confirmed = true as boolean | null, data = {} as object } = {}) {
  const streams = new Map<string, StreamListener>();
  const told: LiveConsentNews[] = [];
  const sent: unknown[] = [];
  const consents = createLiveConsents({
    follow(path, listener) {
      streams.set(path, listener);
      return () => void streams.delete(path);
    },
    async request(method, path, body) {
      sent.push([method, path, body]);
      return { ok: true, status: 200, data };
    },
    tell: news => void told.push(news),
    confirmHighRisk: async () => confirmed,
  });
  const say = (facts: object) =>
    [...streams.values()][0]?.onMessage({
      ...{ type: 'vesk_live_preview.guidance_event', guidanceId: 'g', requiresConsent: true, message: 'Look' },
      ...{ consentKinds: ['camera'], ...facts },
    });
  return { consents, streams, told, sent, say };
}
const event = (type: string) => ({ runId: 'r', type });

test('a question is told while its run goes on, and answered once', async () => {
  const { consents, streams, told, sent, say } = setUp();
  consents.observeRunEvent('c', event('run_created'));
  consents.observeRunEvent('c', event('run_progress_step'));
  assert.deepEqual([...streams.keys()], ['/api/live-surface/stream?conversationId=c']);
  say({ requiresConsent: false });
  assert.equal(told.length, 0);
  say({});
  assert.deepEqual(told.at(-1)?.question, { words: 'Look', kinds: ['camera'], since: 0 });
  assert.equal(consents.waiting().length, 1);
  assert.deepEqual(await consents.decide('g', true), { success: true });
  const body = { eventId: 'g', guidanceId: 'g', decision: 'granted' };
  assert.deepEqual(sent, [['POST', '/api/permission/decide', body]]);
  assert.equal((await consents.decide('g', true)).success, false);
  say({ guidanceId: 'h' });
  consents.observeRunEvent('c', event('run_succeeded'));
  assert.deepEqual(told.at(-1), { guidanceId: 'h', chat: 'c', question: null });
  assert.equal(streams.size, 0);
});

test('what is risky needs the box of the system, and Core has the last word', async () => {
  const risky = { consentKinds: ['high_risk_automation'] };
  const cases: [Parameters<typeof setUp>[0], boolean, string | undefined][] = [
    [{ confirmed: true }, true, 'granted'],
    [{ confirmed: false }, true, 'denied'],
    [{ confirmed: null }, false, undefined],
    [{ data: { decision: { decision: 'payment_blocked', reason: 'No payments' } } }, false, 'granted'],
  ];
  for (const [options, isDone, decision] of cases) {
    const { consents, sent, say } = setUp(options);
    consents.observeRunEvent('c', event('run_created'));
    say(risky);
    assert.equal((await consents.decide('g', true)).success, isDone, JSON.stringify(options));
    assert.equal((sent[0] as { decision?: string }[] | undefined)?.[2]?.decision, decision, JSON.stringify(options));
  }
});

test('where Core has no live sessions, nobody asks again', () => {
  const { consents, streams } = setUp();
  consents.observeRunEvent('c', event('run_created'));
  [...streams.values()][0]?.onRefused({ status: 404, code: null });
  consents.observeRunEvent('d', event('run_created'));
  assert.equal(streams.size, 0);
  consents.sessionEnded();
  consents.observeRunEvent('d', event('run_created'));
  assert.equal(streams.size, 1);
});
