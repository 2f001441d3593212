/** Confirms or drops a plan of changes. Whatever became of the answer, Core tells what it did. */
import { asks } from '../../page/asks.ts';
import { isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { session } from '../../state/stores.ts';
import { commandBus, reviewDigestOf, told } from './coreClients.ts';
import { type PlanEnd, planEndOf } from './plans.ts';
import { projectChanged } from './projectList.ts';

/** How plans ended, as soon as that is known: no end is ever taken back. */
export const planEnds = createStore<Readonly<Record<string, PlanEnd>>>({});
session.onIdentity(() => planEnds.set({}));

/** Under it the plan waits on the message field. */
export const planAskId = (commandId: string): string => `plan:${commandId}`;

export async function decidePlan(commandId: string, isApplied: boolean): Promise<PlanEnd | Refusal> {
  const decided = await told(async () => {
    const { command, plan } = await commandBus.hydrate(commandId);
    if (!plan) throw new Error('The changes are not planned yet.');
    if (!isApplied) return commandBus.cancel(command);
    return commandBus.confirm(command, plan, { reviewDigest: await reviewDigestOf(plan.planId) });
  });
  // The answer may be lost although the changes were made, so the person is told what is, and not what was heard.
  const now = await told(() => commandBus.hydrate(commandId));
  const end = isRefusal(now) ? 'open' : planEndOf(now);
  if (end !== 'open') {
    planEnds.set(held => ({ ...held, [commandId]: end }));
    asks.drop(planAskId(commandId));
  }
  projectChanged();
  return end === 'open' && isRefusal(decided) ? decided : end;
}
