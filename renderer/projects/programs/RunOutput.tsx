import { TerminalIcon } from '../../design/icons.tsx';
import { AnswerWay } from '../../page/AnswerWay.tsx';
import { openView } from '../../page/openView.ts';
import type { AnswerPartProps } from '../../page/slots.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { localRuns } from './programs.ts';
import { programWords } from './programWords.ts';

/** Leads from an answer to what the programs printed that ran for it here. */
export function RunOutput({ runId }: AnswerPartProps) {
  const t = useWords(programWords);
  const isHere = useStore(localRuns, ({ runs }) => runs.some(one => one.runId === runId));
  if (!isHere) return null;
  return (
    <AnswerWay icon={TerminalIcon} onClick={() => openView('output', { runId })}>
      {t.output}
    </AnswerWay>
  );
}
