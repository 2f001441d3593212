import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import { policyFromLocalPreset } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import type { PolicyInventory } from '../../../core-contracts/runner/approvals/policyInventory.ts';
import { parseRunnerApprovalReview } from '../../../core-contracts/runner/files/fileBatch.ts';
import type { UnsandboxedRequest } from '../../../core-contracts/runner/files/runChanges.ts';
import { recordingLog } from '../../../shared/log.ts';
import { until } from '../../../shared/testing/until.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import type { NativeConfirmPrompt } from '../../approvals/nativeConfirmText.ts';
import { boundDesk } from '../testing/boundDesk.ts';
import { createLocalApprovals } from './approvals.ts';

type Desk = Awaited<ReturnType<typeof boundDesk>>;
const card = (desk: Desk) =>
  desk.until<LocalApprovalRequest>('localRunner:approvalRequest', request => request !== null);

/** A folder whose commands ask first, and one that waits. */
async function askingDesk(t: Parameters<typeof boundDesk>[0], options?: Parameters<typeof boundDesk>[1]) {
  const desk = await boundDesk(t, options);
  const folder = await desk.bind({ 'a.txt': 'one\n' });
  const asking = { ...policyFromLocalPreset('project_work'), approval: 'every_step' };
  const narrowed = await desk.handlers['localRunner:setPolicy'](null, folder.rootId, asking);
  assert.ok(narrowed.ok && desk.boxes.length === 0);
  const command = desk.run(folder.rootId, 'echo two > a.txt').then(
    () => 'done',
    (error: { code: string }) => error.code,
  );
  return { desk, command, ...folder, request: await card(desk) };
}

test('a question waits for the person, who decides it once', async t => {
  const { desk, command, path, request } = await askingDesk(t);
  const { approvalId } = request;
  assert.deepEqual([request.kind, request.subject], ['command', 'sh -c echo two > a.txt']);
  const decide = () => desk.asPage('localRunner:decideApproval', approvalId, { approve: true });
  const answers = await Promise.all([decide(), decide()]);
  assert.deepEqual(answers.map(answer => (answer.ok ? answer.value.decision : answer.code)).sort(), [
    'approval_not_found',
    'approved',
  ]);
  assert.equal(await command, 'done');
  assert.equal(readFileSync(join(path, 'a.txt'), 'utf8'), 'two\n');
  assert.deepEqual([desk.handlers['localRunner:listApprovals'](null), desk.boxes], [[], []]);
});

for (const when of ['with its question', 'after its task'] as const) {
  test(`an answer that is remembered ${when} stands at once among what the folder allows`, async t => {
    const { desk, command, rootId, request } = await askingDesk(t);
    const { approvalId, runId, suggestedRule } = request;
    const isAfter = when === 'after its task';
    const decision = { approve: true, ...(!isAfter && { remember: suggestedRule }) };
    assert.ok((await desk.asPage('localRunner:decideApproval', approvalId, decision)).ok);
    await command;
    if (isAfter) {
      const kept = await desk.handlers['localRunner:rememberRuleBatch'](null, runId!, rootId, [suggestedRule]);
      assert.deepEqual(kept, { ok: true, value: { remembered: 1 } });
    }
    await desk.until<LocalRunnerBindingSummary[]>(
      'localRunner:bindings',
      ([folder]) => folder?.policy.rules.length === 1,
    );
  });
}

for (const lose of ['late', 'cut'] as const) {
  test(`what the Runner has decided is told so and never asked again, though its answer got lost (${lose})`, async t => {
    const { desk, path, request } = await askingDesk(t, { requestTimeoutMs: 2_000 });
    desk.runner.set({ lose: { 'approval.decide': lose } });
    const decide = (approve: boolean) => desk.asPage('localRunner:decideApproval', request.approvalId, { approve });
    const answer = await decide(true);
    assert.deepEqual(answer.ok && answer.value.decision, 'approved');
    assert.deepEqual(desk.handlers['localRunner:listApprovals'](null), []);
    await until('The file is changed', () => readFileSync(join(path, 'a.txt'), 'utf8') === 'two\n');
    assert.deepEqual(await decide(false), { ok: false, code: 'approval_already_approved' });
  });
}

