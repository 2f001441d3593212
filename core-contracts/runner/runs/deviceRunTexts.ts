/**
 * What the person is told of a run on their own computer. Core writes the same sentences.
 * The code `kernel_model_request_too_large` and the form of `CORE_REJECTION_CODE` are assumed.
 */
import type { Bilingual } from '../../../shared/bilingual.ts';
import { cut } from '../../../shared/reading/values.ts';
import { ASSISTANT_AGENT_NEXT_ACTION_LIMITS } from '../../run-step-facts/agent-task/agentNextActions.ts';
import {
  ASSISTANT_AGENT_COMMAND_NEEDS_SHELL,
  ASSISTANT_AGENT_TASK_VERIFICATION_FAILED,
} from '../../run-step-facts/agent-task/agentTaskSteps.ts';

type Texts = Readonly<Record<string, Bilingual>>;
const deviceText = (zh: string, en: string): Bilingual => Object.freeze({ zh, en });
/** A table's own row. */
const rowOf = (table: Texts, key: unknown): Bilingual | null =>
  typeof key === 'string' && Object.hasOwn(table, key) ? (table[key] ?? null) : null;

/** By the reason of the pause. */
export const DEVICE_RUN_PAUSE_TEXT: Texts = {
  model_unreachable: {
    zh: '设备上的运行已暂停：模型暂时不可达',
    en: 'The run on your device paused: the model is temporarily unreachable',
  },
  runner_restarted: {
    zh: '设备上的运行已暂停：Runner 重启',
    en: 'The run on your device paused: the Local Runner restarted',
  },
  lease_expired: {
    zh: '设备上的运行已暂停：租约过期',
    en: 'The run on your device paused: its lease expired',
  },
  approval_required: {
    zh: '设备上的运行已暂停：等待你批准',
    en: 'The run on your device paused: waiting for your approval',
  },
  budget_confirmation: {
    zh: '设备上的运行已暂停：等待预算确认',
    en: 'The run on your device paused: waiting for a budget confirmation',
  },
  clarification_required: {
    zh: '设备上的运行已暂停：等待你回答一个问题',
    en: 'The run on your device paused: waiting for your answer to a question',
  },
  context_capacity: {
    zh: '设备上的运行已暂停：上下文已满（已压缩一次仍不够）',
    en: 'The run on your device paused: its context is full (one compaction was not enough)',
  },
  user_input: {
    zh: '设备上的运行已暂停：等待你的回复',
    en: 'The run on your device paused: waiting for your reply',
  },
  executor_offline: {
    zh: '设备上的运行已暂停：执行设备离线',
    en: 'The run on your device paused: the executing device is offline',
  },
  inactive: {
    zh: '设备上的运行已暂停：长时间没有活动',
    en: 'The run on your device paused: no activity for a long time',
  },
};

export const AGENT_TASK_PLAN_CHECKS_INVALID_CODE = 'agent_task_plan_checks_invalid';
/** Failures of a step that must not read as failures of the model. */
export const AGENT_STEP_FAILURE_TEXT: Texts = {
  agent_model_core_rate_limited: {
    zh: 'VeskBrell 当前请求较多，已自动重试',
    en: 'VeskBrell is busy right now; the request was retried automatically',
  },
  agent_model_core_rejected: {
    zh: 'VeskBrell 拒绝了这次模型调用，这不是模型问题，请检查 VeskBrell 服务版本或配置',
    en: 'VeskBrell refused this model call; this is not a model problem — check the VeskBrell service version or configuration',
  },
  step_checks_unmet: {
    zh: '这一步声称完成，但验收检查没有符合预期的命令回执，未被接受',
    en: 'The step said it was done, but its acceptance checks had no command receipt with the expected exit code',
  },
  agent_task_plan_checks_invalid: {
    zh: '计划里的验收命令不适用（例如对 HTML 用 node --check），Vesk 让模型重新制定了计划',
    en: "The plan's acceptance checks could not work (e.g. node --check on HTML), so Vesk asked for a new plan",
  },
  agent_task_tool_rounds_exceeded: {
    zh: '这一步用完了全部工具轮次仍没有完成',
    en: 'The step used all its tool rounds without finishing',
  },
  agent_task_tool_rejected_limit: {
    zh: '这一步被拒绝或无效的工具调用过多',
    en: 'The step made too many refused or invalid tool calls',
  },
  agent_task_final_answer_missing: {
    zh: '这一步没有提交结果',
    en: 'The step never submitted its result',
  },
  agent_task_no_progress: {
    zh: '最近几步没有任何进展',
    en: 'The last steps made no progress',
  },
};

