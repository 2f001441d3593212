import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  ApprovalReviewV1,
  NativeApprovalSignatureV1,
} from '../../core-contracts/approvals/approvalReviewContract.ts';
import { testReview } from '../../core-contracts/approvals/testing/testReview.ts';
import { recordingLog } from '../../shared/log.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import { commandBusApprovalKey, createApprovalReviewGate } from './approvalReviewGate.ts';
import { createGatedApprovalSender } from './gatedApprovalSender.ts';

const command = `/v1/commands/command_${'a'.repeat(32)}/confirm`;
const planId = `command_plan_${'a'.repeat(32)}`;
const step = 'device_confirmation_x';
const decision = (id: string) => `/v1/commands/pending-confirmations/${id}/decision`;

const keys: [string, string, unknown, string | null][] = [
  ['a plan', command, { planId }, `command_plan ${planId}`],
  ['a plan that says it is rejected', command, { planId, decision: 'reject' }, `command_plan ${planId}`],
  ['a plan beside what is no step', command, { planId, taskId: null }, `command_plan ${planId}`],
  ['a plan beside an empty step', command, { planId, taskId: '', decision: 'reject' }, `command_plan ${planId}`],
  ['no plan', command, { planId: 'command_plan_1' }, null],
  ['a step', command, { taskId: 't', confirmationId: step, decision: 'approve' }, `device_task ${step}`],
  ['a rejected step', command, { taskId: 't', confirmationId: step, decision: 'reject' }, null],
  ['a step of another form', command, { confirmationId: 'x', decision: 'approve' }, null],
  ['a pending confirmation', decision(step), { decision: 'approve' }, `device_task ${step}`],
  ['a pending confirmation, rejected', decision(step), { decision: 'reject' }, null],
  ['a pending confirmation of something else', decision('chat_1'), { decision: 'approve' }, null],
  ['another command', '/v1/commands/edit/plan', { planId }, null],
  ['no record', command, [planId], null],
];
for (const [name, path, body, key] of keys) {
  test(`what a request approves: ${name}`, () => {
    const found = commandBusApprovalKey(path, body);
    assert.equal(found && `${found.kind} ${found.id}`, key);
  });
}

const signature: NativeApprovalSignatureV1 = {
  version: 'vesk-native-approval-v1',
  deviceId: 'a'.repeat(64),
  signedAt: 1,
  nonce: 'n'.repeat(24),
  reviewDigest: 'b'.repeat(64),
  signature: 's'.repeat(86),
};
const reviewDigest = 'b'.repeat(64);

/** A gate whose boxes stay open until the test presses a button. */
function gate({ review = {}, reads = true, automated = false, signs = true }: GateFacts = {}) {
  const clock = new TestClock();
  const log = recordingLog();
  const boxes: { buttons: string[]; press(label: string): void; fail(): void; isOpen(): boolean }[] = [];
  const windows: { close(seen?: boolean): void; fail(): void }[] = [];
  const facts = { session: new AbortController(), reviewsRead: 0, signed: 0 };
  const key = { kind: review.kind ?? 'command_plan', id: review.id ?? planId };

  const ask = createApprovalReviewGate({
    async readReview() {
      facts.reviewsRead++;
      return reads ? { ok: true, review: testReview(review) } : null;
    },
    person: {
      automation: () => ({ automated, reasons: automated ? ['inspector_active'] : [] }),
      showMessageBox({ buttons = [], signal, cancelId = 0 }) {
        const answer = Promise.withResolvers<{ response: number }>();
        let open = true;
        void answer.promise.catch(() => {}).then(() => (open = false));
        signal?.addEventListener('abort', () => answer.resolve({ response: cancelId }));
        boxes.push({
          buttons,
          press: label => answer.resolve({ response: buttons.indexOf(label) }),
          fail: () => answer.reject(new TypeError('no display')),
          isOpen: () => open,
        });
        return answer.promise;
      },
      log,
    },
    openParamsWindow(_document, { signal }) {
      const seen = Promise.withResolvers<boolean>();
      signal.addEventListener('abort', () => seen.resolve(true));
      windows.push({ close: (was = true) => seen.resolve(was), fail: () => seen.reject(new Error('no window')) });
      return seen.promise;
    },
    signApproval() {
      facts.signed++;
      return signs ? signature : null;
    },
    sessionSignal: () => facts.session.signal,
    clock,
  });
  const run = (body: JsonRecord = { planId }, options?: { forceNative?: boolean }) => ask(key, body, options);
  return { ask, run, key, boxes, windows, facts, clock, log };
}
interface GateFacts {
  review?: Partial<ApprovalReviewV1>;
  reads?: boolean;
  automated?: boolean;
  signs?: boolean;
}

