import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import type { Refusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { folderProblems, folderWords } from './folderWords.ts';

/** The person closed a box of the system: nothing has to be told. */
const DECLINED = ['cancelled', 'policy_native_dialog_cancelled'];

export function FolderRefused({ refusal }: { refusal: Refusal | null }) {
  const t = useWords(folderWords);
  const problems: Partial<Record<string, string>> = useWords(folderProblems);
  const code = refusal?.code ?? '';
  if (DECLINED.includes(code)) return null;
  const problem = problems[code];
  return problem ? <Notice kind="warning">{problem}</Notice> : <Refused refusal={refusal}>{t.refused}</Refused>;
}
