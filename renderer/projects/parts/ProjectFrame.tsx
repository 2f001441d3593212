import type { ReactNode } from 'react';
import { Button } from '../../design/Button.tsx';
import { NewChatIcon } from '../../design/icons.tsx';
import { Refused } from '../../page/Answered.tsx';
import { PlacePage } from '../../page/PlacePage.tsx';
import { useChatIn } from '../../runner/folders/FolderState.tsx';
import { folderWords } from '../../runner/folders/folderWords.ts';
import { route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { projectsWords } from './projectsWords.ts';

export interface ProjectFrameProps {
  title: string;
  projectId: string | null;
  /** Whether a chat can begin in it now. */
  isReady: boolean;
  /** Where it is, and what of it opens in the pane. */
  head: ReactNode;
  children: ReactNode;
}

/** The page of one project, wherever that is kept. */
export function ProjectFrame({ title, projectId, isReady, head, children }: ProjectFrameProps) {
  const t = useWords(projectsWords);
  const folders = useWords(folderWords);
  const { isBusy, refusal, run } = useChatIn(projectId);
  const newChat = (
    <Button kind="primary" size="small" icon={NewChatIcon} busy={isBusy} onClick={() => void run()}>
      {t.newChat}
    </Button>
  );
  return (
    <PlacePage title={title} back={() => route.openPlace('projects')} actions={isReady && newChat}>
      <div className="ProjectPage-head">{head}</div>
      <Refused refusal={refusal}>{folders.notStarted}</Refused>
      {children}
    </PlacePage>
  );
}
