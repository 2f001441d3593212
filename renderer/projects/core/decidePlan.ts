/** Confirms or drops a plan of changes. Whatever became of the answer, Core tells what it did. */
import type { CommandBusHydrate } from '../../../core-adapter/projects/commandBus.ts';
import { reviewDigestOf } from '../../page/approvalReview.ts';
import { asks } from '../../page/asks.ts';
import { api, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { commandBus, valueOrRefusal } from './coreClients.ts';
import { type PlanEnd, planEndOf } from './plans.ts';
import { projectChanged } from './projectList.ts';

/** How plans ended, as soon as that is known: no end is ever taken back. */
export const planEnds = createStore<Readonly<Record<string, PlanEnd>>>({});

/** Under it the plan waits on the message field. */
export const planAskId = (commandId: string): string => `plan:${commandId}`;

/** Core has planned anew since: the person has to look again. */
export const PLAN_CHANGED = 'plan_changed';

/** A plan as the person is shown it: what they say counts for this one, never for another in its place. */
export type ShownPlan = CommandBusHydrate & { reviewDigest: string | null };

export async function readPlan(commandId: string): Promise<ShownPlan> {
  const hydrate = await commandBus.hydrate(commandId);
  const { plan } = hydrate;
  const isOpen = plan !== null && planEndOf(hydrate) === 'open';
  const reviewDigest = isOpen ? await reviewDigestOf(api.core, { kind: 'command_plan', id: plan.planId }) : null;
  return { ...hydrate, reviewDigest };
}

export async function decidePlan(shown: ShownPlan, isApplied: boolean): Promise<PlanEnd | Refusal> {
  const { command, plan, reviewDigest } = shown;
  const { commandId } = command;
  const decided = await valueOrRefusal(async () => {
    if (!isApplied) return commandBus.cancel(command);
    if (!plan) throw new Error('The changes are not planned yet.');
    return commandBus.confirm(command, plan, reviewDigest === null ? {} : { reviewDigest });
  });
  // The answer may be lost although the changes were made, so the person is told what is, and not what was heard.
  const now = await valueOrRefusal(() => commandBus.hydrate(commandId));
  const end = isRefusal(now) ? 'open' : planEndOf(now);
  if (end !== 'open') {
    planEnds.set(held => ({ ...held, [commandId]: end }));
    asks.drop(planAskId(commandId));
  }
  projectChanged();
  if (end !== 'open' || !isRefusal(decided)) return end;
  const isOther =
    decided.code === 'approval_review_stale' || (!isRefusal(now) && now.plan?.planDigest !== plan?.planDigest);
  return isOther ? { ...decided, code: PLAN_CHANGED } : decided;
}
