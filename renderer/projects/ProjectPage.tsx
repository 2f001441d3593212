import { useState } from 'react';
import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { ChatIcon, NewChatIcon } from '../design/icons.tsx';
import { Nothing, Refused } from '../page/Answered.tsx';
import { offered } from '../page/offered.ts';
import { openView } from '../page/openView.ts';
import { PlacePage } from '../page/PlacePage.tsx';
import { useTitleOf } from '../page/useTitleOf.ts';
import { FolderPermissions } from '../runner/folders/FolderPermissions.tsx';
import { FolderTrouble, isReady, useChatIn } from '../runner/folders/FolderState.tsx';
import { folderWords } from '../runner/folders/folderWords.ts';
import { useStore } from '../state/createStore.ts';
import { conversations, route } from '../state/stores.ts';
import { useText, useWords } from '../words/useWords.ts';
import { FolderKeeping } from './FolderKeeping.tsx';
import { localRuns } from './programs/programs.ts';
import { projectsWords } from './projectsWords.ts';
import { RunnerTrouble } from './RunnerTrouble.tsx';
import { nameOf, type ProjectRef, worksIn } from './source/source.ts';
import { TaskGrants } from './TaskGrants.tsx';

const SHOWN_CHATS = 20;
/** They open in the pane. */
const VIEWS = ['files', 'changes', 'preview'];

/** One project: its chats and what it allows. All else stands in the pane. */
export function ProjectPage({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const folders = useWords(folderWords);
  const say = useText();
  const { rootId, projectId, displayPath } = folder;
  const starting = useChatIn(projectId);
  const runs = useStore(localRuns, held => held.runs).filter(worksIn(folder));
  const ref: ProjectRef = { projectId, rootId };
  return (
    <PlacePage
      title={nameOf(folder)}
      back={() => route.openPlace('projects')}
      actions={
        isReady(folder) && (
          <Button
            kind="primary"
            size="small"
            icon={NewChatIcon}
            busy={starting.isBusy}
            onClick={() => void starting.run()}
          >
            {t.newChat}
          </Button>
        )
      }
    >
      <div className="ProjectPage-head">
        <p>{displayPath}</p>
        {offered.views
          .filter(({ kind }) => VIEWS.includes(kind))
          .map(view => (
            <Button key={view.kind} size="small" icon={view.icon} onClick={() => openView(view.kind, ref)}>
              {say(view.add?.words ?? view.title(ref))}
            </Button>
          ))}
      </div>
      <Refused refusal={starting.refusal}>{folders.notStarted}</Refused>
      <RunnerTrouble />
      <FolderTrouble folder={folder} />
      {runs.length > 0 && (
        <Card title={t.running}>
          {runs.map(({ runId, goal }) => (
            <CardRow key={runId} label={goal ?? t.working}>
              <Button size="small" onClick={() => openView('output', { runId })}>
                {t.lookAtIt}
              </Button>
            </CardRow>
          ))}
        </Card>
      )}
      <Chats projectId={projectId} />
      <TaskGrants rootId={rootId} />
      <Card title={t.permissions}>
        <FolderPermissions folder={folder} />
      </Card>
      <FolderKeeping folder={folder} />
    </PlacePage>
  );
}

function Chats({ projectId }: { projectId: string | null }) {
  const t = useWords(projectsWords);
  const titleOf = useTitleOf();
  const list = useStore(conversations, held => held.list) ?? [];
  const [isWhole, setWhole] = useState(false);
  const own = projectId === null ? [] : list.filter(one => one.projectId === projectId);
  return (
    <section className="ProjectsPage">
      <h2>{t.chats}</h2>
      {own.length === 0 ? (
        <Nothing>{t.noChats}</Nothing>
      ) : (
        <ul>
          {own.slice(0, isWhole ? own.length : SHOWN_CHATS).map(chat => (
            <li key={chat.id}>
              <button type="button" onClick={() => route.openChat(chat.id)}>
                <ChatIcon />
                <span>
                  <b>{titleOf(chat)}</b>
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
      {!isWhole && own.length > SHOWN_CHATS && <Button onClick={() => setWhole(true)}>{t.showAll}</Button>}
    </section>
  );
}