for (const [ends, approve, code, end] of [
  ['once somebody else has said no', false, 'approval_already_denied', 'approval_denied'],
  // Nothing is remembered by that.
  ['once somebody else has said yes', true, 'approval_already_approved', 'done'],
  ['when the person says no there', null, 'approval_native_dialog_cancelled', 'approval_denied'],
] as const) {
  test(`what was to be allowed for good is not, ${ends}`, async t => {
    const { desk, command, rootId, request } = await askingDesk(t);
    const { approvalId, suggestedRule: remember } = request;
    const isElsewhere = approve !== null;
    desk.person.presses = isElsewhere ? 1 : 0;
    desk.person.meanwhile = async () => {
      if (isElsewhere) await desk.ask('approval.decide', { approvalId, rootId, approve });
    };
    const answer = await desk.asPage('localRunner:decideApproval', approvalId, { approve: true, remember });
    assert.deepEqual(answer, { ok: false, code });
    assert.equal(desk.boxes[0]?.signal?.aborted, isElsewhere, 'then it is closed for the person');
    assert.equal(await command, end);
  });
}

test('only a literal yes approves, and what is refused does not run', async t => {
  const { desk, command, request } = await askingDesk(t);
  const answer = await desk.asPage('localRunner:decideApproval', request.approvalId, { approve: 'yes' });
  assert.ok(answer.ok && answer.value.decision === 'denied');
  assert.equal(await command, 'approval_denied');
});

test('what a run asked for is declined once the person has stopped that run', async t => {
  const { desk, command, request } = await askingDesk(t);
  const { approvals } = desk.services;
  approvals.declineFor('another');
  approvals.declineFor(String(request.runId), 'browser_action');
  assert.equal(approvals.list().length, 1);
  approvals.declineFor(String(request.runId));
  assert.equal(await command, 'approval_denied');
  const late = await desk.handlers['localRunner:decideApproval'](null, request.approvalId, { approve: true });
  assert.deepEqual(late, { ok: false, code: 'approval_already_denied' });
});

test('a question of a folder that is unbound, or of a session that ended, is never approved later', async t => {
  const { desk, command, rootId, request } = await askingDesk(t);
  await desk.handlers['localRunner:revokeBinding'](null, rootId);
  const late = await desk.asPage('localRunner:decideApproval', request.approvalId, { approve: true });
  assert.deepEqual(late, { ok: false, code: 'approval_not_found' });
  assert.equal(await command, 'approval_denied');
});

test('what the work of an earlier account asks is for nobody else to see or allow', async t => {
  const { desk, request } = await askingDesk(t);
  desk.owner.key = 'owner-b';
  assert.deepEqual(desk.handlers['localRunner:listApprovals'](null), []);
  const answer = await desk.asPage('localRunner:decideApproval', request.approvalId, { approve: true });
  assert.deepEqual(answer, { ok: false, code: 'approval_not_found' });
  desk.owner.key = 'owner-a';
  assert.equal(desk.handlers['localRunner:listApprovals'](null).length, 1);
});

test('a wider policy needs the box, and counts for what it said alone', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind();
  const policy = {
    ...policyFromLocalPreset('auto'),
    rules: [{ effect: 'allow', match: { kind: 'path', pattern: 'dist/**' } }],
  };
  const set = () => desk.handlers['localRunner:setPolicy'](null, rootId, policy);
  desk.person.presses = 0;
  assert.deepEqual(await set(), { ok: false, code: 'policy_native_dialog_cancelled' });
  assert.match(desk.boxes[0]?.detail ?? '', /Network: package registries only\n {2}New rule: path dist\/\*\*\n/);

  // Somebody changes the folder while the box is open: what was confirmed is no longer what would happen.
  desk.person.presses = 1;
  desk.person.meanwhile = async () => {
    desk.person.meanwhile = async () => {};
    await desk.ask('policy.set', { rootId, policy: policyFromLocalPreset('read_only') });
  };
  assert.deepEqual((await set()) as object, {
    ok: false,
    code: 'approval_native_confirmation_required',
    message: 'approval_native_confirmation_required',
    details: { reason: 'mac_differs' },
  });
  // Somebody else is signed in when the box that was left open is answered.
  desk.person.meanwhile = async () => {
    desk.person.meanwhile = async () => {};
    desk.owner.key = 'owner-b';
  };
  assert.deepEqual(await set(), { ok: false, code: 'binding_not_found' });
  desk.owner.key = 'owner-a';
  const done = await set();
  assert.ok(
    done.ok && done.value.applied === 'policy_v2' && done.value.binding.policy.network === 'package_registries',
  );
});

