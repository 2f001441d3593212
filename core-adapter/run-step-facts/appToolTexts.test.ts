import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  APP_CONTROL_TOOL_NAMES,
  APP_CROSS_CHAT_TOOL_NAMES,
  APP_OBSERVE_TOOL_NAMES,
} from '../../core-contracts/run-step-facts/appTools.ts';
import { ASSISTANT_RUN_TOOL_STEP_IDS } from '../../core-contracts/run-step-facts/toolStep.ts';
import {
  appControlErrorText,
  appPreviewFailureText,
  appPreviewProbeText,
  assistantRunAppToolName,
  assistantRunAppToolTitle,
  isAppControlToolName,
  isAppCrossChatToolName,
} from './appToolTexts.ts';

test('every tool of the application belongs to one family and has a title', () => {
  const families = [...APP_OBSERVE_TOOL_NAMES, ...APP_CONTROL_TOOL_NAMES, ...APP_CROSS_CHAT_TOOL_NAMES];
  const names = ASSISTANT_RUN_TOOL_STEP_IDS.map(assistantRunAppToolName).filter(name => name !== null);
  assert.deepEqual(names.toSorted(), families.toSorted());
  assert.deepEqual(assistantRunAppToolTitle('tool.app.runs.list'), { zh: '查看运行列表', en: 'View runs' });
  for (const stepId of ['tool.app.galaxy', 'tool.project.read_file', 'app.runs.list', 'tool.app.', null]) {
    assert.equal(assistantRunAppToolTitle(stepId), null, JSON.stringify(stepId));
  }
  const asked = ['app.preview.probe', 'tool.app.preview.probe', 'tool.app.chat.send', 'app.runs.list', 7];
  assert.deepEqual(asked.map(isAppControlToolName), [true, true, false, false, false]);
  assert.deepEqual(asked.map(isAppCrossChatToolName), [false, false, true, false, false]);
});

test('only codes of the tables have words', () => {
  assert.equal(appControlErrorText('app_forbidden')?.en, 'The agent is not allowed to do this');
  assert.equal(appPreviewFailureText('host_timeout')?.zh, '截图不可用：桌面应用没有及时响应');
  for (const code of ['toString', 'constructor', '__proto__', '', null]) {
    assert.equal(appControlErrorText(code), null, JSON.stringify(code));
    assert.equal(appPreviewFailureText(code), null, JSON.stringify(code));
  }
});

test('a probe of a preview says what answered, or that nothing did', () => {
  const text = (ok: boolean, status: number | null, reason: 'timeout' | null = null) =>
    appPreviewProbeText({ ok, status, reason }).en;
  assert.equal(text(true, 204), 'The preview answers (HTTP 204)');
  assert.equal(text(false, 502), 'The preview answered with an error (HTTP 502)');
  assert.equal(text(false, null, 'timeout'), 'Preview check: the preview did not answer in time');
  assert.equal(text(false, null), 'Preview check: the preview did not answer');
});
