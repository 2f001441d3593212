import { Suspense, useState } from 'react';
import { Button } from '../design/Button.tsx';
import { ChevronDownIcon, FolderIcon } from '../design/icons.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { hasRunner } from '../page/hasRunner.ts';
import type { AddedView } from '../page/offered.ts';
import { chooseFolder, folders, pickFolder, useProjectBeside } from '../runner/folders/chooseFolder.ts';
import { FolderRefused } from '../runner/folders/FolderRefused.tsx';
import { useChatIn } from '../runner/folders/FolderState.tsx';
import { runnerWords } from '../runner/runnerWords.ts';
import { isRefusal, type Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { useProjects } from './core/projectList.ts';
import './FolderRows.css';
import { folderName } from '../runner/folders/folderName.ts';
import { folderWords } from '../runner/folders/folderWords.ts';
import { useRunnerTrouble } from '../runner/useRunnerTrouble.ts';

export interface FolderRowsProps {
  chat: string | null;
  views: readonly AddedView[];
  onOpen(kind: string, projectId?: string): void;
}

/** What can be looked at of a folder: that of the chat, else the one that was chosen last. */
export function FolderRows({ chat, views, onOpen }: FolderRowsProps) {
  const t = useWords(folderWords);
  const say = useText();
  const list = useStore(folders, held => held.list);
  const { own, projectId: beside } = useProjectBeside(chat);
  const [chosen, setChosen] = useState<string | null>(null);
  const projectId = chosen ?? beside;
  const folder = list?.find(one => one.projectId === projectId);
  const choosing = useAction(async (choose: () => Promise<string | Refusal | null>) => {
    const next = await choose();
    if (next !== null && !isRefusal(next)) setChosen(next);
    return next;
  });
  if (projectId === null && !hasRunner) return null;
  const hasNone = projectId === null && list !== null;
  const choose = (name: string) => (
    <Button size="small" aria-haspopup="menu" icon={FolderIcon} onClick={() => void choosing.run(chooseFolder)}>
      {name}
      <ChevronDownIcon size={14} />
    </Button>
  );
  return (
    <section className="FolderRows" aria-label={t.folder}>
      <header>
        <h2>{t.folder}</h2>
        {folder
          ? choose(folderName(folder))
          : projectId !== null && <NameOfProject id={projectId}>{choose}</NameOfProject>}
      </header>
      <Rows label={t.folder}>
        {hasNone ? (
          <Row isThin icon={FolderIcon} title={t.add} onPress={() => void choosing.run(pickFolder)} />
        ) : (
          views
            // Until the folders are read there may be one: no row comes between the others later.
            .filter(({ add }) => folder || list === null || add.of === 'project')
            .map(({ kind, icon, add }) => (
              <Row
                key={kind}
                isThin
                icon={icon}
                title={say(add.words)}
                end={
                  projectId !== null &&
                  add.End && <Suspense>{<add.End key={projectId} projectId={projectId} />}</Suspense>
                }
                onPress={() => onOpen(kind, projectId ?? undefined)}
              />
            ))
        )}
      </Rows>
      <FolderRefused refusal={choosing.refusal} />
      <Hint name={folder && folderName(folder)} projectId={own === projectId ? null : projectId} />
    </section>
  );
}

/** One without a folder here is called as Core lists it. */
function NameOfProject({ id, children }: { id: string; children(name: string): React.ReactNode }) {
  const t = useWords(folderWords);
  const { answer } = useProjects();
  return children(answer?.find(one => one.id === id)?.label ?? t.chooseOne);
}

/** What keeps the chat from the folder. Its room is always there. */
function Hint({ name, projectId }: { name: string | undefined; projectId: string | null }) {
  const t = useWords(folderWords);
  const runner = useWords(runnerWords);
  const trouble = useRunnerTrouble();
  const starting = useChatIn(projectId);
  if (trouble) {
    return (
      <p className="FolderRows-hint">
        {trouble.canRestart ? runner.notRunning : trouble.words}{' '}
        {trouble.canRestart && (
          <Button size="small" kind="quiet" busy={trouble.isBusy} onClick={trouble.restart}>
            {runner.restart}
          </Button>
        )}
      </p>
    );
  }
  return (
    <>
      <p className="FolderRows-hint">
        {projectId !== null && name && (
          <>
            {t.notSeen}{' '}
            <Button size="small" kind="quiet" busy={starting.isBusy} onClick={() => void starting.run()}>
              {t.startIn(name)}
            </Button>
          </>
        )}
      </p>
      <Refused refusal={starting.refusal}>{t.notStarted}</Refused>
    </>
  );
}
