/** What a run of this computer waits for at Core: the person lets it go on, or allows it to spend more. */
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import type { DeviceAgentRunStatus } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import type { DEVICE_RUN_DECISIONS_V1 } from '../../../core-contracts/runner/runs/runDecision.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import type { Language } from '../../state/settings.ts';

export interface RunDecision {
  decision: (typeof DEVICE_RUN_DECISIONS_V1)[number];
  /** What going on may cost, where it costs more than was allowed. */
  price: { spentMicroUsd: number | null; increaseMicroUsd: number; nextLimitMicroUsd: number } | null;
  /** It stands still only because the Runner was started anew. */
  isInterrupted: boolean;
}

export function decisionOf({ decisionQuote, budget, pauseReason }: DeviceAgentRunStatus): RunDecision | null {
  const spentMicroUsd = budget?.spentMicroUsd ?? null;
  const isInterrupted = pauseReason === 'runner_restarted';
  if (decisionQuote) {
    const { decision, budget: quoted } = decisionQuote;
    return { decision, price: quoted && { spentMicroUsd, ...quoted }, isInterrupted };
  }
  if (pauseReason !== 'budget_confirmation' || !budget) return null;
  const { limitMicroUsd, ladderMicroUsd: increaseMicroUsd } = budget;
  const price = { spentMicroUsd, increaseMicroUsd, nextLimitMicroUsd: limitMicroUsd + increaseMicroUsd };
  return { decision: 'confirm_budget', price, isInterrupted };
}

export const isSamePrice = (a: RunDecision | null, b: RunDecision | null): boolean =>
  a?.decision === b?.decision &&
  a?.price?.increaseMicroUsd === b?.price?.increaseMicroUsd &&
  a?.price?.nextLimitMicroUsd === b?.price?.nextLimitMicroUsd;

/** Small sums count here: a step can cost less than a cent. */
export const dollars = (microUsd: number, language: Language): string =>
  (microUsd / 1e6).toLocaleString(language, { style: 'currency', currency: 'USD', maximumFractionDigits: 4 });

type Way = 'clarification' | 'decision';
/** Core passes it on to the Runner, which then goes on by itself. */
export async function tellCore(
  core: Pick<WindowApi['core'], 'localRunnerRelayRequest'>,
  way: Way,
  runId: string,
  body: object,
): Promise<Refusal | null> {
  const path = localRunnerRoutes[way].pathOrNull({ localRunId: runId });
  if (path === null) return { success: false };
  const answer = await ask(core.localRunnerRelayRequest(path, { method: 'POST', body }));
  return isRefusal(answer) ? answer : null;
}
