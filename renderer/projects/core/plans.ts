import type { CommandBusHydrate } from '../../../core-adapter/projects/commandBus.ts';
import type { ProjectWorkspaceHydrate } from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';

export interface Plan {
  commandId: string;
  title: string | null;
}

/** What waits for the person's word in a project. */
export const plansOf = ({ changesets }: ProjectWorkspaceHydrate): readonly Plan[] =>
  changesets.flatMap(({ commandId, title = null, lifecycle }) =>
    commandId && lifecycle === 'awaiting_confirmation' ? [{ commandId, title }] : [],
  );

export type PlanEnd = 'applied' | 'conflicted' | 'left' | 'open';

/** Of a command's own word. */
export function planEndOf({ command }: Pick<CommandBusHydrate, 'command'>): PlanEnd {
  const { lifecycle = '' } = command;
  if (/conflict/.test(lifecycle)) return 'conflicted';
  if (/^(?:succeeded|committed|completed)$/.test(lifecycle)) return 'applied';
  return /^(?:cancel|declin|fail|expire|reject)/.test(lifecycle) ? 'left' : 'open';
}
