/** A run that stalled or used up its budget waits for the person. Core prices the decision and confirms it. */
import { exact, nullable, orNull, type Read, to, where } from '../../../shared/reading/read.ts';
import { code, int, is, like, microUsd, oneOf } from '../../../shared/reading/values.ts';
import { ID_FORMS } from '../../ids.ts';
import { runnerCode, runnerId, runnerTime } from '../forms.ts';

export const DEVICE_RUN_DECISIONS_V1 = ['resume', 'confirm_budget'] as const;
const decision = oneOf(DEVICE_RUN_DECISIONS_V1);

export const budgetFacts = exact({
  limitMicroUsd: microUsd,
  spentMicroUsd: microUsd,
  /** By how much one confirmation raises the limit. */
  ladderMicroUsd: int(1),
  confirmedRungs: int(0),
});
export type DeviceRunBudgetFactsV1 = Read<typeof budgetFacts>;
export const strictDeviceRunBudgetFacts = orNull(budgetFacts);

const quotedBudget = where(
  exact({ currency: is('USD'), currentLimitMicroUsd: microUsd, nextLimitMicroUsd: microUsd, increaseMicroUsd: int(1) }),
  ({ currentLimitMicroUsd, nextLimitMicroUsd, increaseMicroUsd }) =>
    nextLimitMicroUsd - currentLimitMicroUsd === increaseMicroUsd,
);
export const decisionQuote = where(
  exact({
    quoteId: code(200), // assumed
    runId: runnerId,
    attempt: int(1),
    /** Of the run's state for which the quote was made. */
    revision: int(0),
    decision,
    expiresAt: runnerTime,
    budget: nullable(quotedBudget),
  }),
  quote => (quote.budget !== null) === (quote.decision === 'confirm_budget'),
);
export type DeviceRunDecisionQuote = Read<typeof decisionQuote>;
export const strictDeviceRunDecisionQuote = orNull(decisionQuote);

const response = exact({
  ok: is(true),
  receipt: exact({
    runId: runnerId,
    assistantRunId: runnerId,
    runKind: runnerCode,
    decision,
    attempt: int(1),
    attemptId: runnerId,
    /** The command that carries the decision to the device. */
    commandId: like(ID_FORMS.commandId),
    budget: nullable(budgetFacts),
    decidedAt: runnerTime,
  }),
});
export type DeviceRunDecisionReceipt = Read<typeof response>['receipt'];
/** Of Core's answer to the decision. */
export const sanitizeDeviceRunDecisionResponse = orNull(to(response, ({ receipt }) => receipt));
