import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepFeedback } from '../conversation-facts/testing/stepFeedback.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import { assistantRunToolDataPolicyText } from './toolDataPolicy.ts';
import {
  assistantRunToolKind,
  assistantRunToolRelayedByCore,
  isAssistantRunRemoteOrigin,
  parseAssistantRunToolStepEvent,
  readAssistantRunToolStep,
} from './toolStepFacts.ts';

const toolCallId = 'agent_tool_call_0123456789abcdef0123456789abcdef';
const step = { stepId: 'tool.project.read_file', phase: 'tool', status: 'completed', toolCallId };
const browserAction = {
  plane: 'in_app',
  tool: 'browser.back',
  kind: 'back',
  tabRef: null,
  url: null,
  label: '后退',
  seq: 1,
  outcome: 'done',
};

test('a tool step keeps its identity and what reads of the rest', () => {
  assert.deepEqual(readAssistantRunToolStep({ ...step, newer: 1, command: 'ls', target: {}, order: -1 }), {
    stepId: step.stepId,
    toolCallId,
    status: 'completed',
    kind: 'file',
    order: null,
    resultCode: null,
    publicTitle: null,
    publicDetail: null,
    command: null,
    web: null,
    device: null,
    capability: null,
    approval: null,
    app: null,
    document: null,
    remote: false,
  });
  const origin = { surface: 'web', viaRelay: true };
  const view = readAssistantRunToolStep({
    ...step,
    stepId: 'tool.browser.back',
    order: 3,
    resultCode: 'of_a_newer_core',
    origin,
    host: 'core',
    browserAction,
  });
  assert.equal(view?.kind, 'web');
  assert.equal(view?.resultCode, 'of_a_newer_core');
  assert.equal(view?.remote, true);
  assert.deepEqual(view?.browserAction, browserAction);
  assert.equal(assistantRunToolRelayedByCore(view ?? {}), true);
  assert.equal(readAssistantRunToolStep({ ...step, browserAction })?.browserAction, undefined);
  const refused: object[] = [
    { phase: 'agent' },
    { stepId: 'tool.galaxy.explore' },
    { status: 'dreaming' },
    { toolCallId: 'agent_tool_call_1' },
  ];
  for (const more of refused) {
    assert.equal(readAssistantRunToolStep({ ...step, ...more }), null, JSON.stringify(more));
    assert.equal(parseAssistantRunToolStepEvent(stepEvent({ ...step, ...more })), null, JSON.stringify(more));
  }
  const event = stepEvent({ ...step, newer: 1 });
  assert.equal(parseAssistantRunToolStepEvent(event), event);
});

test('only a settled step that wrote files keeps feedback on them', () => {
  const write = { ...step, stepId: 'tool.project.write_file', feedback: stepFeedback };
  const cases: [more: object, kept: object | undefined][] = [
    [{}, stepFeedback],
    [{ status: 'failed' }, stepFeedback],
    [{ status: 'started' }, undefined],
    [{ stepId: 'tool.project.delete_file' }, undefined],
    [{ feedback: { ...stepFeedback, newer: 1 } }, undefined],
  ];
  for (const [more, kept] of cases)
    assert.deepEqual(readAssistantRunToolStep({ ...write, ...more })?.feedback, kept, JSON.stringify(more));
});

test('a call is drawn as one of a family', () => {
  const device = (capability: string) => ({
    device: { ...readAssistantRunToolStep({ ...step, device: { capability } })!.device! },
  });
  const cases: [string, object, string][] = [
    ['tool.sandbox.run_check', {}, 'command'],
    ['tool.device.request_action', device('desktop.run_command'), 'command'],
    ['tool.device.request_action', device('desktop.click'), 'desktop'],
    ['tool.memory.save', {}, 'memory'],
    ['tool.browser.act', {}, 'web'],
    ['tool.app.runs.list', {}, 'app'],
    ['tool.document.read', {}, 'file'],
  ];
  for (const [stepId, facts, kind] of cases)
    assert.equal(assistantRunToolKind(stepId, facts), kind, JSON.stringify(stepId));
});

test('only a whole origin makes a call a remote one', () => {
  const cases: [unknown, boolean][] = [
    [{ surface: 'ios', viaRelay: true, actor: 'user' }, true],
    [{ surface: 'ios', viaRelay: false }, false],
    [{ surface: 'ios', viaRelay: true, actor: 'ghost' }, false],
    [{ surface: 'ios', viaRelay: true, more: 1 }, false],
    [null, false],
  ];
  for (const [origin, remote] of cases)
    assert.equal(isAssistantRunRemoteOrigin({ origin }), remote, JSON.stringify(origin));
});

test('a refusal by the data policy says whether reading would have been allowed', () => {
  const text = (policyId: 'strict_local' | 'local_project_minimal_context') =>
    assistantRunToolDataPolicyText({ policyId, toolFamily: 'mcp' });
  assert.deepEqual(text('strict_local'), {
    zh: '这个文件夹的数据策略（严格本地）不允许使用MCP 工具，未调用',
    en: "The folder's data policy (strictly local) does not allow MCP tools here; it was not called",
  });
  assert.deepEqual(text('local_project_minimal_context'), {
    zh: '这个文件夹的数据策略（不上传项目副本，只发最小上下文）不允许写入类的MCP 工具调用，未调用',
    en: "The folder's data policy (no copy of the project, minimal context only) does not allow writing calls to MCP tools here; it was not called",
  });
  assert.equal(assistantRunToolDataPolicyText(null), null);
});
