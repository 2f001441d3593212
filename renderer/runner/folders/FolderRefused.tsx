import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import type { Refusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { isDeclined } from './chooseFolder.ts';
import { folderProblems, folderWords } from './folderWords.ts';

export function FolderRefused({ refusal }: { refusal: Refusal | null }) {
  const t = useWords(folderWords);
  const problems: Partial<Record<string, string>> = useWords(folderProblems);
  const code = refusal?.code ?? '';
  if (isDeclined(refusal)) return null;
  const problem = problems[code];
  return problem ? <Notice kind="warning">{problem}</Notice> : <Refused refusal={refusal}>{t.refused}</Refused>;
}
