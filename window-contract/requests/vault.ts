/** The folders of notes that the person connected on this computer. */
import { idOrNull, recordOrNone } from './arguments.ts';
import { event } from './group.ts';
import { request, unread } from './request.ts';

export interface VaultTaskRecord {
  kind: string;
  outcome: 'succeeded' | 'failed';
  failureCode: string | null;
  at: string;
}
/** The folder isn't there, or another one stands in its place. */
export type VaultFolderTrouble = 'vault_root_unavailable' | 'vault_root_changed';
export interface VaultListEntry {
  id: string;
  sourceId: string;
  label: string;
  rootPath: string;
  authorizedAt: string;
  revokedAt: string | null;
  /** Since the application started. */
  lastTask: VaultTaskRecord | null;
  /** Nothing is read or written as long as it lasts. */
  trouble: VaultFolderTrouble | null;
  /** The named agent that it belongs to. */
  veskId?: string;
}
export type VaultConnected =
  { status: 'cancelled' } | { status: 'connected'; vault: VaultListEntry /** As Core told it. */; sync: unknown };

export type VaultAnswer<Result> = { success: true; result: Result } | { success: false; code: string; error: string };

export type VaultSyncUpdate = { sourceId: string } /** `folder_changed`: the folder went away, or is back. */ & (
  | { phase: 'connected' | 'revoked' | 'auto_sync_requested' | 'folder_changed' }
  | { phase: 'task_started'; kind: string }
  /** `paths`: the notes that were read out to Core. */
  | { phase: 'task_succeeded'; kind: string; summary: Readonly<Record<string, unknown>>; paths?: readonly string[] }
  | { phase: 'task_failed'; kind: string; failureCode: string }
);

export const vaultRequests = {
  'knowledgeVault:list': request<[], VaultAnswer<VaultListEntry[]>>()(),
  'knowledgeVault:connect': request<[options?: { veskId?: string | null }], VaultAnswer<VaultConnected>>()(unread),
  'knowledgeVault:sync': request<[sourceId: string], VaultAnswer<unknown>>()(idOrNull),
  'knowledgeVault:revoke': request<[id: string], VaultAnswer<{ revoked: boolean; coreConfirmed: boolean }>>()(idOrNull),
  'knowledgeVault:writeBack': request<[sourceId: string], VaultAnswer<unknown>>()(idOrNull),
  'knowledgeVault:setWriteBack': request<
    [sourceId: string, input: { enabled: boolean; memoryMirror?: boolean }],
    VaultAnswer<unknown>
  >()(idOrNull, recordOrNone),
  'knowledgeVault:revertWrite': request<[sourceId: string, writeId: string], VaultAnswer<unknown>>()(
    idOrNull,
    idOrNull,
  ),
};

export const vaultEvents = { 'knowledgeVault:update': event<VaultSyncUpdate>() };