/** Why a run ended when a step did, with what the person can do next. */
export const DEVICE_RUN_STEP_FAILED_TEXT: Texts = {
  step_checks_unmet: {
    zh: '这台电脑上的运行没有完成：有一步的验收检查没有通过。这一步已做的改动保留在项目文件夹里；如果结果符合预期可以按现状接受，也可以让 Vesk 重试这一步',
    en: 'The run on your computer did not finish: a step did not pass its acceptance checks. The changes it made stay in the project folder; accept them as they are if they look right, or let Vesk retry the step',
  },
  agent_task_tool_rounds_exceeded: {
    zh: '这台电脑上的运行没有完成：有一步用完了全部工具轮次。已做的改动保留在项目文件夹里；可以把要求拆小后重试',
    en: 'The run on your computer did not finish: a step used all its tool rounds. The changes made so far stay in the folder; retry with a smaller request',
  },
  agent_task_tool_rejected_limit: {
    zh: '这台电脑上的运行没有完成：有一步的工具调用被拒绝太多次。已做的改动保留在项目文件夹里；请查看被拒绝的操作后重试',
    en: 'The run on your computer did not finish: a step had too many refused tool calls. The changes made so far stay in the folder; check the refused actions and retry',
  },
  agent_task_final_answer_missing: {
    zh: '这台电脑上的运行没有完成：有一步没有提交结果。已做的改动保留在项目文件夹里；可以重试这一步',
    en: 'The run on your computer did not finish: a step never submitted its result. The changes made so far stay in the folder; retry the step',
  },
  agent_task_no_progress: {
    zh: '这台电脑上的运行没有完成：最近几步没有任何进展。已做的改动保留在项目文件夹里；可以换个说法或把要求拆小后重试',
    en: 'The run on your computer did not finish: the last steps made no progress. The changes made so far stay in the folder; rephrase or split the request and retry',
  },
};

/** The run's references to files on this computer did not hold. */
export const DEVICE_RUN_DEVICE_LOCAL_ATTACHMENT_CODES = [
  'device_local_attachments_runner_unsupported',
  'device_local_attachment_ref_invalid',
  'device_local_attachment_device_mismatch',
  'device_runner_device_local_attachment_missing',
  'device_runner_device_local_attachment_changed',
] as const;
/** Other ends of a run, by their code. */
export const DEVICE_RUN_TERMINAL_TEXT: Texts = {
  device_local_attachments_runner_unsupported: deviceText(
    '这台电脑上的 Local Runner 版本太旧，读不了留在本机的文件。请更新后重试',
    'The Local Runner on your computer is too old to read files that stay on it. Update it and retry',
  ),
  device_local_attachment_ref_invalid: deviceText(
    '留在本机的文件的引用已失效。请重新选择这个文件',
    'The reference to a file on your computer is no longer valid. Select the file again',
  ),
  device_local_attachment_device_mismatch: deviceText(
    '这个文件留在另一台电脑上。请在这台电脑上重新选择它',
    'The file is on another computer. Select it again on this one',
  ),
  device_runner_device_local_attachment_missing: deviceText(
    '找不到你选择的文件：它已被移动或删除。请重新选择',
    'The file that you selected was moved or deleted. Select it again',
  ),
  device_runner_device_local_attachment_changed: deviceText(
    '你选择的文件之后有改动。请重新选择，让 Vesk 读取新内容',
    'The file changed since you selected it. Select it again to let Vesk read its new content',
  ),
  device_runner_binding_unknown: deviceText(
    '这台电脑上已没有这个项目的文件夹。请重新绑定文件夹',
    "The project's folder is no longer bound on your computer. Bind it again",
  ),
  device_runner_binding_revoked: deviceText(
    '项目的文件夹已从这台电脑移除。请重新绑定文件夹',
    "The project's folder was removed on your computer. Bind it again",
  ),
  device_runner_binding_unattached: deviceText(
    '项目的文件夹暂时不能使用。请稍后重试',
    "The project's folder can't be used yet. Retry in a moment",
  ),
  device_runner_binding_generation_stale: deviceText(
    '项目的文件夹刚刚重新绑定过。请重试',
    "The project's folder has just been bound anew. Retry",
  ),
  device_runner_folder_missing: deviceText(
    '找不到项目的文件夹。请把它放回原处，或重新绑定',
    "The project's folder is missing. Put it back, or bind it again",
  ),
  device_runner_folder_moved: deviceText(
    '项目的文件夹已被移动。请重新绑定',
    "The project's folder was moved. Bind it again",
  ),
  device_runner_refused: deviceText(
    '这台电脑上的 Local Runner 没有接受这次运行',
    'The Local Runner on your computer did not take this run',
  ),
};

