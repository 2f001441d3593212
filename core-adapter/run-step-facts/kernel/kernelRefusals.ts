/** Refusals of the agent kernel's tool calls, read as strictly as Core writes them, and the template that tells each. */
import {
  ASSISTANT_RUN_KERNEL_AVAILABILITY_CODES,
  ASSISTANT_RUN_KERNEL_AVAILABILITY_LIMITS,
  ASSISTANT_RUN_KERNEL_DEPENDENCY_INSTALL_KINDS,
  ASSISTANT_RUN_KERNEL_DISABLED_BY_POLICY_POLICIES,
  type ASSISTANT_RUN_KERNEL_DISPATCH_CODES,
  ASSISTANT_RUN_KERNEL_NEEDS_DEVICE_REASONS,
  ASSISTANT_RUN_KERNEL_NO_LOCAL_PROJECT_TEMPLATES,
  ASSISTANT_RUN_KERNEL_PERMISSION_REASONS,
  ASSISTANT_RUN_KERNEL_RUNNER_FEATURES,
  ASSISTANT_RUN_KERNEL_UNAVAILABLE_REASONS,
  KERNEL_MCP_SERVER_ID,
  KERNEL_SETTINGS_TARGET,
  KERNEL_TEMPLATE_KEY,
} from '../../../core-contracts/run-step-facts/kernel/kernelDispatch.ts';
import { KERNEL_TOOL_NAME } from '../../../core-contracts/run-step-facts/kernel/kernelTools.ts';
import {
  exact,
  nullable,
  optional,
  orNull,
  type Read,
  type Reader,
  record,
  self,
  to,
  variants,
  where,
} from '../../../shared/reading/read.ts';
import { code, is, like, oneOf, text, time } from '../../../shared/reading/values.ts';
import { among, items } from '../../fact-forms/forms.ts';
import { deviceNodeId } from '../../fact-forms/stepIds.ts';
import { isAssistantRunKernelTemplateKey } from './kernelTemplates.ts';

const limits = ASSISTANT_RUN_KERNEL_AVAILABILITY_LIMITS;
const toolName = like(KERNEL_TOOL_NAME);
const templateKey = like(KERNEL_TEMPLATE_KEY);
const outcome = optional(is('refused'));
const none = self(() => null);
const nothingMissing = self((): string[] => []);

/** What there is to say depends on the code; the rest is null, or empty. */
const plain = {
  outcome,
  toolName,
  templateKey: orNull(templateKey),
  reason: none,
  relocated: none,
  deviceId: orNull(deviceNodeId),
  missing: nothingMissing,
  confirmationId: none,
  serverId: none,
};

/** Refusals that say how to make the tool available have these keys, those of their code, and no other. */
const available = {
  outcome,
  toolName,
  templateKey,
  relocated: none,
  missing: nothingMissing,
  confirmationId: none,
  serverId: none,
};
const userMessage = text(limits.userMessage);

const dependency = exact({
  name: text(limits.dependencyName),
  minVersion: optional(text(limits.dependencyVersion)),
  detectedAt: optional(nullable(time)),
});
const install = where(
  exact({
    kind: oneOf(ASSISTANT_RUN_KERNEL_DEPENDENCY_INSTALL_KINDS),
    actionId: optional(code(160)),
    guide: optional(text(limits.installGuide)),
  }),
  ({ kind, actionId }) => kind !== 'guide' || actionId === undefined,
);

const byCode = variants('code', {
  // A call that went to another executor was not refused for this.
  executor_offline: record({ code: is('executor_offline'), ...plain, relocated: is(false) }),
  runner_capability_missing: record({
    code: is('runner_capability_missing'),
    ...plain,
    missing: items(oneOf(ASSISTANT_RUN_KERNEL_RUNNER_FEATURES)),
  }),
  auth_required: record({ code: is('auth_required'), ...plain, serverId: orNull(like(KERNEL_MCP_SERVER_ID)) }),
  permission_denied: record({ code: is('permission_denied'), ...plain }),
  permission_required: record({
    code: is('permission_required'),
    ...plain,
    reason: oneOf(ASSISTANT_RUN_KERNEL_PERMISSION_REASONS),
    confirmationId: orNull(text(160)),
  }),
  tool_unavailable: record({
    code: is('tool_unavailable'),
    ...plain,
    reason: oneOf(ASSISTANT_RUN_KERNEL_UNAVAILABLE_REASONS),
  }),
  needs_device: to(
    exact({
      code: is('needs_device'),
      ...available,
      reason: oneOf(ASSISTANT_RUN_KERNEL_NEEDS_DEVICE_REASONS),
      deviceId: nullable(deviceNodeId),
      userMessage,
      retryable: is(true),
    }),
    ({ retryable: _, ...refusal }) => refusal,
  ),
  needs_dependency: exact({
    code: is('needs_dependency'),
    ...available,
    reason: none,
    deviceId: none,
    userMessage,
    dependency,
    install,
  }),
  disabled_by_policy: exact({
    code: is('disabled_by_policy'),
    ...available,
    reason: none,
    deviceId: none,
    userMessage,
    policy: oneOf(ASSISTANT_RUN_KERNEL_DISABLED_BY_POLICY_POLICIES),
    settingsTarget: nullable(like(KERNEL_SETTINGS_TARGET)),
  }),
} satisfies Record<(typeof ASSISTANT_RUN_KERNEL_DISPATCH_CODES)[number], Reader<unknown>>);

const refusal = to(byCode, ({ outcome: _, ...refused }) => refused);
export type AssistantRunKernelRefusal = Read<typeof refusal>;
export const readAssistantRunKernelRefusal = orNull(refusal);

export const isAssistantRunKernelAvailabilityCode = among(ASSISTANT_RUN_KERNEL_AVAILABILITY_CODES);

const forTheModel: ReadonlySet<string> = new Set(ASSISTANT_RUN_KERNEL_NO_LOCAL_PROJECT_TEMPLATES);
/** By the code and its reason, or by the code alone. */
const TEMPLATES = new Map([
  ['executor_offline', 'kernel.dispatch.executor_offline'],
  ['runner_capability_missing', 'kernel.dispatch.runner_capability_missing'],
  ['auth_required', 'kernel.dispatch.auth_required'],
  ['permission_denied', 'kernel.dispatch.user_rule_denied'],
  ['permission_required content_requested_action', 'kernel.dispatch.content_requested_action'],
  ['permission_required', 'kernel.dispatch.user_rule_approval'],
  ['tool_unavailable binding_required', 'kernel.dispatch.binding_required'],
  ['tool_unavailable strict_local_cloud_site', 'kernel.dispatch.strict_local_cloud_site'],
  ['tool_unavailable site_not_implemented', 'kernel.dispatch.site_not_implemented'],
  ['tool_unavailable no_execution_site', 'kernel.dispatch.no_execution_site'],
  ['tool_unavailable model_capability', 'kernel.dispatch.model_capability'],
]);

/** The template that tells a refusal. Without one the window shows Core's own line, and never another template. */
export function assistantRunKernelRefusalTemplateKey({
  templateKey: named,
  code: refusalCode,
  reason,
}: Pick<AssistantRunKernelRefusal, 'templateKey' | 'code' | 'reason'>): string | null {
  if (named) return isAssistantRunKernelTemplateKey(named) && !forTheModel.has(named) ? named : null;
  return TEMPLATES.get(`${refusalCode} ${reason}`) ?? TEMPLATES.get(refusalCode) ?? null;
}
