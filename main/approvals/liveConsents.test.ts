import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LiveConsentNews } from '../../window-contract/requests/permissions.ts';
import type { StreamListener } from '../shared/core-requests/followedStream.ts';
import { createLiveConsents } from './liveConsents.ts';

function setUp({ confirmed = true as boolean | null, data = {} as object, status = 200 } = {}) {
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
      return { ok: status === 200, status, data };
    },
    tell: news => void told.push(news),
    confirmHighRisk: async () => confirmed,
  });
  const say = (facts: object) =>
    [...streams.values()][0]?.onMessage({
      type: 'vesk_live_preview.guidance_event',
      guidanceId: 'g',
      requiresConsent: true,
      message: 'Look',
      consentKinds: ['camera'],
      ...facts,
    });
  return { consents, streams, told, sent, say };
}
const event = { runId: 'r' };

test('a question is told while its run goes on, and answered once', async () => {
  const { consents, streams, told, sent, say } = setUp();
  consents.observeRunEvent('c', event);
  consents.observeRunEvent('c', event);
  assert.deepEqual([...streams.keys()], ['/api/live-surface/stream?conversationId=c']);
  say({ requiresConsent: false });
  say({ guidanceId: undefined });
  assert.equal(told.length, 0);
  say({});
  assert.deepEqual(told.at(-1)?.question, { words: 'Look', kinds: ['camera'], since: 0 });
  assert.equal(consents.waiting().length, 1);
  assert.deepEqual(await consents.decide('g', true), { success: true });
  const body = { eventId: 'g', guidanceId: 'g', decision: 'granted' };
  assert.deepEqual(sent, [['POST', '/api/permission/decide', body]]);
  assert.equal((await consents.decide('g', true)).success, false);
  say({});
  assert.equal(consents.waiting().length, 0, 'a line that comes back tells it again');
  say({ guidanceId: 'h' });
  consents.runLeft('c', 'r');
  assert.deepEqual(told.at(-1), { guidanceId: 'h', chat: 'c', question: null });
  assert.equal(streams.size, 0);
});

test('a question has one answer, wherever it was given', async () => {
  const { consents, sent, told, say } = setUp();
  consents.observeRunEvent('c', event);
  say({});
  const outcomes = await Promise.all([true, true, false].map(isAllowed => consents.decide('g', isAllowed)));
  assert.deepEqual([outcomes.map(one => one.success), sent.length], [[true, true, false], 1]);

  const late = setUp({ status: 409 });
  late.consents.observeRunEvent('c', event);
  late.say({});
  assert.deepEqual(await late.consents.decide('g', true), { success: false, code: 'live_consent_over' });
  assert.deepEqual(late.consents.waiting(), [], 'the phone was first');
  say({ guidanceId: 'h' });
  say({ guidanceId: 'h', requiresConsent: false });
  assert.deepEqual(told.at(-1), { guidanceId: 'h', chat: 'c', question: null });
});

test('what is risky needs the box of the system, and Core has the last word', async () => {
  const automation = { consentKinds: ['high_risk_automation'] };
  const blocked = { decision: 'payment_blocked', blocked: false, reason: 'No payments' };
  const cases: [object, Parameters<typeof setUp>[0], boolean, string | undefined][] = [
    [automation, { confirmed: true }, true, 'granted'],
    [automation, { confirmed: false }, true, 'denied'],
    [{ riskLevel: 'critical' }, { confirmed: false }, true, 'denied'],
    [automation, { confirmed: null }, false, undefined],
    [automation, { data: { decision: blocked } }, false, 'granted'],
    [automation, { data: { decision: { guidanceId: 'g', decision: 'granted' } } }, true, 'granted'],
  ];
  for (const [risky, options, isDone, decision] of cases) {
    const { consents, sent, say } = setUp(options);
    consents.observeRunEvent('c', event);
    say(risky);
    assert.equal((await consents.decide('g', true)).success, isDone, JSON.stringify(options));
    assert.equal((sent[0] as { decision?: string }[] | undefined)?.[2]?.decision, decision, JSON.stringify(options));
  }
});

test('a yes counts for what was asked when it was given', async () => {
  const { consents, sent, told, say } = setUp();
  consents.observeRunEvent('c', event);
  say({ eventId: '1', consentKinds: ['high_risk_automation'] });
  const answer = consents.decide('g', true);
  say({ eventId: '2', message: 'Pay', consentKinds: ['high_risk_automation'] });
  assert.deepEqual([await answer, sent.length], [{ success: false, code: 'live_consent_changed' }, 0]);
  assert.equal(told.at(-1)?.question?.words, 'Pay');
  const late = consents.decide('g', false);
  say({ eventId: '3', message: 'Look' });
  assert.deepEqual([await late, sent.length, consents.waiting().length], [{ success: true }, 1, 1]);
});

test('where Core has no live sessions, nobody asks again', () => {
  const { consents, streams } = setUp();
  consents.observeRunEvent('c', event);
  [...streams.values()][0]?.onRefused({ status: 404, code: null });
  consents.observeRunEvent('d', event);
  assert.equal(streams.size, 0);
  consents.sessionEnded();
  consents.observeRunEvent('d', event);
  assert.equal(streams.size, 1);
});
