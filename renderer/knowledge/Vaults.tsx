import { VAULT_WRITE_TASK_KINDS } from '../../core-contracts/knowledge/vault.ts';
import type { VaultListEntry } from '../../window-contract/requests/vault.ts';
import { Button } from '../design/Button.tsx';
import { FolderIcon, PlusIcon } from '../design/icons.tsx';
import { MenuItem } from '../design/Menu.tsx';
import { Notice } from '../design/Notice.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { openView } from '../page/openView.ts';
import { isAddedApart } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { vaults } from './stores.ts';
import { vaultResult } from './vaultList.ts';
import { vaultWords } from './vaultWords.ts';

const { knowledgeVault } = api;

/** The folders of notes of the default agent, or of a named one. */
export function Vaults({ veskId }: { veskId?: string }) {
  const t = useWords(vaultWords);
  const common = useWords(commonWords);
  const list = useStore(vaults, held => held.list);
  const refusal = useStore(vaults, held => held.refusal);
  const connecting = useAction(() => vaultResult(knowledgeVault.connect(veskId ? { veskId } : undefined)));
  const disconnecting = useAction((id: string) => vaultResult(knowledgeVault.revoke(id)));
  const left = useStore(vaults, held => held.unconfirmed.find(one => one.veskId === veskId)?.sourceId);
  const { code } = connecting.refusal ?? {};
  const asked = { answer: list, refusal, isAsking: false, again: () => void vaults.load() };
  const own = list?.filter(one => one.veskId === veskId) ?? [];
  const isNone = list !== null && own.length === 0;
  const add = (
    <Button size="small" kind="quiet" icon={PlusIcon} busy={connecting.isBusy} onClick={() => void connecting.run()}>
      {t.connect}
    </Button>
  );
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.notes}</h2>
        {isAddedApart(asked, isNone) && add}
      </div>
      <Refused refusal={connecting.refusal}>
        {code === 'vault_root_too_broad'
          ? t.tooBroad
          : code === 'vault_root_unavailable'
            ? t.folderGone
            : t.notConnected}
      </Refused>
      <Refused refusal={disconnecting.refusal}>{t.notDone}</Refused>
      {left !== undefined && (
        <Notice
          kind="warning"
          action={
            <Button size="small" busy={disconnecting.isBusy} onClick={() => void disconnecting.run(left)}>
              {common.retry}
            </Button>
          }
        >
          {t.notConfirmed}
        </Notice>
      )}
      <Answered of={asked} lines={1}>
        {() =>
          isNone ? (
            <Nothing action={add}>{t.about}</Nothing>
          ) : (
            <Rows isWhole>
              {own.map(vault => (
                <VaultRow
                  key={vault.sourceId}
                  vault={vault}
                  onDisconnect={() => void disconnecting.run(vault.sourceId)}
                />
              ))}
            </Rows>
          )
        }
      </Answered>
    </section>
  );
}

const TROUBLE = { vault_root_unavailable: 'folderGone', vault_root_changed: 'folderMoved' } as const;

function VaultRow({ vault, onDisconnect }: { vault: VaultListEntry; onDisconnect(): void }) {
  const t = useWords(vaultWords);
  const { sourceId, label, rootPath, lastTask } = vault;
  const isWorking = useStore(vaults, held => held.working.has(sourceId));
  const notes = useStore(vaults, held => held.notes.get(sourceId));
  const syncing = useAction(() => vaultResult(knowledgeVault.sync(sourceId)));
  const failure = vault.trouble ?? lastTask?.failureCode ?? null;
  const isWrite = VAULT_WRITE_TASK_KINDS.some(kind => kind === lastTask?.kind);
  const otherwise = isWrite ? 'notWritten' : 'notRead';
  const trouble = failure === null ? null : t[TROUBLE[failure as keyof typeof TROUBLE] ?? otherwise];
  const state = isWorking ? t.reading : lastTask && !trouble && !vault.isBehind ? t.upToDate : null;
  async function disconnect() {
    const isSure = await api.dialog.confirmChoice({
      message: t.sureToDisconnect(label),
      confirmLabel: t.disconnect,
      destructive: true,
    });
    if (isSure) onDisconnect();
  }
  return (
    <Row
      isBusy={syncing.isBusy}
      icon={FolderIcon}
      title={label}
      about={
        <>
          <span className="Row-line">
            {[rootPath, notes !== undefined && t.count(notes), state].filter(Boolean).join(' · ')}
          </span>
          {trouble && !isWorking && (
            <span className="Row-line" data-trouble="">
              {trouble}
            </span>
          )}
        </>
      }
      below={<Refused refusal={syncing.refusal}>{t.notDone}</Refused>}
    >
      <Button size="small" onClick={() => openView('notes', sourceId)}>
        {t.look}
      </Button>
      <MoreMenu of={label}>
        <MenuItem onClick={() => void syncing.run()}>{t.sync}</MenuItem>
        <MenuItem onClick={() => void disconnect()}>{t.disconnect}</MenuItem>
      </MoreMenu>
    </Row>
  );
}
