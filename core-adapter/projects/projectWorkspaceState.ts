/** The list of projects and the one that is open, as the window holds them. */
import type { ProjectWorkspace } from './projectWorkspace.ts';
import type { ProjectWorkspaceHydrate } from './projectWorkspaceHydrate.ts';

export interface ProjectWorkspaceState {
  readonly projects: readonly ProjectWorkspace[];
  readonly activeProjectId: string | null;
  readonly hydrate: ProjectWorkspaceHydrate | null;
  /** Of the last event that the hydrate holds. */
  readonly latestEventSeq: number;
}

export const createProjectWorkspaceState = (): ProjectWorkspaceState =>
  Object.freeze({ projects: Object.freeze([]), activeProjectId: null, hydrate: null, latestEventSeq: 0 });

/** The open project stays open while the list has it; else the first one is. */
export function applyProjectWorkspaceList(
  state: ProjectWorkspaceState,
  listed: readonly ProjectWorkspace[],
): ProjectWorkspaceState {
  const projects = Object.freeze([...listed]);
  if (projects.some(one => one.projectId === state.activeProjectId)) return Object.freeze({ ...state, projects });
  const activeProjectId = projects[0]?.projectId ?? null;
  return Object.freeze({ projects, activeProjectId, hydrate: null, latestEventSeq: 0 });
}

export function applyProjectWorkspaceHydrate(
  state: ProjectWorkspaceState,
  hydrate: ProjectWorkspaceHydrate,
): ProjectWorkspaceState {
  const { project } = hydrate;
  const { projectId: activeProjectId, latestEventSeq } = project;
  const projects = Object.freeze([project, ...state.projects.filter(one => one.projectId !== activeProjectId)]);
  return Object.freeze({ projects, activeProjectId, hydrate, latestEventSeq });
}
