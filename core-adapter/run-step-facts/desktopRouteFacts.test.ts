import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  parseAssistantRunDesktopEvent,
  readAssistantDesktopBrowserFacts,
  readAssistantDesktopHandover,
  readAssistantRunDesktopStep,
} from './desktopRouteFacts.ts';
import { assistantDesktopStepGroups, summarizeAssistantRunDesktop } from './desktopRun.ts';

const hex = '0123456789abcdef0123456789abcdef';
const type = 'run_progress_step';
const expiresAt = '2026-01-01T00:00:00Z';
const base = { phase: 'desktop', status: 'started' };
const summary = { ordinal: 1, stage: 1, capability: 'desktop.click', label: 'Save', coreInserted: true };
const planned = (more: object) => ({ stepId: 'desktop.plan', ...base, ...more });
const stepped = (more: object) => ({ stepId: 'desktop.step', ...base, step: summary, ...more });
const planBlock = {
  kind: 'command_plan',
  commandId: `command_${hex}`,
  planId: `command_plan_${hex}`,
  authorizationVersion: 1,
  confirmationChallenge: hex + hex,
  stage: 6,
  stepOrdinals: [1, 16],
  expiresAt,
};
const stepBlock = {
  kind: 'device_task',
  commandId: `command_${hex}`,
  taskId: 'task-1',
  confirmationId: `device_confirmation_${hex}`,
  argumentsDigest: hex + hex,
  requiresExplicitDecision: true,
  ready: false,
  expiresAt,
};

const readPlan = (more: object) => {
  const view = readAssistantRunDesktopStep(planned(more));
  assert.equal(view?.stepId, 'desktop.plan');
  return view;
};
const readStep = (more: object) => {
  const view = readAssistantRunDesktopStep(stepped(more));
  assert.equal(view?.stepId, 'desktop.step');
  return view;
};

test('a confirmation is taken whole or not at all', () => {
  const { kind: _, ...plan } = planBlock;
  assert.deepEqual(readPlan({ confirmation: planBlock }).confirmation, plan);
  const broken = [
    { stepOrdinals: Array(17).fill(1) },
    { stepOrdinals: [] },
    { stage: 7 },
    { ninth: 1 },
    { authorizationVersion: 0 },
    { kind: 'device_task' },
    { expiresAt: 'soon' },
  ];
  for (const more of broken)
    assert.equal(readPlan({ confirmation: { ...planBlock, ...more } }).confirmation, null, JSON.stringify(more));

  const { kind: __, ...step } = stepBlock;
  assert.deepEqual(readStep({ confirmation: stepBlock }).confirmation, step);
  for (const more of [{ ready: undefined }, { taskId: '' }, { ninth: 1 }]) {
    assert.equal(readStep({ confirmation: { ...stepBlock, ...more } }).confirmation, null, JSON.stringify(more));
  }
});

test('every other fact of a plan or a step degrades alone', () => {
  const attachmentId = `device_attachment_${hex}`;
  const attachment = { ordinal: 1, purpose: 'screenshot_after', attachmentId };
  const { outcome } = readPlan({
    outcome: {
      succeeded: 17,
      failed: 0,
      attachments: [...Array(63).fill(null), attachment, attachment],
      verification: { achieved: true, confidence: 0.1, observed: 'x'.repeat(501), basis: 'guess' },
    },
  });
  assert.deepEqual(outcome, {
    succeeded: null,
    failed: 0,
    notRun: null,
    failureCode: null,
    attachments: [attachment],
    verification: { achieved: true, confidence: 0.1, observed: '', attachmentId: null, passed: false },
  });

  const command = {
    command: 'ls',
    cwdScope: 'home',
    exitCode: 256,
    timedOut: 1,
    stdoutTail: ' a\n',
    stderrTail: 'x'.repeat(801),
  };
  const step = readStep({
    command,
    evidence: { clipboardAttachmentId: attachmentId, beforeScreenshotAttachmentId: attachmentId, other: attachmentId },
    displayTitle: { zh: '保存', en: 'x'.repeat(121) },
    batch: { index: 3, count: 2 },
  });
  assert.deepEqual(step.command, { ...command, exitCode: null, timedOut: false, stderrTail: '' });
  assert.deepEqual(
    step.attachments.map(({ purpose }) => purpose),
    ['screenshot_before', 'clipboard_text'],
  );
  assert.equal(step.displayTitle, null);
  assert.equal(step.batch, null);

  const titles: [object, boolean][] = [
    [{ zh: '保存', en: '😀'.repeat(120) }, true],
    [{ zh: '保存', en: ' Save' }, false],
    [{ zh: '保存', en: 'Save', fr: 'x' }, false],
  ];
  for (const [displayTitle, reads] of titles) {
    assert.deepEqual(
      readStep({ displayTitle }).displayTitle,
      reads ? displayTitle : null,
      JSON.stringify(displayTitle),
    );
  }

  const point = (relativeTarget: object) => readStep({ step: { ...summary, relativeTarget } }).step.relativeTarget;
  assert.deepEqual(point({ kind: 'screen_fraction', x: 0, y: 1 }), { x: 0, y: 1 });
  assert.equal(point({ kind: 'screen_fraction', x: 0, y: 1.1 }), null);
});

