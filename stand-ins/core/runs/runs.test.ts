import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { readBrowserPlaneStateResponse } from '../../../core-adapter/run-step-facts/browser/browserPlane.ts';
import { validateEventPage } from '../../../core-adapter/run-stream/state/assistantRunReplay.ts';
import { AssistantRunEventsPageV1 } from '../../../core-contracts/assistant-run/answers.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { conversationRoutes } from '../../../core-contracts/conversations/routes.ts';
import {
  buildChatOriginAttestationPayloadV1,
  CHAT_ORIGIN_ATTESTATION_V1_VERSION,
} from '../../../core-contracts/device-node/signedTexts.ts';
import { CLIENT_CONTRACT, CLIENT_CONTRACT_HEADER, IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createLocalCore, type LocalCoreOptions } from '../localCore.ts';
import { createTestDesktop } from '../testDesktop.ts';
import { opening } from './script.ts';
import { playOlderCore } from './testing/olderCore.ts';
import { follow, message, optIns, send } from './testing/turns.ts';

async function start(t: TestContext, options?: LocalCoreOptions) {
  const core = await createLocalCore(options);
  t.after(core.close);
  core.runs.pace(0);
  const desktop = createTestDesktop(core);
  await desktop.login();
  return { core, desktop };
}
const seqs = (frames: JsonRecord[]) => frames.filter(one => one['eventId']).map(one => one['seq']);
const upTo = (last: number) => Array.from({ length: last }, (_, at) => at + 1);
const joined = (frames: JsonRecord[], type: string, kind?: string) =>
  frames.map(one => (one['type'] === type && one['kind'] === kind ? one['delta'] : '')).join('');
const { delta, textSegment } = RUN_FRAME_TYPES;

test('a line that is cut inside a character goes on from its cursor', async t => {
  const { core, desktop } = await start(t);
  const { runId } = (await send(desktop, message('周末做什么？'))).body.run;
  core.steer(runRoutes.stream, { cutWithin: '替', times: 1 });
  const first = follow(core, desktop, { runId });
  await first.opened;
  core.runs.play(runId, 40);
  assert.deepEqual(await first.ended, { end: 'dropped', why: 'closed' });
  const before = joined(first.frames, delta);

  const afterSeq = Number(seqs(first.frames).at(-1));
  const second = follow(core, desktop, { runId, afterSeq });
  await second.opened;
  core.runs.play(runId);
  await second.ended;
  assert.deepEqual(seqs([...first.frames, ...second.frames]), upTo(6));
  const { content } = core.conversations.history('conversation-1').messages.at(-1)!;
  assert.equal(joined(second.frames, delta), content);
  assert.ok(before.length > 0 && content.startsWith(before));
});

test('each client gets the text in the form that it asked for', async t => {
  const { core, desktop } = await start(t);
  const { runId } = (await send(desktop, message('/segments'))).body.run;
  const plain = follow(core, desktop, { runId });
  const inSegments = follow(core, desktop, { runId, headers: optIns('textStream', 'replySegments') });
  await Promise.all([plain.opened, inSegments.opened]);
  core.runs.play(runId);
  await Promise.all([plain.ended, inSegments.ended]);
  const answer = joined(plain.frames, delta);
  assert.ok(answer);
  assert.equal(joined(inSegments.frames, textSegment, 'answer'), answer);
  assert.ok(joined(inSegments.frames, textSegment, 'thinking'));
  const types = new Set(plain.frames.map(one => one['type']));
  assert.ok(!types.has(textSegment) && !types.has(RUN_FRAME_TYPES.replySegment));

  const page = async (values: { after?: number; limit?: number }) =>
    (await desktop.ask(runRoutes.textSegments, runRoutes.textSegments.path({ runId, ...values }))).body;
  const whole = (await page({})).segments;
  const [top, rest] = [await page({ after: 0, limit: 2 }), await page({ after: 2, limit: 64 })];
  assert.deepEqual([top.nextAfter, rest.nextAfter, rest.terminal], [2, null, true]);
  assert.deepEqual([...top.segments, ...rest.segments], whole);
});

