import assert from 'node:assert/strict';
import test from 'node:test';
import { systemClock } from '../../shared/clock.ts';
import { createFakeApi } from '../testing/fakeApi.ts';

const fake = createFakeApi({
  'liveConsent:waiting': () => [],
  'liveConsent:decide': () => ({ success: false, code: 'live_consent_over' }),
});
Object.assign(globalThis, { veskbrell: fake.api });
const { asks, notices } = await import('../page/asks.ts');
const { createDecisions } = await import('../page/decisions.ts');
await import('./liveConsents.ts');

test('who answers what was answered on the phone hears that this did not count, also with a no', async () => {
  const decisions = createDecisions({ asks, notices, clock: systemClock });
  for (const at of [0, 1]) {
    const question = { words: 'Look', kinds: ['camera'], since: 1 };
    fake.emit('liveConsent:news' as never, { guidanceId: `g${at}`, chat: 'c', question } as never);
    assert.equal(await decisions.choose(asks.get().list[0]!, at), false);
    assert.deepEqual([asks.get().list.length, notices.get().list.length], [0, at + 1]);
  }
});
