import { useEffect } from 'react';
import { parseProjectWorkspaceEventPageResponse } from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { systemClock } from '../../../shared/clock.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { isRefusal } from '../../state/bridge.ts';
import { getFromProject, hydrateOf, valueOrRefusal } from '../core/coreClients.ts';
import { type Plan, plansOf } from '../core/plans.ts';
import { onProjectChanges, projectChanged } from '../core/projectList.ts';

const LOOK_EVERY_MS = 10_000;
const NONE: readonly Plan[] = [];

async function hasMore(projectId: string, afterSeq: number): Promise<boolean> {
  const page = await valueOrRefusal(async () =>
    parseProjectWorkspaceEventPageResponse(await getFromProject(projectRoutes.events.path({ projectId, afterSeq })), {
      projectId,
    }),
  );
  return !isRefusal(page) && page.latestSeq > afterSeq;
}

/** The planned changes of a project on which the person has not decided. Meanwhile it hears of what others do to it. */
export function usePlans(projectId: string | null): readonly Plan[] {
  const asked = useAnswer(async () => {
    if (projectId === null) return null;
    return valueOrRefusal(async () => {
      const whole = await hydrateOf(projectId);
      return { plans: plansOf(whole), seq: whole.project.latestEventSeq };
    });
  }, projectId);
  const { again, answer } = asked;
  const seq = answer?.seq ?? null;
  useEffect(() => onProjectChanges(again), [again]);
  useEffect(() => {
    if (projectId === null || seq === null) return;
    let cancel = () => {};
    let isOver = false;
    const wait = () => {
      cancel = systemClock.after(LOOK_EVERY_MS, async () => {
        // Only what is new is asked for, and only while somebody may see it.
        const isNew = document.visibilityState === 'visible' && (await hasMore(projectId, seq));
        if (isOver) return;
        if (isNew) projectChanged();
        wait();
      });
    };
    wait();
    return () => {
      isOver = true;
      cancel();
    };
  }, [projectId, seq]);
  return answer?.plans ?? NONE;
}
