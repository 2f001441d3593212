import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import type { Spoken } from '../../words/useWords.ts';
import type { cloudWords } from './cloudWords.ts';

/** Where the files of a project are, in a few words, and whether something waits there. */
export function stateOf(
  { lifecycle, localFolder }: ProjectSummary,
  t: Spoken<typeof cloudWords>,
): { words: string; waits: boolean } {
  const say = (words: string, waits = false) => ({ words, waits });
  if (lifecycle === 'archived') return say(t.archived);
  if (!localFolder) return say(t.inCloud);
  const { onThisDevice, rootLabel, localChangesPending, isAway } = localFolder;
  if (!onThisDevice) return say(t.notSyncedHere);
  if (isAway) return say(t.away(rootLabel ?? ''), true);
  return localChangesPending ? say(t.editsWait(rootLabel ?? ''), true) : say(t.folder(rootLabel ?? ''));
}
