import type { Spoken } from '../words/useWords.ts';
import type { artifactWords } from './artifactWords.ts';

/** What became of an undo in a folder. */
export interface Undone {
  /** The files that stay, since they were changed meanwhile. */
  kept: readonly string[];
  /** How many stay, where they are not named. */
  keptCount?: number;
  /** Only the computer that has the folder hears how it ended, and it may be another one. */
  isUnderWay?: boolean;
}

export function undoneText({ kept, keptCount = 0, isUnderWay }: Undone, t: Spoken<typeof artifactWords>): string {
  if (isUnderWay) return t.undoUnderWay;
  const stay = kept.join(', ') || (keptCount > 0 ? t.severalFiles(keptCount) : '');
  return stay ? t.keptInProject(stay) : t.undone;
}
