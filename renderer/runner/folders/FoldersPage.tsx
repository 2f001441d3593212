import { useState } from 'react';
import type { CoreBindingView, LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { Button } from '../../design/Button.tsx';
import { Card, Section } from '../../design/Card.tsx';
import { FolderIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { operationAnswer } from '../../page/operation.ts';
import { isAddedApart, useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { fileSize } from '../../words/figures.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { AddFolder } from './AddFolder.tsx';
import { FolderPermissions } from './FolderPermissions.tsx';
import { FolderTrouble, isReady, useChatIn } from './FolderState.tsx';
import { folderWords, presetWords } from './folderWords.ts';
import './FoldersPage.css';
import { NewFolders } from './NewFolders.tsx';
import { outdatedFolders } from './outdated.ts';
import { useFolders } from './useFolders.ts';

/** The folders of this computer in which the assistant may work. */
export function FoldersPage() {
  const t = useWords(folderWords);
  const folders = useFolders();
  // What it says is compared with the folders here, whose troubles then show with them.
  const { answer } = useAnswer(() => operationAnswer(api.localRunner.listCoreBindings()));
  const atCore = answer ?? [];
  const elsewhere = atCore.filter(
    ({ local, revoked, storageLocation }) => !local && !revoked && storageLocation === 'device',
  );
  const isNone = folders.answer?.length === 0 && elsewhere.length === 0;
  return (
    <>
      <Section about={t.about}>
        <Answered of={folders} lines={2}>
          {list =>
            isNone ? (
              <Nothing action={<AddFolder />}>{t.none}</Nothing>
            ) : (
              <Rows isWhole>
                {list.map(folder => (
                  <Folder
                    key={folder.rootId}
                    folder={folder}
                    atCore={atCore.find(one => one.rootId === folder.rootId)}
                  />
                ))}
                {elsewhere.map(({ bindingId, rootLabel }) => (
                  <Row key={bindingId} icon={FolderIcon} title={rootLabel} about={t.notHere} is="off" />
                ))}
              </Rows>
            )
          }
        </Answered>
        {isAddedApart(folders, isNone) && (
          <div className="FoldersPage-add">
            <AddFolder />
          </div>
        )}
      </Section>
      <Card>
        <NewFolders />
      </Card>
    </>
  );
}

interface FolderProps {
  folder: LocalRunnerBindingSummary;
  /** Until the service has answered, and where it knows nothing of it, there is none. */
  atCore: CoreBindingView | undefined;
}

function Folder({ folder, atCore }: FolderProps) {
  const t = useWords(folderWords);
  const language = useLanguage();
  const { fileCount = null, totalBytes = null } = atCore ?? {};
  const presets = useWords(presetWords);
  const { displayPath, projectId, policy } = folder;
  const [isOpen, setOpen] = useState(() => outdatedFolders.get().rootIds.includes(folder.rootId));
  const starting = useChatIn(projectId);
  return (
    <Row
      icon={FolderIcon}
      title={displayPath}
      about={[
        presets[policy.presetId],
        fileCount !== null && t.filesIn(fileCount),
        totalBytes !== null && fileSize(totalBytes, language),
      ]
        .filter(Boolean)
        .join(' · ')}
      isOpen={isOpen}
      onPress={() => setOpen(!isOpen)}
      below={
        <>
          <Refused refusal={starting.refusal}>{t.notStarted}</Refused>
          <FolderTrouble folder={folder} />
          {isOpen && <FolderPermissions folder={folder} />}
        </>
      }
    >
      {isReady(folder) && (
        <Button size="small" busy={starting.isBusy} onClick={() => void starting.run()}>
          {t.newChat}
        </Button>
      )}
    </Row>
  );
}