const HIGH = { recoverable: 'not_recoverable' } as const;
const STEP = { kind: 'device_task', id: step } as const;

const decided: [string, GateFacts, JsonRecord, JsonRecord | string][] = [
  [
    'a rejection needs no review',
    { reads: false, review: STEP },
    { decision: 'reject', nativeApproval: 1 },
    { decision: 'reject' },
  ],
  [
    'a plan cannot be rejected by its confirmation',
    { reads: false },
    { planId, decision: 'reject' },
    'native_review_unavailable 503',
  ],
  ['no review, no approval', { reads: false }, { planId, reviewDigest }, 'native_review_unavailable 503'],
  ['a card that showed another review', {}, { planId, reviewDigest: 'c'.repeat(64) }, 'approval_review_stale 409'],
  ['a stale card of a high risk', { review: HIGH }, { planId, reviewDigest: null }, 'approval_review_stale 409'],
  ['a card that showed nothing', {}, { planId }, 'approval_review_digest_required 428'],
  ['a card that showed the review', {}, { planId, reviewDigest, nativeApproval: signature }, { planId, reviewDigest }],
  [
    'a high risk where a program may press the buttons',
    { review: HIGH, automated: true },
    { planId },
    'automation_context 403',
  ],
];
for (const [name, facts, body, outcome] of decided) {
  test(`decided without a box: ${name}`, async () => {
    const of = gate(facts);
    const answer = await of.run(body);
    assert.deepEqual(answer.action === 'forward' ? answer.body : `${answer.code} ${answer.status}`, outcome);
    assert.equal(of.boxes.length, 0);
  });
}

test('a review of something else is none', async () => {
  const { ask } = gate();
  const answer = await ask({ kind: 'command_plan', id: `command_plan_${'c'.repeat(32)}` }, { reviewDigest });
  assert.equal(answer.action === 'refuse' && answer.code, 'native_review_unavailable');
});

test('a high risk goes out as the person approved it, signed where that is possible', async () => {
  for (const signs of [true, false]) {
    const of = gate({ review: HIGH, signs });
    const answer = of.run({ planId, nativeApproval: 'forged' });
    await settle();
    of.boxes[0]?.press('Approve');
    const body = { planId, reviewDigest, ...(signs && { nativeApproval: signature }) };
    assert.deepEqual(await answer, { action: 'forward', body });
  }
  const forced = gate();
  void forced.run({ planId, reviewDigest }, { forceNative: true });
  await settle();
  assert.equal(forced.boxes.length, 1);
});

test('long parameters are approved only after they were on the screen', async () => {
  const of = gate({ review: { ...HIGH, fullParams: Array(50).fill('x') } });
  const answer = of.run();
  const look = async (seen: boolean) => {
    await settle();
    of.boxes.at(-1)?.press('View full parameters');
    await settle();
    of.windows.at(-1)?.close(seen);
    await settle();
    return of.boxes.at(-1)?.buttons;
  };
  assert.deepEqual(await look(false), ['Cancel', 'View full parameters']);
  assert.deepEqual(await look(true), ['Cancel', 'View full parameters', 'Approve']);
  assert.deepEqual(await look(false), ['Cancel', 'View full parameters', 'Approve']);
  of.boxes.at(-1)?.press('Approve');
  assert.equal((await answer).action, 'forward');
});

