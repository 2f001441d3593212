import { useEffect } from 'react';
import { useAnswer } from '../../page/useAnswer.ts';
import { hydrateOf, told } from '../core/coreClients.ts';
import { type Plan, plansOf } from '../core/plans.ts';
import { onProjectChanges } from '../core/projectList.ts';

const NONE: readonly Plan[] = [];

/** The planned changes of a project on which the person has not decided. */
export function usePlans(projectId: string | null): readonly Plan[] {
  const asked = useAnswer(
    () => (projectId === null ? Promise.resolve(NONE) : told(async () => plansOf(await hydrateOf(projectId)))),
    projectId,
  );
  const { again } = asked;
  useEffect(() => onProjectChanges(again), [again]);
  return asked.answer ?? NONE;
}
