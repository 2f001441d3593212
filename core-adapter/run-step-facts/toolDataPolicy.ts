/** A tool that was not called, because the folder's data policy does not let its content go there. */
import {
  ASSISTANT_RUN_TOOL_DATA_POLICY_FAMILIES,
  ASSISTANT_RUN_TOOL_DATA_POLICY_IDS,
} from '../../core-contracts/run-step-facts/toolStep.ts';
import { exact, orNull, type Read } from '../../shared/reading/read.ts';
import { oneOf } from '../../shared/reading/values.ts';
import type { Bilingual } from '../fact-forms/forms.ts';

const dataPolicy = exact({
  policyId: oneOf(ASSISTANT_RUN_TOOL_DATA_POLICY_IDS),
  toolFamily: oneOf(ASSISTANT_RUN_TOOL_DATA_POLICY_FAMILIES),
});
export type AssistantRunToolDataPolicy = Read<typeof dataPolicy>;
export const readAssistantRunToolDataPolicy = orNull(dataPolicy);

const POLICIES: Readonly<Record<AssistantRunToolDataPolicy['policyId'], Bilingual>> = {
  local_project_cloud_model: {
    zh: '不上传项目副本，必要片段发给所选模型',
    en: 'no copy of the project, needed excerpts go to the selected model',
  },
  local_project_minimal_context: {
    zh: '不上传项目副本，只发最小上下文',
    en: 'no copy of the project, minimal context only',
  },
  strict_local: { zh: '严格本地', en: 'strictly local' },
};
const FAMILIES: Readonly<Record<AssistantRunToolDataPolicy['toolFamily'], Bilingual>> = {
  web: { zh: '网页工具', en: 'web tools' },
  browser: { zh: '浏览器工具', en: 'browser tools' },
  mcp: { zh: 'MCP 工具', en: 'MCP tools' },
  skill: { zh: '技能', en: 'skills' },
  memory: { zh: '账号记忆', en: "the account's memory" },
  app: { zh: '应用工具', en: 'app tools' },
  device: { zh: '桌面操作', en: 'desktop actions' },
};

export function assistantRunToolDataPolicyText(policy: AssistantRunToolDataPolicy | null): Bilingual | null {
  if (!policy) return null;
  const name = POLICIES[policy.policyId];
  const family = FAMILIES[policy.toolFamily];
  // Under minimal context such tools may still read.
  const writing = policy.policyId === 'local_project_minimal_context';
  return {
    zh: `这个文件夹的数据策略（${name.zh}）不允许${writing ? `写入类的${family.zh}调用` : `使用${family.zh}`}，未调用`,
    en: `The folder's data policy (${name.en}) does not allow ${writing ? 'writing calls to ' : ''}${family.en} here; it was not called`,
  };
}
