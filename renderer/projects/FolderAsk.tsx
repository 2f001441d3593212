import { useEffect } from 'react';
import {
  FOLDER_AUTO_CREATE_SOFT_ASK_KEY,
  FOLDER_AUTO_CREATE_UNAVAILABLE_KEY,
  projectFolderFactsOf,
  readFolderAutoCreateUnavailable,
  readProjectFolderSoftAsk,
} from '../../core-adapter/projects/projectFolderContracts.ts';
import { own } from '../../shared/reading/read.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { useAction } from '../page/answers.ts';
import { done } from '../page/operation.ts';
import type { AnswerPartProps } from '../page/slots.ts';
import { FolderRefused } from '../runner/folders/FolderRefused.tsx';
import { useFolders } from '../runner/folders/useFolders.ts';
import { api, ask } from '../state/bridge.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { Moved } from './Moved.tsx';
import { projectsWords } from './parts/projectsWords.ts';

/** What an answer says of the folder that its project needs on this computer. */
export function FolderAsk({ run }: AnswerPartProps) {
  const t = useWords(projectsWords);
  const facts = projectFolderFactsOf(run.events) ?? {};
  const wanted = readProjectFolderSoftAsk(own(facts, FOLDER_AUTO_CREATE_SOFT_ASK_KEY));
  if (wanted) return <Wanted {...wanted} />;
  if (!readFolderAutoCreateUnavailable(own(facts, FOLDER_AUTO_CREATE_UNAVAILABLE_KEY))) return null;
  return (
    <Notice
      action={
        <Button size="small" onClick={() => route.openSettings('support')}>
          {t.update}
        </Button>
      }
    >
      {t.updateFirst}
    </Notice>
  );
}

/** It is made without a question, and the person may choose another one at any time. */
function Wanted({ projectId, name }: { projectId: string; name: string }) {
  const t = useWords(projectsWords);
  const folder = useFolders().answer?.find(one => one.projectId === projectId);
  const isMade = folder !== undefined;
  useEffect(() => {
    if (!isMade) void ask(api.projectFolders.make());
  }, [isMade]);
  const choosing = useAction(() => done(api.projectFolders.choose(projectId)));
  const choose = (
    <Button size="small" busy={choosing.isBusy} onClick={() => void choosing.run()}>
      {t.chooseFolder}
    </Button>
  );
  return (
    <>
      <Notice action={(!folder || folder.autoCreated) && choose}>
        {folder ? t.hasFolder(name, folder.displayPath) : t.getsFolder(name)}
      </Notice>
      <Moved of={choosing.answer?.migrated} />
      <FolderRefused refusal={choosing.refusal} />
    </>
  );
}