test('a run outlives a restart, and so does its question', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'local-core-runs-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const first = await start(t, { folder });
  const asked = await Promise.all(['Hello', '/question'].map(text => send(first.desktop, message(text))));
  const [answered, asking] = asked.map(({ body }) => body.run.runId);
  first.core.runs.playNext(function* (turn) {
    yield* opening(turn);
  });
  const { runId: forgotten } = (await send(first.desktop, message('Of a test alone'))).body.run;
  first.core.runs.play(answered, 10);
  first.core.runs.play(asking);
  await first.core.close();

  const { core, desktop } = await start(t, { folder });
  core.runs.play(answered);
  const get = async (runId: string) => (await desktop.ask(runRoutes.get, runRoutes.get.path({ runId }))).body.run;
  assert.equal((await get(answered)).status, 'succeeded');
  assert.equal((await get(asking)).waitingUser.reason, 'clarification');
  assert.equal((await get(forgotten)).status, 'failed');
  const { runId: next } = (await send(desktop, message('12'))).body.run;
  core.runs.play(asking);
  core.runs.play(next);

  const { hydrate } = conversationRoutes;
  const path = hydrate.path({ conversationId: 'conversation-1', messageLimit: 50 });
  const { messages, runs, routeDecisions, autoTitle } = (await desktop.ask(hydrate, path)).body;
  const said = messages.map((one: { role: string; content: string }) => `${one.role}: ${one.content.slice(0, 17)}`);
  assert.deepEqual(said, [
    'user: Hello',
    'user: /question',
    'user: Of a test alone',
    'assistant: ## A first answer',
    'user: 12',
    'assistant: Then plan for **1',
    'assistant: ## A first answer',
  ]);
  assert.deepEqual([runs.length, routeDecisions.length, autoTitle], [4, 3, { value: 'Hello' }]);
  for (const run of runs) {
    const { body } = await desktop.ask(runRoutes.events, runRoutes.events.path({ runId: run.runId, afterSeq: 0 }));
    assert.deepEqual(seqs(body.events), upTo(run.lastSeq));
  }
});

test('runs go on by themselves, but not for ever without the user', async t => {
  const clock = new TestClock();
  const core = await createLocalCore({ clock });
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const [answered, asking] = [await send(desktop, message('Hello')), await send(desktop, message('/question'))];
  const status = ({ body }: typeof answered) => core.runs.get(body.run.runId, core.people.user.userId)!.run.status;
  await clock.advance(60_000);
  assert.deepEqual([status(answered), status(asking)], ['succeeded', 'executing']);
  await clock.advance(600_000);
  assert.equal(status(asking), 'timed_out');
});

test('the choice of a browser lets its run go on', async t => {
  const { core, desktop } = await start(t);
  const { runId } = (await send(desktop, message('/login'))).body.run;
  core.runs.play(runId);
  const { browserPlane } = runRoutes;
  const plane = async (method: 'GET' | 'POST', body?: object) =>
    readBrowserPlaneStateResponse(
      (await desktop.ask(browserPlane, browserPlane.path({ runId }), { method, body })).body,
    );
  assert.equal((await plane('GET'))?.plane?.bindingCard?.runId, runId);
  assert.equal((await plane('POST', { choice: 'bind_desktop' }))?.choice?.choice, 'bind_desktop');
  core.runs.play(runId);
  assert.equal((await plane('GET'))?.plane?.plane, 'in_app');
});

