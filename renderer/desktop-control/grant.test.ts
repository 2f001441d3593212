import assert from 'node:assert/strict';
import test from 'node:test';
import { ASSISTANT_RUN_DESKTOP_STEP_PHASE } from '../../core-contracts/run-step-facts/desktopControl.ts';
import { systemClock } from '../../shared/clock.ts';
import type { ControlGrantStatus } from '../../window-contract/requests/desktopControl.ts';
import { createFakeApi } from '../testing/fakeApi.ts';

let version = 0;
const status = (state: string, promptDue = false) =>
  ({ ok: true, feature: 'on', grant: { state, version: ++version }, promptDue }) as unknown as ControlGrantStatus & {
    ok: true;
  };
const fake = createFakeApi({
  'desktopControlGrant:update': ({ state }) => status(state!),
  'desktopControlGrant:dismiss': () => status('never'),
});
Object.assign(globalThis, { veskbrell: fake.api });
const { asks, notices, withoutEchoes } = await import('../page/asks.ts');
const { createDecisions } = await import('../page/decisions.ts');
await import('./grant.ts');

const wants = (sessionId: string, pending = true) =>
  fake.emit('runtime:run', {
    sessionId,
    runId: `run of ${sessionId}`,
    run: { pending, events: [{ payload: { phase: ASSISTANT_RUN_DESKTOP_STEP_PHASE } }] },
  } as never);
const tell = (told: ControlGrantStatus) => fake.emit('desktopControlGrant:changed' as never, told as never);
const decisions = createDecisions({ asks, notices, clock: systemClock });
const askedIn = () => asks.get().list.map(({ chat }) => chat);

test('each chat that waits for the computer asks for it, and one answer settles all', async () => {
  tell(status('never', true));
  assert.deepEqual(askedIn(), [null]);
  wants('a');
  wants('b');
  assert.deepEqual(askedIn(), ['a', 'b']);
  assert.equal(withoutEchoes(asks.get().list).length, 1, 'who looks at all chats sees it once');
  const [first, second] = asks.get().list;
  const deciding = decisions.choose(first!, 0);
  assert.equal(await decisions.choose(second!, 1), false, 'it is being answered there already');
  await deciding;
  assert.deepEqual(askedIn(), []);

  tell(status('revoked'));
  assert.deepEqual(askedIn(), ['a', 'b']);
  wants('b', false);
  assert.deepEqual(askedIn(), ['a'], 'a run that has ended wants nothing');
  wants('b');
  await decisions.choose(asks.get().list[1]!, 1);
  assert.deepEqual(askedIn(), [], 'a no counts for all that waited');

  wants('c');
  fake.answers['desktopControlGrant:update'] = () => ({ ...status('revoked'), ok: false, code: 'core_http_503' });
  const [asked] = asks.get().list;
  await decisions.choose(asked!, 1);
  assert.deepEqual([askedIn(), decisions.of(asks.get().list[0]!).refusal?.code], [['c'], 'core_http_503']);
  assert.equal(notices.get().list.length, 0, 'it still waits for an answer');
});