export const AGENT_REFLECTION_V1_DECISION_TEXT: Texts = {
  retry: deviceText('重试', 'Try again'),
  replan: deviceText('改换做法', 'Change the plan'),
  skip: deviceText('跳过这一步', 'Skip the step'),
  ask_user: deviceText('问你一个问题', 'Ask you a question'),
  continue: deviceText('继续', 'Go on'),
  stop: deviceText('停止', 'Stop'),
};
export const AGENT_REFLECTION_V1_REASON_TEXT: Texts = {
  missing_dependency: deviceText('缺少依赖', 'Something that it needs is missing'),
  wrong_approach: deviceText('做法不对', 'The approach was wrong'),
  wrong_check: deviceText('验收检查不合适', 'The acceptance check did not fit'),
  transient_failure: deviceText('暂时性的失败', 'The failure was temporary'),
  needs_information: deviceText('需要更多信息', 'It needs more information'),
  out_of_reach: deviceText('超出了能做的范围', 'It is out of reach'),
};
export const AGENT_REFLECTION_STALL_TEXT: Texts = {
  no_progress: deviceText('最近几次尝试没有进展', 'The last attempts made no progress'),
  repeated_failure: deviceText('同样的失败重复出现', 'The same failure came again'),
  repeated_call: deviceText('重复了同样的操作', 'The same action was repeated'),
  repeated_result: deviceText('得到了同样的结果', 'The same result came again'),
};
export const AGENT_REFLECTION_BUDGET_NOTICE_TEXT = deviceText(
  '这次运行花费较多',
  'This run is using much of its budget',
);
export const AGENT_STEP_CHECKS_REPLACED_TEXT = deviceText('换了验收检查', 'The acceptance checks were replaced');
/** How an attempt ended in a step without a limit of rounds. */
export const AGENT_STEP_CONTINUED_TEXT: Texts = {
  agent_task_step_continued: deviceText('这一步继续进行', 'The step goes on'),
  agent_task_step_stalled: deviceText('这一步停滞了', 'The step stalled'),
  agent_task_step_ledger_full: deviceText(
    '这一步的记录已满，换一次尝试继续',
    "The step's record is full; the next attempt goes on",
  ),
};
/** What a pause adds to its reason. */
export const DEVICE_RUN_PAUSE_DETAIL_TEXT: Texts = {
  core_rejected: deviceText('VeskBrell 拒绝了模型调用', 'VeskBrell refused the model call'),
};
export const AGENT_COMMAND_SHELL_HINT_TEXT = deviceText(
  '这条命令用了 shell 语法，需要通过 shell 运行',
  'The command uses shell syntax and has to run in a shell',
);
export const KERNEL_MODEL_REQUEST_TOO_LARGE_TEXT = deviceText(
  '这一步要发给模型的内容太大',
  'What the step would send to the model is too large',
);

/** A reason that a later Core adds still tells of the pause. */
export const devicePauseText = (reason: string): Bilingual =>
  rowOf(DEVICE_RUN_PAUSE_TEXT, reason) ??
  deviceText(`设备上的运行已暂停（${reason}）`, `The run on your device paused (${reason})`);

const STEP_FAILED = 'agent_task_step_failed';
/** The Runner refused the run before it began, for a reason of a later version. */
const REFUSED = /^device_runner_[a-z0-9_]+$/;

/** Why a run on this computer did not finish, by its code and that of its failed step; null for other ends. */
export function deviceRunEndText(terminalCode: unknown, failureCode: unknown): Bilingual | null {
  if (terminalCode === STEP_FAILED) return rowOf(DEVICE_RUN_STEP_FAILED_TEXT, failureCode);
  const refused = typeof terminalCode === 'string' && REFUSED.test(terminalCode) ? 'device_runner_refused' : null;
  return rowOf(DEVICE_RUN_TERMINAL_TEXT, terminalCode) ?? rowOf(DEVICE_RUN_TERMINAL_TEXT, refused);
}

const OTHER_STEP_TEXT: Texts = {
  [ASSISTANT_AGENT_COMMAND_NEEDS_SHELL]: AGENT_COMMAND_SHELL_HINT_TEXT,
  kernel_model_request_too_large: KERNEL_MODEL_REQUEST_TOO_LARGE_TEXT,
};
/** What became of an attempt at a step, where there are words for it. */
export const deviceStepText = (failureCode: unknown): Bilingual | null =>
  [AGENT_STEP_FAILURE_TEXT, AGENT_STEP_CONTINUED_TEXT, OTHER_STEP_TEXT]
    .map(table => rowOf(table, failureCode))
    .find(text => text !== null) ?? null;

