import { passedSince, systemClock } from '../../../shared/clock.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { chatIn } from './chatIn.ts';
import { FolderRefused } from './FolderRefused.tsx';
import { folderWords } from './folderWords.ts';

/** Chats can work there. */
export const isReady = ({ attached, coreRegistration, isAway, projectId }: LocalRunnerBindingSummary): boolean =>
  attached && !isAway && coreRegistration.state === 'registered' && projectId !== null;
/** The service hears of a new folder well within this time: what waits for longer was cut off. */
const BEING_ADDED_MS = 5 * 60_000;
export function isTroubled(folder: LocalRunnerBindingSummary): boolean {
  const isNew = passedSince(systemClock, Date.parse(folder.createdAt ?? '')) < BEING_ADDED_MS;
  return folder.isAway === true || (!isReady(folder) && !(isNew && folder.coreRegistration.state === 'pending'));
}

/** What keeps chats from working in a folder, and the way out. */
export function FolderTrouble({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(folderWords);
  const choosing = useAction(() => operationAnswer(api.localRunner.rebindFolder(folder.rootId)));
  if (!isTroubled(folder)) return null;
  const { code } = folder.coreRegistration;
  const choose = (
    <Button size="small" busy={choosing.isBusy} onClick={() => void choosing.run()}>
      {t.choose}
    </Button>
  );
  return (
    <>
      <Notice kind="warning" code={code} action={choose}>
        {folder.isAway
          ? t.away
          : code === 'workspace_binding_revoked'
            ? t.revoked
            : code === 'workspace_binding_generation_conflict'
              ? t.outdated
              : t.onlyHere}
      </Notice>
      <FolderRefused refusal={choosing.refusal} />
    </>
  );
}

/** Begins a chat that works in the folder of the project. */
export const useChatIn = (projectId: string | null) => useAction(() => chatIn(projectId));
