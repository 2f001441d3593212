import { ListIcon } from '../../design/icons.tsx';
import { AnswerWay } from '../../page/AnswerWay.tsx';
import { openView } from '../../page/openView.ts';
import type { AnswerPartProps } from '../../page/slots.ts';
import { api } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { conversations, session } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { createChangedRuns } from './changedRuns.ts';
import { changeWords } from './changeWords.ts';

const changed = createChangedRuns(api);
changed.start();
session.onSignedIn(() => void changed.reload());

/** Only a chat of a project can have a folder; for the others the view lets one be chosen. */
export const folderRefOf = (chat: string | null) => ({
  projectId: conversations.find(chat)?.projectId ?? null,
});

/** Leads from an answer to the files that were changed for it. */
export function ChangedFiles({ chat, runId }: AnswerPartProps) {
  const t = useWords(changeWords);
  const count = useStore(changed, ({ files }) => files.get(runId) ?? 0);
  if (count === 0) return null;
  return (
    <AnswerWay icon={ListIcon} onClick={() => openView('changes', { ...folderRefOf(chat), runId })}>
      {t.files(count)}
    </AnswerWay>
  );
}
