/** A question that a run on this computer waits for, and the person's answer. */
import { exact, isRecord, list, nullable, orNull, own, type Read } from '../../../shared/reading/read.ts';
import { digest, oneOf, text } from '../../../shared/reading/values.ts';
import { deviceLocalRevision, stepKey } from './agentRunFacts.ts';
import {
  AGENT_REFLECTION_V1_LIMITS,
  AGENT_RUN_CLARIFICATION_V1_EXPECTED_ANSWERS,
  type AskedQuestion,
  askedQuestion,
} from './reflections.ts';

const { questionChars, choices, choiceChars, answerChars } = AGENT_REFLECTION_V1_LIMITS;

export interface AgentRunClarification extends AskedQuestion {
  stepKey: string;
  questionDigest: string | null;
}

/** Of the paused run. A question is never lost for a detail. */
export function sanitizeAgentRunClarification(value: unknown, step: unknown): AgentRunClarification | null {
  const key = stepKey(step);
  if (!isRecord(value) || key === undefined) return null;
  const asked = own(value, 'questionDigest');
  return {
    stepKey: key,
    ...askedQuestion(value),
    questionDigest: digest(asked) ?? deviceLocalRevision(asked) ?? null,
  };
}

/** Of Core's status of the run, exactly as Core sent it. */
export const openClarification = exact({
  question: nullable(text(questionChars)),
  questionDigest: digest,
  expectedAnswer: oneOf(AGENT_RUN_CLARIFICATION_V1_EXPECTED_ANSWERS),
  choices: list(text(choiceChars), choices),
  stepKey,
});
export type DeviceRunOpenClarificationV1 = Read<typeof openClarification>;
export const strictDeviceRunOpenClarification = orNull(openClarification);

/** What Core is sent; null for an answer that is blank or too long. */
export function localRunnerClarificationBody(
  step: unknown,
  answer: unknown,
): { stepKey: string; answer: string } | null {
  const key = stepKey(step);
  const given = typeof answer === 'string' ? answer.trim() : '';
  return key !== undefined && given !== '' && [...given].length <= answerChars ? { stepKey: key, answer: given } : null;
}