test('no box comes for what went to somebody else, or was over, while its facts were read', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind();
  const { handlers, owner, services } = desk;
  const asking = { ...policyFromLocalPreset('project_work'), approval: 'every_step' };
  assert.ok((await handlers['localRunner:setPolicy'](null, rootId, asking)).ok);
  const allowed = desk.run(rootId, 'echo two > a.txt');
  assert.ok((await desk.asPage('localRunner:decideApproval', (await card(desk)).approvalId, { approve: true })).ok);
  const { runId } = await allowed;
  const suggested = await handlers['localRunner:suggestedRules'](null, runId);
  const rules = suggested.ok ? suggested.value.map(({ rule }) => rule) : [];

  const { rpc } = desk.runner.connection;
  const read = rpc.request.bind(rpc);
  async function during(reads: string, meanwhile: () => unknown, wish: () => Promise<unknown>) {
    const before = desk.boxes.length;
    let isRead = false;
    rpc.request = async (method, ...asked) => {
      const answer = await read(method, ...asked);
      if (method === reads) meanwhile();
      isRead ||= method === reads;
      return answer;
    };
    await wish().catch(() => {});
    rpc.request = read;
    owner.key = 'owner-a';
    assert.deepEqual([isRead, desk.boxes.length - before], [true, 0], reads);
  }
  const signOut = () => void (owner.key = 'owner-b');
  const wider = () => handlers['localRunner:setPolicy'](null, rootId, policyFromLocalPreset('full_access_per_task'));
  await during('policy.get', signOut, wider);
  await during('approval.suggestedRules', signOut, () =>
    handlers['localRunner:rememberRuleBatch'](null, runId, rootId, rules),
  );
  assert.ok((await wider()).ok);
  await during(
    'approval.review',
    () => services.voidApprovals('logout'),
    () => desk.run(rootId, 'echo ~/elsewhere'),
  );
});

test('what a folder allows is told as it is, also when the answer to its change was lost', async t => {
  const desk = await boundDesk(t, { requestTimeoutMs: 1_000 });
  const { rootId } = await desk.bind();
  const narrow = policyFromLocalPreset('read_only');
  const set = (policy: object) => desk.handlers['localRunner:setPolicy'](null, rootId, policy);
  const allows = () => desk.handlers['localRunner:listBindings'](null)[0]?.policy.presetId;
  desk.runner.set({ stall: ['policy.set'] });
  const stalled = await set(narrow);
  assert.equal(!stalled.ok && stalled.code, 'runner_request_timeout');
  assert.equal(allows(), 'project_work');
  desk.runner.set({ lose: { 'policy.set': 'late' } });
  assert.equal((await set(narrow)).ok, true);
  assert.equal(allows(), 'read_only');
});

test('who allows what the Runner no longer honours hears so at once', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind();
  await desk.services.ready(desk.runner.connection);
  const policy = { ...policyFromLocalPreset('project_work'), approval: 'never_ask' };
  assert.ok((await desk.handlers['localRunner:setPolicy'](null, rootId, policy)).ok);
  const told = desk.handlers['localRunner:getPolicyInventory'](null) as PolicyInventory | null;
  assert.deepEqual(told?.roots[0]?.retired, [{ kind: 'approval_never_ask', enforcedAs: 'auto' }]);
});

test('an older Runner gets the nearest preset, and the person hears what it can not do', async t => {
  const refuse = { 'policy.get': 'method_not_found', 'policy.set': 'method_not_found' };
  const desk = await boundDesk(t, { switches: { refuse } });
  const { rootId } = await desk.bind();
  const read = await desk.handlers['localRunner:getPolicy'](null, rootId);
  assert.deepEqual(read.ok && read.value.source, 'derived');
  const answer = await desk.handlers['localRunner:setPolicy'](null, rootId, {
    ...policyFromLocalPreset('read_only'),
    approval: 'auto',
  });
  assert.deepEqual(answer.ok && [answer.value.applied, answer.value.notice], ['preset_v1', ['approval']]);
});

