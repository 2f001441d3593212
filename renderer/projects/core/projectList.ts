/** Core's projects as they are listed, and when they may have changed. */
import { useEffect } from 'react';
import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import { type AskedAnswer, useAnswer } from '../../page/useAnswer.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { conversations } from '../../state/stores.ts';

const moves = createStore({ count: 0 });
/** Something was done to a project from here. */
export const projectChanged = (): void => moves.set(({ count }) => ({ count: count + 1 }));

api.project.onLocalChanges(projectChanged);
// A project whose folder was let go is none any more.
api.localRunner.onBindings(projectChanged);
// After a refusal the folder may belong to the project no longer.
api.localFolderImport.onProgress(({ phase }) => {
  if (phase === 'succeeded' || phase === 'failed') projectChanged();
});
api.on('chat:terminal', projectChanged);

// Core does not say when somebody else changes a project: whoever comes back to the window sees it.
addEventListener('focus', projectChanged);

export const onProjectChanges = (changed: () => void): (() => void) => moves.subscribe(changed);
/** What was read before another number is out of date, also for a view that was out of sight then. */
export const projectChanges = (): number => moves.get().count;

export function useProjects(): AskedAnswer<ProjectSummary[] | Refusal> {
  const asked = useAnswer(() => api.project.list());
  const { again } = asked;
  useEffect(() => onProjectChanges(again), [again]);
  return asked;
}

/** For what stands in chats: asked for once, however many cards a chat has. */
const knownProjects = createStore<{ list: readonly ProjectSummary[] | null }>({ list: null });
let asking: Promise<void> | null = null;

async function load() {
  const list = await ask(api.project.list());
  if (!isRefusal(list)) knownProjects.set({ list });
}

/** The project of a chat, when Core has its files; else null. */
export async function cloudProjectOf(chat: string): Promise<ProjectSummary | null> {
  const projectId = conversations.find(chat)?.projectId ?? null;
  if (projectId === null) return null;
  const find = () => knownProjects.get().list?.find(({ id }) => id === projectId);
  if (!find()) {
    asking ??= load().finally(() => {
      asking = null;
    });
    await asking;
  }
  const project = find();
  return project && project.localFolder?.storageLocation !== 'device' ? project : null;
}
