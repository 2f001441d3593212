import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner/runner.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { FolderRefused } from '../runner/folders/FolderRefused.tsx';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { Moved } from './Moved.tsx';
import { projectsWords } from './parts/projectsWords.ts';

/** The files of a project that got a folder by itself can move into one of the person's own. */
export function FolderKeeping({ folder: { projectId, autoCreated } }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const moving = useAction(() => operationAnswer(api.projectFolders.choose(projectId ?? '')));
  if (!autoCreated || projectId === null) return <Moved of={moving.answer?.migrated} />;
  return (
    <Card title={t.keeping}>
      <CardRow label={t.madeHere} about={t.madeHereAbout}>
        <Button size="small" busy={moving.isBusy} onClick={() => void moving.run()}>
          {t.bindMine}
        </Button>
      </CardRow>
      <FolderRefused refusal={moving.refusal} />
    </Card>
  );
}
