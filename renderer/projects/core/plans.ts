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
