import type { ProjectsRoot } from '../../window-contract/requests/runner/projectFolders.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { FolderRefused } from '../runner/folders/FolderRefused.tsx';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { projectsWords } from './parts/projectsWords.ts';

const { projectFolders } = api;

/** Where folders are made for projects that have none. */
export function NewFolders() {
  const t = useWords(projectsWords);
  const { answer, again } = useAnswer<ProjectsRoot>(() => projectFolders.getRoot());
  const choosing = useAction(() => operationAnswer(projectFolders.chooseRoot()));
  const resetting = useAction(() => operationAnswer(projectFolders.resetRoot()));
  if (!answer) return null;
  return (
    <Card title={t.newFolders}>
      <CardRow label={answer.displayPath} about={t.newFoldersAbout}>
        <span className="ProjectsPage-actions">
          {!answer.isDefault && (
            <Button size="small" kind="quiet" busy={resetting.isBusy} onClick={() => void resetting.run().then(again)}>
              {t.usualPlace}
            </Button>
          )}
          <Button size="small" busy={choosing.isBusy} onClick={() => void choosing.run().then(again)}>
            {t.choose}
          </Button>
        </span>
      </CardRow>
      <FolderRefused refusal={choosing.refusal ?? resetting.refusal} />
    </Card>
  );
}