test('work in a copy comes as a list, which is confirmed as it is now', async t => {
  const desk = await boundDesk(t);
  const { rootId, path } = await desk.bind({ 'a.txt': 'one\n' });
  assert.ok((await desk.handlers['localRunner:setPreset'](null, rootId, 'strong_isolation')).ok);
  await desk.run(rootId, 'echo two > a.txt; echo more > b.txt');
  assert.ok(!existsSync(join(path, 'b.txt')));
  const listed = await desk.handlers['localRunner:listFileBatches'](null, rootId);
  const batchId = listed.ok ? listed.value[0]!.batchId : '';
  await desk.until('localRunner:activity', (fact: { type: string }) => fact.type === 'file_batch');

  // Whoever signs in next sees nothing of it.
  desk.owner.key = 'owner-b';
  for (const asked of [
    desk.handlers['localRunner:listFileBatches'](null, rootId),
    desk.handlers['localRunner:getFileBatch'](null, batchId),
    desk.handlers['localRunner:confirmFileBatch'](null, batchId),
  ]) {
    assert.deepEqual(await asked, { ok: false, code: 'binding_not_found' });
  }
  desk.owner.key = 'owner-a';

  writeFileSync(join(path, 'a.txt'), 'mine\n');
  const refused = await desk.handlers['localRunner:confirmFileBatch'](null, batchId);
  assert.deepEqual(refused.ok && [refused.value.refused, refused.value.applied], ['batch_refused_conflicts', 0]);
  writeFileSync(join(path, 'a.txt'), 'one\n');
  // Somebody else is signed in when the box that was left open is answered.
  desk.person.meanwhile = async () => void (desk.owner.key = 'owner-b');
  const left = await desk.handlers['localRunner:confirmFileBatch'](null, batchId);
  assert.deepEqual([left, existsSync(join(path, 'b.txt'))], [{ ok: false, code: 'binding_not_found' }, false]);
  desk.person.meanwhile = async () => {};
  desk.owner.key = 'owner-a';

  const confirmed = await desk.handlers['localRunner:confirmFileBatch'](null, batchId);
  assert.deepEqual(confirmed.ok && confirmed.value.applied, 2);
  assert.match(desk.boxes.at(-1)?.detail ?? '', /1 create, 1 change/);
  const again = await desk.handlers['localRunner:confirmFileBatch'](null, batchId);
  assert.deepEqual(again, { ok: false, code: 'file_batch_decided' });
});

/** One question of a Runner that takes every decision, and what of it goes there. */
function oneQuestion(asked: object, review?: object) {
  const approvalId = `runner_approval_${'0a'.repeat(16)}`;
  const decided: Record<string, unknown>[] = [];
  const boxes: NativeConfirmPrompt[] = [];
  const rpc = { request: async (_: string, decision: Record<string, unknown>) => void decided.push(decision) };
  const connection = { rpc, hello: { nativeConfirmationKey: null } } as never;
  const approvals = createLocalApprovals({
    link: { current: () => connection, onConnected: () => () => {} },
    records: { hostRecord: () => null, isOwn: () => true },
    reviews: {
      readReview: async () =>
        review
          ? {
              status: 'ready',
              review: parseRunnerApprovalReview({ review: { id: approvalId, ...review } }, approvalId)!,
            }
          : { status: 'unsupported' },
    },
    scopes: { verifyTaskScopeGrant() {} } as never,
    policies: { getPolicy: async () => ({}) } as never,
    confirmer: {
      automation: () => ({ automated: false, reasons: [] }),
      async confirm(prompt) {
        boxes.push(prompt);
        return { ok: true, confirmation: { kind: 'native_dialog', nonce: 'n', expiresAt: 't', mac: 'm' } };
      },
    },
    deviceName: () => 'desk',
    taskTitle: () => null,
    emit() {},
    log: recordingLog(),
  });
  const question = { approvalId, rootId: 'local_root_1', ...asked };
  approvals.rows['approval.request']?.({ local: question, runId: null } as never, { afterHistory() {} } as never);
  const allow = (more: object = {}) => approvals.decideApproval(approvalId, { approve: true, ...more });
  return { allow, boxes, decided };
}

test('a list of file changes that is another one than the card showed is not even asked about', async () => {
  const [digestOfCard, digestNow] = ['a'.repeat(64), 'b'.repeat(64)];
  const list = {
    batchId: `file_batch_${'0b'.repeat(16)}`,
    listDigest: digestNow,
    bindingDigest: digestNow,
    operations: [{ op: 'delete', path: 'a.txt' }],
  };
  const review = { kind: 'runner_approval', action: 'file_batch', fullParams: list };
  const { allow, boxes, decided } = oneQuestion(
    { kind: 'file_batch', entryDigest: digestNow },
    { ...review, binding: { bindingDigest: digestNow } },
  );
  assert.deepEqual(await allow({ reviewDigest: digestOfCard }), { ok: false, code: 'approval_review_stale' });
  assert.deepEqual([boxes, decided], [[], []]);
  assert.equal((await allow({ reviewDigest: digestNow })).ok, true);
  assert.equal(boxes[0]?.fileBatch?.deletes, 1);
});