const endings: [string, (of: ReturnType<typeof gate>) => unknown, string][] = [
  ['cancelled', ({ boxes }) => boxes[0]?.press('Cancel'), 'native_dialog_cancelled'],
  ['closed in another way', ({ boxes }) => boxes[0]?.press('?'), 'native_dialog_cancelled'],
  ['never shown', ({ boxes }) => boxes[0]?.fail(), 'native_dialog_failed'],
  ['open for ten minutes', ({ clock }) => clock.advance(600_000), 'native_dialog_failed'],
  ['open when the session ends', ({ facts }) => facts.session.abort(), 'native_dialog_failed'],
  [
    'approved after the time limit, while the process stood still',
    ({ boxes, clock }) => {
      clock.set(clock.now() + 600_000);
      boxes[0]?.press('Approve');
    },
    'native_dialog_failed',
  ],
  [
    'over its limit with the window open',
    async ({ boxes, clock }) => {
      boxes[0]?.press('View full parameters');
      await settle();
      await clock.advance(600_000);
    },
    'native_dialog_failed',
  ],
  [
    'without its window',
    async ({ boxes, windows }) => {
      boxes[0]?.press('View full parameters');
      await settle();
      windows[0]?.fail();
    },
    'native_dialog_failed',
  ],
];
for (const [name, end, code] of endings) {
  test(`nothing is approved or signed when the box is ${name}`, async () => {
    const long = name.includes('window') ? { fullParams: 'x'.repeat(1300) } : {};
    const of = gate({ review: { ...HIGH, ...long } });
    const answer = of.run();
    await settle();
    await end(of);
    const refused = await answer;
    assert.equal(refused.action === 'refuse' && refused.code, code);
    assert.deepEqual([of.facts.signed, of.clock.waiting], [0, 0]);
  });
}

test('a newer request for the same approval takes the box of the older one', async () => {
  const of = gate({ review: HIGH });
  const older = of.run();
  await settle();
  const newer = of.run();
  await settle();
  const refused = await older;
  assert.match(refused.action === 'refuse' ? refused.message : '', /replaced by a newer request/);
  assert.deepEqual([of.boxes[0]?.isOpen(), of.boxes[1]?.isOpen()], [false, true]);
  // The older one has left the newer one its place.
  const newest = of.run();
  await settle();
  assert.equal((await newer).action, 'refuse');
  of.boxes[2]?.press('Approve');
  assert.equal((await newest).action, 'forward');
  assert.ok(of.log.lines.every(line => !line.includes('report.txt')));
});

/** Sends through a gate whose person approves at once; Core answers in turn. */
function sender(facts: GateFacts = {}) {
  const of = gate(facts);
  const sent: JsonRecord[] = [];
  const answers: [status: number, code?: string][] = [];
  const send = createGatedApprovalSender(of.ask, { clock: of.clock });
  async function approve(body: JsonRecord, ...coreAnswers: typeof answers) {
    sent.length = 0;
    answers.splice(0, answers.length, ...coreAnswers);
    const outcome = send(
      of.key,
      body,
      async one => {
        sent.push(one);
        return answers.shift() ?? [200];
      },
      ([status, code = null]) => ({ status: Number(status), code: code === null ? null : String(code) }),
    );
    for (let turn = 0; turn < 5; turn++) {
      await settle();
      of.boxes.at(-1)?.press('Approve');
    }
    const result = await outcome;
    const signed = sent.map(one => 'nativeApproval' in one);
    return { signed, status: result.action === 'sent' ? result.result[0] : result.code };
  }
  return { ...of, approve };
}

test('a Core that knows no signatures gets the approval without, until it asks for one', async () => {
  const { approve, clock } = sender({ review: HIGH });
  assert.deepEqual(await approve({ planId }, [400]), { signed: [true, false], status: 200 });
  assert.deepEqual(await approve({ planId }, [400]), { signed: [false], status: 400 });
  const wantsSignature: [number, string] = [403, 'approval_native_review_required'];
  assert.deepEqual(await approve({ planId }, wantsSignature), { signed: [false, true], status: 200 });
  assert.deepEqual(await approve({ planId }, wantsSignature, wantsSignature), { signed: [true, true], status: 403 });
  await approve({ planId }, [400]);
  await clock.advance(600_000);
  assert.deepEqual((await approve({ planId })).signed, [true]);
});

test('Core’s wish for a native review brings the box for a lower risk too, but never for a rejection', async () => {
  const wantsSignature: [number, string] = [403, 'approval_native_review_required'];
  const plan = sender();
  assert.deepEqual((await plan.approve({ planId, reviewDigest }, wantsSignature)).signed, [false, true]);
  const rejected = sender({ review: STEP });
  assert.deepEqual(await rejected.approve({ decision: 'reject' }, wantsSignature), { signed: [false], status: 403 });
  assert.equal(rejected.boxes.length, 0);
});