test('the identity of a plan or a step is strict', () => {
  for (const good of [planned({}), stepped({})]) {
    const input = stepEvent(good);
    assert.equal(parseAssistantRunDesktopEvent(input), input);
  }
  const refused = [
    planned({ status: 'unheard_of' }),
    planned({ phase: 'tool' }),
    stepped({ step: { ...summary, ordinal: 17 } }),
    stepped({ step: null }),
    stepped({ stepId: 'desktop.step.refused' }),
  ];
  for (const payload of refused) {
    assert.equal(parseAssistantRunDesktopEvent(stepEvent(payload)), null, JSON.stringify(payload));
    assert.equal(readAssistantRunDesktopStep(payload), null, JSON.stringify(payload));
  }
});

test('browser facts and hand-overs read whole', () => {
  const browser = { preference: 'auto', plane: 'in_app', inAppUnavailableReason: null };
  assert.deepEqual(readAssistantDesktopBrowserFacts(browser), browser);
  assert.equal(readAssistantDesktopBrowserFacts({ preference: 'auto', plane: 'in_app' }), null);
  const handover = { kind: 'sign_in', instruction: { zh: '请登录', en: 'Sign in' } };
  assert.deepEqual(readAssistantDesktopHandover(handover), handover);
  assert.equal(readAssistantDesktopHandover({ ...handover, third: 1 }), null);
});

test('clearing a field and typing into it is one action', () => {
  const step = (ordinal: number, what: string, coreInserted: boolean, stage = 1) => ({
    ordinal,
    stage,
    capability: `desktop.${what}` as 'desktop.key',
    risk: null,
    riskReasons: [],
    label: `${what} ${ordinal}`,
    coreInserted,
    relativeTarget: null,
  });
  const cases: [ReturnType<typeof step>[], number[][]][] = [
    [[step(3, 'type', false), step(1, 'click', true), step(2, 'key', true)], [[1, 2, 3]]],
    [[step(1, 'key', true), step(3, 'type', false)], []],
    [[step(1, 'key', true), step(2, 'type', false, 2)], []],
    [[step(1, 'key', true), step(2, 'type', true)], []],
    [[step(1, 'key', true), step(2, 'scroll', false), step(3, 'type', false)], []],
    [[step(1, 'key', true), step(3, 'click', true), step(4, 'type', false)], [[3, 4]]],
  ];
  for (const [steps, ordinals] of cases) {
    const groups = assistantDesktopStepGroups(steps);
    assert.deepEqual(
      groups.map(group => group.ordinals),
      ordinals,
    );
    for (const group of groups) {
      const leader = steps.find(({ ordinal }) => ordinal === group.ordinals[0]);
      assert.deepEqual(
        [group.leaderOrdinal, group.typeOrdinal, group.label],
        [leader?.ordinal, group.ordinals.at(-1), leader?.label],
      );
    }
  }
});

test('a desktop run shows its latest facts and no answered confirmation', () => {
  const title = { zh: '保存', en: 'Save' };
  const second = { ...summary, ordinal: 2, capability: 'desktop.type', coreInserted: false };
  const run = summarizeAssistantRunDesktop([
    { type, seq: 4, payload: stepped({ status: 'completed' }) },
    { type, seq: 1, payload: planned({ mode: 'ask', steps: [second, summary], confirmation: planBlock }) },
    { type, seq: 2, payload: planned({ status: 'confirmed' }) },
    { type, seq: 3, payload: stepped({ displayTitle: title, confirmation: stepBlock }) },
  ]);
  assert.equal(run?.plan?.mode, 'ask');
  assert.equal(run.plan.confirmation, null);
  assert.deepEqual(
    run.steps.map(({ key, latest }) => [key, latest?.status, latest?.displayTitle, latest?.confirmation]),
    [
      ['desktop.step:1', 'completed', title, null],
      ['desktop.step:2', undefined, undefined, undefined],
    ],
  );
  assert.equal(run.groups.length, 1);
  assert.equal(summarizeAssistantRunDesktop([]), null);
});
