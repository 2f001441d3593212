import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AGENT_RUN_VERIFICATION_LIMITS } from '../../../core-contracts/factValues.ts';
import { readLocalFact } from '../../run-stream/state/eventReaders.ts';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import {
  readAssistantRunAgentVerification,
  readAssistantRunDesktopStepRefused,
  readAssistantRunScreenshot,
} from './runObservations.ts';

const hex = '0a'.repeat(16);
const words = (text: string) => ({ zh: text, en: text });

test('the checks of a task are read one by one, up to their number', () => {
  const most = AGENT_RUN_VERIFICATION_LIMITS.checks;
  const sent = {
    stepId: 'agent.task.verification',
    phase: 'agent',
    taskId: `agent_run_${hex}`,
    status: 'failed',
    stepKey: 'verify',
    met: 0,
    total: 0,
  };
  const check = { stepKey: 'build', met: true };
  const checks = (entries: unknown) => readAssistantRunAgentVerification({ ...sent, checks: entries })?.checks.length;
  const rows: [sent: unknown, read: number][] = [
    ['none', 0],
    [[check, null, { ...check, met: 1 }, check], 2],
    [Array.from({ length: 2 * most + 1 }, () => check), most],
    [[...Array.from({ length: 2 * most }, () => null), check], 0],
  ];
  for (const [entries, read] of rows) assert.equal(checks(entries), read, JSON.stringify(entries));
  const { met, total, order } = readAssistantRunAgentVerification(sent) ?? {};
  assert.deepEqual([met, total, order], [0, null, null]);
  for (const more of [{ phase: 'tool' }, { taskId: undefined }, { stepKey: 'plan' }, { status: 'started' }]) {
    assert.equal(readAssistantRunAgentVerification({ ...sent, ...more }), null, JSON.stringify(more));
  }
});

test('a desktop call that did not run is one line', () => {
  const sent = { stepId: 'desktop.step.refused', displayTitle: { zh: '点击', en: 'Click' }, reasonCode: 'not_front' };
  assert.deepEqual(readAssistantRunDesktopStepRefused({ ...sent, mode: 'yolo', toolName: 'desktop.Click' }), {
    displayTitle: sent.displayTitle,
    reasonCode: 'not_front',
    mode: null,
    toolName: null,
    toolCallId: null,
    line: sent.displayTitle,
  });
  const full = {
    ...sent,
    mode: 'ask',
    toolName: 'desktop.click',
    localizedDetail: { zh: '不在前台', en: 'Not in front' },
  };
  const read = readAssistantRunDesktopStepRefused(full);
  assert.deepEqual([read?.mode, read?.toolName], ['ask', 'desktop.click']);
  assert.deepEqual(read?.line, { zh: '点击：不在前台', en: 'Click: Not in front' });
  assert.equal(readAssistantRunDesktopStepRefused({ ...sent, displayTitle: words(' ') }), null);
  assert.equal(readAssistantRunDesktopStepRefused({ ...sent, reasonCode: 'no code' }), null);
});

test('a kept screenshot needs its reference, and is kept in the run as it was sent', () => {
  const localRef = `runner_evidence_${hex}`;
  const sent = { stepId: 'tool.screenshot', phase: 'tool', status: 'completed', screenshot: { localRef }, newer: 1 };
  const read = readAssistantRunScreenshot({ ...sent, loopRound: 65, purpose: 'verify', deviceTaskId: 'a/b' });
  assert.deepEqual(
    [read?.screenshot.ref, read?.loopRound, read?.purpose, read?.deviceTaskId],
    [localRef, null, 'verify', null],
  );
  const both = { localRef, attachmentId: `browser_attachment_${hex}` };
  for (const more of [{ screenshot: both }, { screenshot: null }, { status: 'started' }, { phase: 'agent' }]) {
    assert.equal(readAssistantRunScreenshot({ ...sent, ...more }), null, JSON.stringify(more));
  }
  const event = stepEvent(sent);
  assert.equal(readLocalFact(event), event);
  assert.equal(readLocalFact({ ...event, ninth: 1 }), null);
});
