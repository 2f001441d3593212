/** The folders of notes that the person connected on this computer. */
import { NAMED_AGENT_ID } from '../../core-contracts/conversation-facts/messages.ts';
import { defaulted, exact, nullable, optional } from '../../shared/reading/read.ts';
import { bool, like } from '../../shared/reading/values.ts';
import { idOrNull } from './arguments.ts';
import { event } from './group.ts';
import { refusal, refusedWith, request } from './request.ts';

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
  /** Core may not know yet what has changed in it. */
  isBehind: boolean;
  /** It was disconnected, and Core has not said that it knows. */
  isUnconfirmed?: true;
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

const agent = exact({ veskId: defaulted(nullable(like(NAMED_AGENT_ID)), () => null) });
/** The folder is always the person's own pick: a page names at most the agent. */
const connectOptions = (input: unknown) =>
  typeof input === 'object' && input !== null ? agent(input) : { veskId: null };

export const vaultRequests = {
  'knowledgeVault:list': request<[], VaultAnswer<VaultListEntry[]>>()(),
  'knowledgeVault:connect': refusedWith(
    refusal('vault_vesk_invalid', 'Unknown Vesk.'),
    request<[options?: { veskId?: string | null }], VaultAnswer<VaultConnected>>()(connectOptions),
  ),
  'knowledgeVault:sync': request<[sourceId: string], VaultAnswer<unknown>>()(idOrNull),
  'knowledgeVault:revoke': request<[id: string], VaultAnswer<{ revoked: boolean; coreConfirmed: boolean }>>()(idOrNull),
  'knowledgeVault:writeBack': request<[sourceId: string], VaultAnswer<unknown>>()(idOrNull),
  'knowledgeVault:setWriteBack': refusedWith(
    refusal('vault_write_back_invalid', 'enabled (boolean) and memoryMirror (boolean, optional) are required.'),
    request<[sourceId: string, input: { enabled: boolean; memoryMirror?: boolean }], VaultAnswer<unknown>>()(
      idOrNull,
      exact({ enabled: bool, memoryMirror: optional(bool) }),
    ),
  ),
  'knowledgeVault:revertWrite': request<[sourceId: string, writeId: string], VaultAnswer<unknown>>()(
    idOrNull,
    idOrNull,
  ),
};

export const vaultEvents = { 'knowledgeVault:update': event<VaultSyncUpdate>() };