/** What the agent concluded of a step, and why; words of a later version are left out. */
export const reflectionTexts = (of: { decision: string; reasonCode: string; stall?: string | undefined }) =>
  [
    rowOf(AGENT_REFLECTION_V1_DECISION_TEXT, of.decision),
    rowOf(AGENT_REFLECTION_V1_REASON_TEXT, of.reasonCode),
    rowOf(AGENT_REFLECTION_STALL_TEXT, of.stall),
  ].filter(said => said !== null);

export interface ReflectionCounts {
  unlimited?: unknown;
  ordinal?: unknown;
  usedForStep?: unknown;
  maxPerStep?: unknown;
  usedForRun?: unknown;
  maxPerRun?: unknown;
  exhaustedBy?: unknown;
}

export function agentReflectionCountsText(counts: ReflectionCounts): Bilingual {
  const { unlimited, ordinal, usedForStep, maxPerStep, usedForRun, maxPerRun, exhaustedBy } = counts;
  if (unlimited === true && Number.isSafeInteger(ordinal)) {
    return deviceText(`第 ${ordinal} 次反思`, `Reflection ${ordinal}`);
  }
  const step = `${usedForStep}/${maxPerStep}`;
  const run = `${usedForRun}/${maxPerRun}`;
  if (exhaustedBy === 'run') {
    return deviceText(
      `本次运行的反思次数已用完（本次运行 ${run}）`,
      `The run's reflection limit is used up (${run} for the run)`,
    );
  }
  if (exhaustedBy === 'step') {
    return deviceText(
      `这一步的反思次数已用完（本步 ${step}，本次运行 ${run}）`,
      `This step's reflection limit is used up (${step} for the step, ${run} for the run)`,
    );
  }
  return deviceText(`本步已反思 ${step}（本次运行 ${run}）`, `Reflected ${step} for this step (${run} for the run)`);
}

export const AGENT_TASK_VERIFICATION_FAILED_CODE = ASSISTANT_AGENT_TASK_VERIFICATION_FAILED;
export const AGENT_TASK_VERIFICATION_GAPS_LIMITS = {
  gaps: ASSISTANT_AGENT_NEXT_ACTION_LIMITS.gaps,
  gapChars: ASSISTANT_AGENT_NEXT_ACTION_LIMITS.gapChars,
  textChars: 2_000,
} as const;

const clipped = (text: string, max: number) => (text.length > max ? `${cut(text, max - 1)}…` : text);

/** What a run did not prove; the gaps themselves may have stayed on the device. */
export function agentTaskVerificationFailedText(value: unknown): Bilingual {
  const limits = AGENT_TASK_VERIFICATION_GAPS_LIMITS;
  const gaps = (Array.isArray(value) ? value : [])
    .map(gap => (typeof gap === 'string' || typeof gap === 'number' ? String(gap).replace(/\s+/g, ' ').trim() : ''))
    .filter(gap => gap !== '')
    .slice(0, limits.gaps)
    .map(gap => clipped(gap, limits.gapChars));
  if (gaps.length === 0) {
    return deviceText(
      '任务已执行但未通过验证（缺口按数据策略留在设备上）',
      'The task ran but did not pass verification (the gaps stay on the device under the data policy)',
    );
  }
  return deviceText(
    clipped(`任务已执行但未通过验证：${gaps.join('；')}`, limits.textChars),
    clipped(`The task ran but did not pass verification: ${gaps.join('; ')}`, limits.textChars),
  );
}

/** Core's own code for a refusal, as far as it may stand in a sentence. */
export const CORE_REJECTION_CODE = /^[a-z][a-z0-9_]{0,95}$/;

export function agentModelCoreRejectedText(coreCode: unknown): Bilingual {
  const plain = AGENT_STEP_FAILURE_TEXT['agent_model_core_rejected'] as Bilingual;
  if (typeof coreCode !== 'string' || !CORE_REJECTION_CODE.test(coreCode)) return plain;
  return deviceText(
    `VeskBrell 拒绝了这次模型调用（${coreCode}），这不是模型问题，请检查 VeskBrell 服务版本或配置`,
    `VeskBrell refused this model call (${coreCode}); this is not a model problem — check the VeskBrell service version or configuration`,
  );
}
