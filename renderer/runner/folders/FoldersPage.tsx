import { useState } from 'react';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useWords } from '../../words/useWords.ts';
import { AddFolder } from './AddFolder.tsx';
import { FolderPermissions } from './FolderPermissions.tsx';
import { FolderTrouble, isReady, useChatIn } from './FolderState.tsx';
import { folderWords, presetWords } from './folderWords.ts';
import './FoldersPage.css';
import { useFolders } from './useFolders.ts';

/** The folders of this computer in which the assistant may work. */
export function FoldersPage() {
  const t = useWords(folderWords);
  const folders = useFolders();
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
              <AddFolder />
            </div>
          </>
        )}
      </Answered>
    </Card>
  );
}

function Folder({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(folderWords);
  const presets = useWords(presetWords);
  const { displayPath, projectId, policy } = folder;
  const [isOpen, setOpen] = useState(false);
  const starting = useChatIn(projectId);
  return (
    <>
      <CardRow label={displayPath} about={presets[policy.presetId]}>
        <span className="FoldersPage-actions">
          <Button size="small" kind="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {t.settings}
          </Button>
          {isReady(folder) && (
            <Button size="small" busy={starting.isBusy} onClick={() => void starting.run()}>
              {t.newChat}
            </Button>
          )}
        </span>
      </CardRow>
      <Refused refusal={starting.refusal}>{t.notStarted}</Refused>
      <FolderTrouble folder={folder} />
      {isOpen && <FolderPermissions folder={folder} />}
    </>
  );
}