test('a yes says no more than the person did', async () => {
  const command = (pattern: string) => ({ effect: 'allow', match: { kind: 'command', pattern } });
  const asked = { kind: 'command', entryDigest: 'b'.repeat(64), suggestedRule: command('npm test') };
  const scopeOffer = { scopes: [{ area: 'folder', pattern: '**' }], operations: ['write'] };
  const risky = { ...asked, kind: 'sandbox_denied', subject: { text: 'rm', scopeOffer } };
  const cases: [asked: object, choice: object, told: unknown][] = [
    [asked, {}, []],
    [asked, { remember: command('npm test') }, ['remember']],
    [asked, { remember: command('npm *') }, 'approval_remember_not_suggested'],
    [asked, { grantSite: true }, []],
    [risky, {}, []],
    [risky, { acknowledged: true }, ['acknowledged']],
    [risky, { acknowledged: true, grantScope: true }, 'task_scope_not_offered'],
  ];
  for (const [question, choice, told] of cases) {
    const { allow, decided } = oneQuestion(question);
    const answer = await allow(choice);
    const wider = ['remember', 'acknowledged', 'grantScope', 'grantSite'].filter(name => name in (decided[0] ?? {}));
    assert.deepEqual(answer.ok ? wider : answer.code, told, JSON.stringify(choice));
    assert.equal(decided.length, answer.ok ? 1 : 0);
  }
});

test('a task leaves the sandbox once the person has let it in the box, which is asked once', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind();
  const policy = policyFromLocalPreset('full_access_per_task');
  assert.ok((await desk.handlers['localRunner:setPolicy'](null, rootId, policy)).ok);
  const boxes = desk.boxes.length;
  const { runId } = await desk.run(rootId, 'echo ~/elsewhere');
  assert.equal(desk.boxes.length, boxes + 1);
  const status = await desk.handlers['localRunner:fullAccessStatus'](null, rootId, runId);
  assert.deepEqual(status.ok && [status.value.state, status.value.runId], ['granted', runId]);

  desk.person.presses = 0;
  await assert.rejects(desk.run(rootId, 'echo ~/elsewhere'), { code: 'sandbox_denied' });
  assert.equal(desk.boxes.length, boxes + 2);
});

test('what an older Runner asks for one command can only be refused, and goes when nobody waits any more', async t => {
  const desk = await boundDesk(t, { switches: { oneShots: true } });
  const { rootId } = await desk.bind();
  const { handlers } = desk;
  const ask = async () => {
    const seen = desk.told.length;
    const outcome = desk.run(rootId, 'echo ~/elsewhere').catch((error: { code: string }) => error.code);
    const isNew = (one: UnsandboxedRequest | null) =>
      one !== null && desk.told.findIndex(([, payload]) => payload === one) >= seen;
    return { outcome, ...(await desk.until<UnsandboxedRequest>('localRunner:approvalRequested', isNew)) };
  };
  const first = await ask();
  const allowed = await desk.asPage('localRunner:decideUnsandboxed', first.approvalId, { approve: true });
  assert.deepEqual(allowed, { ok: false, code: 'approval_native_confirmation_required' });
  assert.ok((await desk.asPage('localRunner:decideUnsandboxed', first.approvalId, { approve: false })).ok);
  assert.equal(await first.outcome, 'approval_denied');

  const second = await ask();
  await desk.ask('approval.decide', { approvalId: second.approvalId, rootId, approve: false });
  assert.equal(await second.outcome, 'approval_denied');
  assert.deepEqual(handlers['localRunner:listUnsandboxed'](null), []);
});

test('what a step of this computer left in a copy ends with its task, and is told once', async t => {
  const desk = await boundDesk(t);
  const { rootId } = await desk.bind();
  assert.ok((await desk.handlers['localRunner:setPreset'](null, rootId, 'strong_isolation')).ok);
  const step = { argv: ['touch', 'a.txt'], purpose: 'desktop_step', rootId, writable: true, taskRunId: 'step-1' };
  await desk.services.runHostCommand(step);
  const end = () => desk.services.scopes.hostTaskEnded('step-1', 'finished');
  assert.deepEqual(await end(), { reported: true, expired: 1 });
  await desk.until('localRunner:activity', (fact: { event?: string }) => fact.event === 'expired');
  assert.deepEqual(await end(), { reported: false, expired: 0 });
  assert.deepEqual(await desk.handlers['localRunner:listFileBatches'](null, rootId), { ok: true, value: [] });
});
