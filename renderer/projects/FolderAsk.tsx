import { useEffect } from 'react';
import {
  type AssistantRunBindFolderNeed,
  readAssistantRunBindFolderNeed,
} from '../../core-adapter/fact-forms/assistantRunTerminalParts.ts';
import {
  BIND_FOLDER_KEY,
  FOLDER_AUTO_CREATE_SOFT_ASK_KEY,
  FOLDER_AUTO_CREATE_UNAVAILABLE_KEY,
  projectFolderFactsOf,
  readFolderAutoCreateUnavailable,
  readProjectFolderSoftAsk,
} from '../../core-adapter/projects/projectFolderContracts.ts';
import { own } from '../../shared/reading/read.ts';
import { onOneLine } from '../../shared/shownText.ts';
import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner/runner.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import type { AnswerPartProps } from '../page/slots.ts';
import { FolderRefused } from '../runner/folders/FolderRefused.tsx';
import { FolderTrouble, isReady } from '../runner/folders/FolderState.tsx';
import { useFolders } from '../runner/folders/useFolders.ts';
import { api, ask, isUnclear } from '../state/bridge.ts';
import { route } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { Moved } from './Moved.tsx';
import { projectsWords } from './parts/projectsWords.ts';

/** What an answer says of the folder that its project needs on this computer. */
export function FolderAsk({ run, chat }: AnswerPartProps) {
  const t = useWords(projectsWords);
  const facts = projectFolderFactsOf(run.events) ?? {};
  const needed = readAssistantRunBindFolderNeed(own(facts, BIND_FOLDER_KEY));
  if (needed) return <Needed chat={chat} need={needed} />;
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
  const choosing = useAction(() => operationAnswer(api.projectFolders.choose(projectId)));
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

/** The work can't go on without a folder of the person's own. Once they have chosen one, it does. */
function Needed({ chat, need }: { chat: string; need: AssistantRunBindFolderNeed }) {
  const t = useWords(projectsWords);
  const common = useWords(commonWords);
  const { projectId, name, resumeRunId } = need;
  const folders = useFolders().answer;
  const choosing = useAction(() =>
    operationAnswer(
      api.localRunner.bindFolder({
        title: t.chooseFolder.replace('…', ''),
        ...(projectId !== null && { projectId }),
      }),
    ),
  );
  const goingOn = useAction((there: string) =>
    api.chat.send(t.goOnThere, chat, [], { projectId: there, ...(resumeRunId !== null && { resumeRunId }) }),
  );
  const goOnIn = async (folder: LocalRunnerBindingSummary) => isReady(folder) && goingOn.run(folder.projectId!);
  async function choose() {
    const bound = await choosing.run();
    if (bound) await goOnIn(bound.binding);
  }
  const { answer, refusal } = choosing;
  if (answer && goingOn.refusal) {
    return (
      <Notice
        kind="warning"
        action={
          <Button size="small" busy={goingOn.isBusy} onClick={() => void goOnIn(answer.binding)}>
            {common.retry}
          </Button>
        }
      >
        {isUnclear(goingOn.refusal) ? common.unclear : t.notGoneOn}
      </Notice>
    );
  }
  if (answer) return <FolderTrouble folder={answer.binding} />;
  if (projectId !== null && folders?.some(one => one.projectId === projectId)) return null;
  return (
    <>
      <Notice
        action={
          <Button size="small" busy={choosing.isBusy} onClick={() => void choose()}>
            {t.chooseFolder}
          </Button>
        }
      >
        {name === null ? t.needsFolder : t.needsFolderFor(onOneLine(name))}
      </Notice>
      <FolderRefused refusal={refusal} />
    </>
  );
}