test('a stop keeps what was written, and only once stops the run', async t => {
  const { core, desktop } = await start(t);
  const { runId } = (await send(desktop, message('Hello'))).body.run;
  core.runs.play(runId, 10);
  const cancel = (body: object) => desktop.ask(runRoutes.cancel, runRoutes.cancel.path({ runId }), { body });
  const stop = { reason: 'user_stopped_response', source: 'stop_button', cancelSource: 'user' };

  const undo = playOlderCore(core);
  assert.equal((await cancel(stop)).status, 400);
  undo();
  const { body } = await cancel(stop);
  assert.deepEqual([body.cancelled, body.run.status], [true, 'cancelled']);
  const [done, ended] = body.events;
  assert.match(done.payload.content, /^## A first answer/);
  assert.deepEqual([ended.type, ended.payload.source], ['run_cancelled', 'stop_button']);
  assert.equal((await cancel({ reason: 'again' })).body.terminalAlready, true);
  const unknown = runRoutes.cancel.path({ runId: 'unknown' });
  assert.equal((await desktop.ask(runRoutes.cancel, unknown, { body: {} })).status, 404);
});

test('Core says why it creates no run, and creates none twice', async t => {
  const { core, desktop } = await start(t);
  const sent = message('Hello');
  const first = (await send(desktop, sent)).body;
  assert.deepEqual((await send(desktop, sent)).body.events, first.events);
  const refusals: [object, number, string][] = [
    [{ ...sent, userText: 'Other' }, 409, 'assistant_run_idempotency_conflict'],
    [{ ...message('Hello'), runId: sent.runId }, 409, 'assistant_run_unique_conflict'],
    [message(' Hello'), 400, 'assistant_run_request_invalid'],
    [message('Hello', { mood: 'curious' }), 400, 'assistant_run_request_invalid'],
    [message('/upgrade'), 402, 'plan_tier_required'],
    [message('额度'), 402, 'credit_week_exhausted'],
  ];
  for (const [body, status, code] of refusals) {
    const answer = await send(desktop, body as JsonRecord);
    assert.deepEqual([answer.status, answer.body.code ?? answer.body.error.code], [status, code]);
  }
  assert.equal(core.conversations.history('conversation-1').messages.length, 1);
});

test('an attachment travels with its message, and the device that sent it proves so', async t => {
  const { core, desktop } = await start(t);
  await desktop.register();
  const headers = { [IDEMPOTENCY_KEY_HEADER]: 'm1:attachment:0' };
  const { register } = attachmentRoutes;
  const contentBase64 = Buffer.from('A note').toString('base64');
  const file = { fileName: 'a.txt', mimeType: 'text/plain', kind: 'user_file_attachment', contentBase64 };
  const add = () =>
    desktop.ask(register, register.path(), { headers, body: { conversationId: 'conversation-1', ...file } });
  const { attachmentRef } = (await add()).body;
  assert.deepEqual((await add()).body.attachmentRef, attachmentRef);

  const attested = (of: { signs: string }) => {
    const body = message(of.signs, { attachments: [attachmentRef] });
    const { deviceId } = desktop;
    const material = `${attachmentRef.attachmentId}:${attachmentRef.contentHash}`;
    const attachmentsDigest = createHash('sha256').update(material).digest('hex');
    const [signedAtMs, nonce] = [Date.now(), body.runId];
    const { userId } = core.people.user;
    const text = buildChatOriginAttestationPayloadV1({
      ...body,
      deviceId,
      userId,
      attachmentsDigest,
      signedAtMs,
      nonce,
    })!;
    const signature = desktop.signText(of.signs === 'this' ? text : `${text}.`);
    const version = CHAT_ORIGIN_ATTESTATION_V1_VERSION;
    return {
      ...body,
      originAttestation: { version, deviceId, signedAt: signedAtMs, nonce, attachmentsDigest, signature },
    };
  };
  assert.equal((await send(desktop, attested({ signs: 'other' }))).body.error.code, 'device_signature_invalid');
  const { body } = await send(desktop, attested({ signs: 'this' }));
  assert.equal(body.run.status, 'queued');
  assert.deepEqual(core.conversations.history('conversation-1').messages[0]?.['attachments'], [attachmentRef]);

  const { attachmentId } = attachmentRef;
  const { get, delete: remove } = attachmentRoutes;
  assert.equal((await desktop.ask(get, get.path({ attachmentId }))).body.contentBase64, contentBase64);
  const path = remove.path({ attachmentId, conversationId: 'conversation-1' });
  assert.equal((await desktop.ask(remove, path)).status, 204);
  assert.equal((await send(desktop, attested({ signs: 'this' }))).body.error.code, 'assistant_attachment_not_found');
});

test('a page of events names what was left out, to a client that knows such names', async t => {
  const { core, desktop } = await start(t);
  const { events } = runRoutes;
  const { runId } = (await send(desktop, message('/newer'))).body.run;
  core.runs.play(runId);
  const page = async (of: { runId: string; contract?: string }) => {
    const headers = of.contract ? { [CLIENT_CONTRACT_HEADER]: of.contract } : {};
    return (await desktop.ask(events, events.path({ runId: of.runId, afterSeq: 0 }), { headers })).body;
  };
  assert.deepEqual((await page({ runId, contract: CLIENT_CONTRACT })).skippedEvents, [
    { seq: 7, reason: 'contract_mismatch' },
  ]);
  assert.equal((await page({ runId, contract: 'c2.78.7' })).skippedEvents, undefined);
  assert.equal((await page({ runId })).skippedEvents, undefined);

  // Runs that came with their conversation replay, too.
  const { conversationId } = core.conversations.of(core.people.user.userId)[1]!;
  const old = core.conversations.history(conversationId).messages[0]!.runId;
  const replay = AssistantRunEventsPageV1(await page({ runId: old }));
  assert.ok(replay);
  validateEventPage(replay);
});
