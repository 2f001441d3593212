import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestClock } from '../../shared/testClock.ts';
import { NativeArtifactError } from './keys/nativeArtifactError.ts';
import { bindLease, runLeased } from './leasedTask.ts';

const refusal = (status: number, code = `core_http_${status}`, retryAfterMs: number | null = null) =>
  new NativeArtifactError(code, 'No.', { status, retryAfterMs });
const noAnswer = refusal(0, 'core_unreachable');
const stale = refusal(409, 'device_node_lease_stale');
const invalid = refusal(400, 'evidence_invalid');
const changed = new NativeArtifactError('desktop_task_context_changed', 'Changed.');

interface Script {
  /** What Core says to each receipt; the last one stands for all that follow. */
  complete?: (Error | 'ok')[];
  fail?: (Error | 'ok')[];
  throws?: Error;
  takesMs?: number;
  /** When the account changes. */
  changesAt?: number;
  sleepsAt?: number;
}

/** Runs one task by a script, and tells what Core heard of it and when. */
async function play(script: Script) {
  const clock = new TestClock();
  const begun = clock.now();
  const heard: string[] = [];
  const tell = (what: string) => heard.push(`${what} ${Math.round((clock.now() - begun) / 1000)}`);
  const answer = async (what: string, answers: (Error | 'ok')[] = ['ok']) => {
    tell(what);
    const next = answers.length > 1 ? answers.shift() : answers[0];
    if (next instanceof Error) throw next;
  };
  const ended = runLeased({
    async execute() {
      await new Promise<void>(resolve => clock.after(script.takesMs ?? 0, resolve));
      if (script.throws) throw script.throws;
    },
    checkpoint() {
      if (clock.now() - begun >= (script.changesAt ?? Number.POSITIVE_INFINITY)) throw changed;
    },
    beat: () => answer('beat', [stale]),
    onBeatRefused: error => assert.equal(error, stale),
    complete: () => answer('complete', script.complete),
    fail: error => answer(`fail:${(error as NativeArtifactError).code}`, script.fail),
    clock,
  });
  if (script.sleepsAt) {
    await clock.advance(script.sleepsAt);
    clock.set(clock.now() + 3_600_000);
  }
  await clock.advance(1_000_000);
  const { kind } = await ended;
  assert.equal(clock.waiting, 0, 'a beat goes on');
  return { kind, heard, receipts: heard.filter(one => !one.startsWith('beat')) };
}

test('a lease is kept while the work goes on', async () => {
  const { heard } = await play({ takesMs: 50_000 });
  assert.deepEqual(heard, ['beat 20', 'beat 40', 'complete 50']);
});

test('Core never hears that finished work failed, unless it clearly refused to count it', async () => {
  const cases: [string, Script, string, string[]][] = [
    ['taken', {}, 'completed', ['complete 0']],
    ['refused', { complete: [invalid] }, 'failed', ['complete 0', 'fail:evidence_invalid 0']],
    ['the lease ran out', { complete: [stale] }, 'unconfirmed', ['complete 0']],
    ['signed out', { complete: [refusal(0, 'not_signed_in')] }, 'unconfirmed', ['complete 0']],
    ['the answer lost, then too late', { complete: [noAnswer, stale] }, 'unconfirmed', ['complete 0', 'complete 0']],
    ['the answer lost, then refused', { complete: [noAnswer, invalid] }, 'unconfirmed', ['complete 0', 'complete 0']],
    ['Core restarts', { complete: [refusal(503), 'ok'] }, 'completed', ['complete 0', 'complete 0']],
    ['a pause', { complete: [refusal(429, 'x', 45_000), 'ok'] }, 'completed', ['complete 0', 'complete 45']],
    [
      'a pause, then refused',
      { complete: [refusal(429), invalid] },
      'failed',
      ['complete 0', 'complete 15', 'fail:evidence_invalid 15'],
    ],
    ['too long a pause', { complete: [refusal(429, 'x', 120_000)] }, 'unconfirmed', ['complete 0']],
    [
      'the account changed between two receipts',
      { complete: [refusal(429, 'x', 45_000), 'ok'], changesAt: 10_000 },
      'unconfirmed',
      ['complete 0'],
    ],
    [
      'asleep between two receipts',
      { complete: [refusal(429, 'x', 45_000), stale], sleepsAt: 10_000 },
      'unconfirmed',
      ['complete 0', 'complete 3610'],
    ],
  ];
  for (const [name, script, kind, receipts] of cases) {
    const played = await play(script);
    assert.deepEqual([played.kind, played.receipts], [kind, receipts], name);
  }
});

test('a receipt that nobody answers is repeated for two minutes, under a live lease', async () => {
  const { kind, heard, receipts } = await play({ complete: [noAnswer] });
  assert.equal(kind, 'unconfirmed');
  assert.ok(receipts.length > 10);
  const last = Number(receipts.at(-1)?.split(' ')[1]);
  assert.ok(last > 105 && last <= 120, `${last}`);
  assert.equal(heard.filter(one => one.startsWith('beat')).length, 5);
});

test('failed work is never told as finished', async () => {
  const broken = new Error('Broken.');
  const cases: [string, Script, string[]][] = [
    ['it throws', { throws: invalid }, ['fail:evidence_invalid 0']],
    ['without a code', { throws: broken }, ['fail:undefined 0']],
    [
      'Core restarts',
      { throws: invalid, fail: [noAnswer, 'ok'] },
      ['fail:evidence_invalid 0', 'fail:evidence_invalid 0'],
    ],
    ['the receipt is refused', { throws: invalid, fail: [stale] }, ['fail:evidence_invalid 0']],
    ['the account changed', { takesMs: 10_000, changesAt: 5000 }, ['fail:desktop_task_context_changed 10']],
  ];
  for (const [name, script, receipts] of cases) {
    const played = await play(script);
    assert.deepEqual([played.kind, played.receipts], ['failed', receipts], name);
  }
});

test('work is bound only when its task and lease belong together', () => {
  const lease = { taskId: 't', leaseId: 'l', leaseToken: 'secret', generation: 2, fence: 3 };
  const task = { taskId: 't', capability: 'x' };
  assert.deepEqual(bindLease({ task, lease: { ...lease, expiresAt: 1 } }), { task, lease });
  assert.ok(bindLease({ task: { ...task, generation: 2, fence: 3 }, lease }));
  const path = '../claim';
  for (const work of [
    { task },
    { lease },
    { task: [], lease },
    { task: { taskId: 'u' }, lease },
    { task: { ...task, generation: 1 }, lease },
    { task: { ...task, fence: null }, lease },
    { task, lease: { ...lease, leaseToken: null } },
    { task: { taskId: path }, lease: { ...lease, taskId: path } },
  ]) {
    assert.equal(bindLease(work), null, JSON.stringify(work));
  }
});
