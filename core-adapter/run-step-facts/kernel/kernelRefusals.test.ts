import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ASSISTANT_RUN_KERNEL_DISABLED_BY_POLICY_POLICIES,
  ASSISTANT_RUN_KERNEL_NEEDS_DEVICE_REASONS,
  ASSISTANT_RUN_KERNEL_RUNNER_FEATURES,
} from '../../../core-contracts/run-step-facts/kernel/kernelDispatch.ts';
import { assistantRunKernelRefusalTemplateKey, readAssistantRunKernelRefusal } from './kernelRefusals.ts';

const toolName = 'project.run_command';
const deviceId = `device_node_${'a'.repeat(32)}`;
const [feature] = ASSISTANT_RUN_KERNEL_RUNNER_FEATURES;
const plain = {
  toolName,
  templateKey: null,
  reason: null,
  relocated: null,
  deviceId: null,
  missing: [],
  confirmationId: null,
  serverId: null,
};
const told = { toolName, templateKey: 'kernel.dispatch.needs', userMessage: 'Connect a computer.' };
const dependency = { name: 'ffmpeg', detectedAt: null };
const device = { ...told, code: 'needs_device', reason: ASSISTANT_RUN_KERNEL_NEEDS_DEVICE_REASONS[0], retryable: true };
const program = { ...told, code: 'needs_dependency', dependency, install: { kind: 'guide', guide: 'brew install' } };
const policy = { ...told, code: 'disabled_by_policy', policy: ASSISTANT_RUN_KERNEL_DISABLED_BY_POLICY_POLICIES[0] };

test('a refusal has the fields of its code', () => {
  const asked = { code: 'permission_required', reason: 'content_requested_action' };
  const rows: [sent: object, read: object][] = [
    [{ code: 'permission_denied', outcome: 'refused', reason: 'any', serverId: 'git', newer: 1 }, {}],
    [
      { code: 'tool_unavailable', reason: 'no_execution_site', deviceId },
      { reason: 'no_execution_site', deviceId },
    ],
    [{ code: 'executor_offline', relocated: false, deviceId: 'mine' }, { relocated: false }],
    [{ code: 'runner_capability_missing', missing: [feature, 'more', 1] }, { missing: [feature] }],
    [{ code: 'runner_capability_missing', missing: feature }, {}],
    [
      { ...asked, confirmationId: 'x'.repeat(160) },
      { reason: asked.reason, confirmationId: 'x'.repeat(160) },
    ],
    [{ ...asked, confirmationId: 'x'.repeat(161) }, { reason: asked.reason }],
    [{ code: 'auth_required', serverId: 'git.hub', templateKey: 'a b' }, { serverId: 'git.hub' }],
    [{ code: 'auth_required', serverId: 'x'.repeat(129), templateKey: 'a.b' }, { templateKey: 'a.b' }],
  ];
  for (const [sent, read] of rows) {
    const { code } = sent as { code: string };
    assert.deepEqual(readAssistantRunKernelRefusal({ ...sent, toolName }), { code, ...plain, ...read });
  }
});

test('a refusal that tells how to go on is read whole', () => {
  const fields = { ...plain, ...told };
  const rows: [sent: object, read: object][] = [
    [
      { ...device, outcome: 'refused', deviceId },
      { ...fields, code: device.code, reason: device.reason, deviceId },
    ],
    [program, { ...fields, ...program }],
    [
      { ...policy, settingsTarget: null },
      { ...fields, ...policy, settingsTarget: null },
    ],
  ];
  for (const [sent, read] of rows) assert.deepEqual(readAssistantRunKernelRefusal(sent), read, JSON.stringify(sent));
});

test('what Core would not write is no refusal', () => {
  const refused: object[] = [
    { code: 'permission_denied', toolName, outcome: 'ok' },
    { code: 'permission_denied', toolName: 'a tool' },
    { code: 'constructor', toolName },
    { code: 'tool_unavailable', toolName, reason: 'newer' },
    { code: 'permission_required', toolName },
    { code: 'executor_offline', toolName },
    { code: 'executor_offline', toolName, relocated: true },
    device,
    { ...device, deviceId: 'mine' },
    { ...device, deviceId: null, retryable: false },
    { ...device, deviceId: null, relocated: null },
    { ...device, deviceId: null, userMessage: '' },
    { ...program, install: { kind: 'guide', actionId: 'install.ffmpeg' } },
    { ...program, install: { kind: 'guide', guide: '' } },
    { ...program, dependency: { ...dependency, detectedAt: 'today' } },
    { ...program, dependency: { ...dependency, size: 1 } },
    { ...program, templateKey: undefined },
    policy,
    { ...policy, settingsTarget: 'Tools' },
  ];
  for (const sent of refused) assert.equal(readAssistantRunKernelRefusal(sent), null, JSON.stringify(sent));
});

test('the template follows from the code only when the refusal names none', () => {
  const rows: [code: string, reason: string | null, named: string | null, key: string | null][] = [
    ['permission_denied', null, null, 'kernel.dispatch.user_rule_denied'],
    ['permission_required', 'content_requested_action', null, 'kernel.dispatch.content_requested_action'],
    ['permission_required', 'side_effect', null, 'kernel.dispatch.user_rule_approval'],
    ['tool_unavailable', 'model_capability', null, 'kernel.dispatch.model_capability'],
    ['tool_unavailable', 'not_registered', null, null],
    ['needs_device', 'no_device', null, null],
    ['permission_denied', null, 'kernel.dispatch.executor_offline', 'kernel.dispatch.executor_offline'],
    ['permission_denied', null, 'kernel.dispatch.no_local_folder', null],
    ['permission_denied', null, 'kernel.dispatch.newer', null],
  ];
  for (const [code, reason, templateKey, key] of rows) {
    const refusal = { code, reason, templateKey } as Parameters<typeof assistantRunKernelRefusalTemplateKey>[0];
    assert.equal(assistantRunKernelRefusalTemplateKey(refusal), key, JSON.stringify(refusal));
  }
});
