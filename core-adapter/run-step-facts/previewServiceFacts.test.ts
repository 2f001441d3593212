import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import {
  ASSISTANT_RUN_PREVIEW_SERVICE_DIRECT_REASONS,
  ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID,
  ASSISTANT_RUN_PREVIEW_SERVICE_OPEN_ISSUES,
  ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID,
  ASSISTANT_RUN_PREVIEW_SERVICE_RUNTIME_REASONS,
  ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_ENTRIES,
  ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_REASONS,
  buildAssistantRunPreviewServiceDecision,
  keptAssistantRunPreviewServicePayload,
  readAssistantRunPreviewServiceNotNeeded,
  readAssistantRunPreviewServiceProposed,
  readAssistantRunPreviewServiceResponse,
} from './previewServiceFacts.ts';

const [reason, other] = ASSISTANT_RUN_PREVIEW_SERVICE_RUNTIME_REASONS;
const path = runRoutes.previewService.path({ runId: 'r1' });
const asked = {
  stepId: ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID,
  kind: 'dev_server',
  reasons: [reason, other],
  reason,
  consent: 'required',
  outcome: 'awaiting_user',
  verification: 'not_run',
  decision: { path },
  command: 'npm run dev',
  port: 5173,
  nextAction: { kind: 'start_preview', command: 'npm run dev', mode: 'dev_server', title: 'x'.repeat(130) },
  history: { starts: 3, failures: 5 },
};
const failed = {
  ...asked,
  consent: 'remembered',
  outcome: 'failed',
  verification: 'failed',
  failureCode: 'port_busy',
  decision: null,
};

test('a proposed service', () => {
  const { stepId: _, decision: __, ...fields } = asked;
  assert.deepEqual(readAssistantRunPreviewServiceProposed(asked), {
    ...fields,
    failureCode: null,
    decisionPath: path,
    nextAction: { ...asked.nextAction, title: 'x'.repeat(120) },
    history: { starts: 3, failures: 3 },
    localizedDetail: null,
  });
  assert.equal(readAssistantRunPreviewServiceProposed(failed)?.failureCode, 'port_busy');
});

test('a proposed service whose facts contradict each other is refused', () => {
  const refused = [
    { ...asked, outcome: 'started' },
    { ...asked, verification: 'passed' },
    { ...asked, decision: undefined },
    { ...asked, decision: { path: runRoutes.previewService.template.replace(':runId', '..') } },
    { ...asked, reasons: Array(7).fill(reason) },
    { ...asked, reasons: [reason, reason] },
    { ...asked, reason: other },
    { ...asked, reasons: [ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_REASONS[0]] },
    { ...asked, failureCode: 'x' },
    { ...failed, failureCode: undefined },
    { ...failed, failureCode: 7 },
    { ...failed, decision: { path } },
  ];
  for (const payload of refused)
    assert.equal(readAssistantRunPreviewServiceProposed(payload), null, JSON.stringify(payload));
});

test('what cannot be shown of a proposed service is left out', () => {
  const read = (more: object) => {
    const { command, port, nextAction } = readAssistantRunPreviewServiceProposed({ ...asked, ...more })!;
    return [command, port, nextAction && 'action'];
  };
  assert.deepEqual(read({ command: 'npm run dev\nrm -rf .' }), [null, 5173, null]);
  assert.deepEqual(read({ port: 80 }), ['npm run dev', null, 'action']);
  assert.deepEqual(read({ nextAction: { ...asked.nextAction, command: 'other' } }), ['npm run dev', 5173, null]);
  assert.deepEqual(read({ nextAction: { ...asked.nextAction, mode: 'static' } }), ['npm run dev', 5173, null]);
});

const fileOpen = {
  method: 'headless_file_open_v1',
  state: 'passed',
  loaded: true,
  consoleErrors: 0,
  failedRequests: 0,
  blockedRequests: 0,
  outsideRootRequests: 0,
};
const direct = {
  stepId: ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID,
  reason: ASSISTANT_RUN_PREVIEW_SERVICE_DIRECT_REASONS[0],
  entry: ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_ENTRIES[0],
  openCheck: { method: 'structural', state: 'passed', issues: ['newer'] },
};

test('an entry that opens directly', () => {
  const issues = [ASSISTANT_RUN_PREVIEW_SERVICE_OPEN_ISSUES[0]];
  const { method: _, ...opened } = fileOpen;
  assert.deepEqual(readAssistantRunPreviewServiceNotNeeded({ ...direct, fileOpen }), {
    reason: direct.reason,
    entry: direct.entry,
    openCheck: { state: 'passed', issues: [], missingLocalRefs: 0 },
    fileOpen: opened,
    localizedDetail: null,
  });
  assert.equal(readAssistantRunPreviewServiceNotNeeded(direct)?.fileOpen, null);
  const refused = [
    { openCheck: { ...direct.openCheck, state: 'failed' } },
    { openCheck: { ...direct.openCheck, issues } },
    { fileOpen: null },
    { fileOpen: { ...fileOpen, more: 1 } },
    { fileOpen: { ...fileOpen, consoleErrors: 100_001 } },
  ];
  for (const change of refused)
    assert.equal(readAssistantRunPreviewServiceNotNeeded({ ...direct, ...change }), null, JSON.stringify(change));
});

test("the run's state keeps the values of a readable fact as they were sent", () => {
  assert.deepEqual(keptAssistantRunPreviewServicePayload({ ...asked, newer: 1 }), asked);
  assert.deepEqual(keptAssistantRunPreviewServicePayload({ newer: 1, ...direct }), direct);
  assert.equal(keptAssistantRunPreviewServicePayload({ ...asked, outcome: 'started' }), null);
});

test("the user's decision, and Core's answer to it", () => {
  const build = buildAssistantRunPreviewServiceDecision;
  assert.deepEqual([build('skip'), build('skip', { state: 'started' })], [{ decision: 'skip' }, null]);
  assert.deepEqual(build('start'), { decision: 'start' });
  const failure = (failureCode: string) => ({ decision: 'start', outcome: { state: 'failed', failureCode } });
  assert.deepEqual(build('start', { state: 'failed', failureCode: 'a b' }), failure('preview_not_started'));
  assert.deepEqual(build('start', { state: 'failed', failureCode: 'port_busy' }), failure('port_busy'));

  const read = readAssistantRunPreviewServiceResponse;
  const record = { decision: 'start', outcome: 'started', source: 'user', updatedAt: 'now' };
  assert.deepEqual(read({ ok: true, consentRemembered: false, record, history: { starts: 3, failures: 5 } }), {
    record: { ...record, failureCode: null },
    consentRemembered: false,
    history: { starts: 3, failures: 5 },
  });
  assert.deepEqual(read({ ok: true, consentRemembered: true, record: {} }), {
    record: null,
    consentRemembered: true,
    history: { starts: 0, failures: 0 },
  });
  assert.deepEqual([read({ ok: true }), read({ consentRemembered: true })], [null, null]);
});
