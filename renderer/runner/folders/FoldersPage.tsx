import { useEffect, useState } from 'react';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { done } from '../../page/operation.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { conversations, route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { FolderPermissions } from './FolderPermissions.tsx';
import { FolderRefused } from './FolderRefused.tsx';
import { folderWords, presetWords } from './folderWords.ts';
import './FoldersPage.css';

const { localRunner } = api;

/** The folders of this computer in which the assistant may work. */
export function FoldersPage() {
  const t = useWords(folderWords);
  const held = useAnswer(() => localRunner.listBindings());
  const [told, setTold] = useState<LocalRunnerBindingSummary[] | null>(null);
  useEffect(() => localRunner.onBindings(setTold), []);
  const adding = useAction(() => done(localRunner.bindFolder({ title: t.add.replace('…', '') })));
  const folders = told ? { ...held, answer: told, refusal: null } : held;
  return (
    <Card about={t.about}>
      <Answered of={folders} lines={2}>
        {list => (
          <>
            {list.length === 0 && <Nothing>{t.none}</Nothing>}
            {list.map(folder => (
              <Folder key={folder.rootId} folder={folder} />
            ))}
            <div className="Card-row">
              <Button busy={adding.isBusy} onClick={() => void adding.run()}>
                {t.add}
              </Button>
            </div>
            <FolderRefused refusal={adding.refusal} />
          </>
        )}
      </Answered>
    </Card>
  );
}

function Folder({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(folderWords);
  const presets = useWords(presetWords);
  const { rootId, displayPath, projectId, policy, attached, coreRegistration } = folder;
  const [isOpen, setOpen] = useState(false);
  const choosing = useAction(() => done(localRunner.rebindFolder(rootId)));
  const starting = useAction(async () => {
    const made = await conversations.create('', projectId);
    if (!isRefusal(made)) route.openChat(made.id);
    return made;
  });
  const isReady = attached && coreRegistration.state === 'registered';
  return (
    <>
      <CardRow label={displayPath} about={presets[policy.presetId]}>
        <span className="FoldersPage-actions">
          <Button size="small" kind="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {t.settings}
          </Button>
          {isReady && projectId && (
            <Button size="small" busy={starting.isBusy} onClick={() => void starting.run()}>
              {t.newChat}
            </Button>
          )}
        </span>
      </CardRow>
      <Refused refusal={starting.refusal}>{t.notStarted}</Refused>
      {!isReady && coreRegistration.state !== 'pending' && (
        <Notice
          kind="warning"
          {...(coreRegistration.code && { code: coreRegistration.code })}
          action={
            <Button size="small" busy={choosing.isBusy} onClick={() => void choosing.run()}>
              {t.choose}
            </Button>
          }
        >
          {t.onlyHere}
        </Notice>
      )}
      <FolderRefused refusal={choosing.refusal} />
      {isOpen && <FolderPermissions folder={folder} />}
    </>
  );
}
