import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Notice } from '../design/Notice.tsx';
import { useAction } from '../page/answers.ts';
import { done } from '../page/operation.ts';
import { FolderRefused } from '../runner/folders/FolderRefused.tsx';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { projectsWords } from './parts/projectsWords.ts';

/** Where the files of a project lie, and what is kept of earlier ones. */
export function FolderKeeping({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const { rootId, projectId, autoCreated } = folder;
  const moving = useAction(() => done(api.projectFolders.choose(projectId ?? '')));
  const purging = useAction(() => done(api.localRunner.purgeRevertData(rootId)));
  async function purge() {
    const choice = { message: t.forgetQuestion, detail: t.forgetAbout, confirmLabel: t.forget };
    if (await api.dialog.confirmChoice({ ...choice, destructive: true })) await purging.run();
  }
  return (
    <Card title={t.keeping}>
      {autoCreated && projectId !== null && (
        <CardRow label={t.madeHere} about={t.madeHereAbout}>
          <Button size="small" busy={moving.isBusy} onClick={() => void moving.run()}>
            {t.choose}
          </Button>
        </CardRow>
      )}
      <FolderRefused refusal={moving.refusal} />
      <CardRow label={t.earlier} about={t.earlierAbout}>
        <Button size="small" busy={purging.isBusy} onClick={() => void purge()}>
          {t.forget}
        </Button>
      </CardRow>
      {purging.answer && <Notice kind="good">{t.forgotten}</Notice>}
      <FolderRefused refusal={purging.refusal} />
    </Card>
  );
}
