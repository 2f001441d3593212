/** The new message that an action of a component sends, and why Core may refuse it. */
import { UI_COMPONENT_LIMITS, UI_COMPONENT_V11_READ_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import {
  ASSISTANT_RUN_UI_FOLLOWUP_ERRORS,
  UI_EXPR_V1_NAME_PATTERN,
} from '../../core-contracts/ui-components/values.ts';
import { either, exact, isRecord, map, orNull, type Read } from '../../shared/reading/read.ts';
import { bool, canonical, int, like, number, text } from '../../shared/reading/values.ts';
import { componentId } from './specs/forms.ts';

const { followupValues, followupValueChars } = UI_COMPONENT_V11_READ_LIMITS;

const followup = exact({
  sourceRunId: canonical(512),
  componentId,
  /** The place of the action in the component's list. */
  actionIndex: int(0, UI_COMPONENT_LIMITS.actionRefs - 1),
  /** What the user set. */
  values: map(like(UI_EXPR_V1_NAME_PATTERN), either(number(), bool, text(followupValueChars, 0)), followupValues),
});
export type AssistantRunUiFollowup = Read<typeof followup>;
export const normalizeAssistantRunUiFollowup = orNull(followup);

export type AssistantRunUiFollowupRefusal = keyof typeof ASSISTANT_RUN_UI_FOLLOWUP_ERRORS;

/** Why Core refused the run of a follow-up; null when the answer says something else. */
export function assistantRunUiFollowupRefusal(status: number, body: unknown): AssistantRunUiFollowupRefusal | null {
  if (!isRecord(body)) return null;
  const codes = [isRecord(body.error) ? body.error.code : undefined, body.code];
  const code = codes.find(candidate => typeof candidate === 'string');
  for (const [refusal, expected] of Object.entries(ASSISTANT_RUN_UI_FOLLOWUP_ERRORS)) {
    if (expected.status === status && expected.code === code) return refusal as AssistantRunUiFollowupRefusal;
  }
  return null;
}
