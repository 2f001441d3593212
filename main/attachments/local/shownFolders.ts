/** The folders that a person has shown for a message: only these are listed and read. */
import fs from 'node:fs/promises';
import { basename } from 'node:path';
import type { Log } from '../../../shared/log.ts';
import type { ShownFolder } from '../../../window-contract/requests/attachments.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import { realPathOf } from '../../shared/files/realPath.ts';
import { AttachmentGrantRegistry, AttachmentPathEvidence } from './attachmentPathEvidence.ts';
import { sensitivePathMessage } from './attachmentPathPolicy.ts';
import { attachmentDescribeErrorCode, attachmentDescribeErrorMessage } from './attachmentReadability.ts';

export interface ShownFoldersOptions {
  pickFolder(): Promise<string | null>;
  confirmFolder(folder: string): Promise<string>;
  sensitivePathReason(path: string): string | null;
  /** It may be shown in the file manager. */
  note(path: string): void;
  log: Pick<Log, 'warn'>;
}

export function createShownFolders({ pickFolder, confirmFolder, sensitivePathReason, note, log }: ShownFoldersOptions) {
  const evidence = new AttachmentPathEvidence();
  const grants = new AttachmentGrantRegistry();
  /** A box may stay open beyond the session in which it was asked for. */
  let session = 0;
  const CANCELLED: Refusal = { success: false, code: 'cancelled' };

  async function shown(path: string): Promise<ShownFolder> {
    const names = await fs.readdir(path).catch(() => []);
    const entryCount = names.filter(name => !name.startsWith('.DS_Store')).length;
    return { success: true, name: basename(path) || path, path, entryCount };
  }
  function refusal(path: string): Refusal | null {
    const reason = sensitivePathReason(path);
    if (reason === null) return null;
    log.warn(`Refused a folder attachment (${reason}).`);
    return { success: false, code: reason, error: sensitivePathMessage(reason) };
  }

  return {
    isGranted: (folder: string): boolean => grants.has(folder),
    /** For what the person pastes now. It is looked at first, and they may be gone by then. */
    pasting() {
      const by = session;
      return (folder: string): void => {
        if (by !== session) return;
        evidence.noteConfirmedFolder(folder);
        grants.grant(folder);
      };
    },
    async choose(): Promise<ShownFolder | Refusal> {
      const by = session;
      const path = await pickFolder();
      if (path === null || by !== session) return CANCELLED;
      const refused = refusal(path);
      if (refused) return refused;
      evidence.noteChosen(path, realPathOf(path) ?? path);
      grants.grant(path);
      note(path);
      return shown(path);
    },
    /** The bridge says where it lies. That alone is no proof, so the person is asked once. */
    async dropped(path: string): Promise<ShownFolder | Refusal> {
      const by = session;
      const refused = refusal(path);
      if (refused) return refused;
      try {
        if (!(await fs.stat(path)).isDirectory()) return { success: false, code: 'attachment_path_not_folder' };
      } catch (error) {
        const code = attachmentDescribeErrorCode(error) ?? 'attachment_path_missing';
        return { success: false, code, error: attachmentDescribeErrorMessage(code) };
      }
      if (by !== session) return CANCELLED;
      if (!evidence.folderHasEvidence(path, realPathOf(path))) {
        const outcome = await confirmFolder(path);
        if (by !== session) return CANCELLED;
        if (outcome !== 'confirmed') return { success: false, code: outcome };
        evidence.noteConfirmedFolder(path);
      }
      grants.grant(path);
      note(path);
      return shown(path);
    },
    clear(): void {
      session++;
      evidence.clear();
      grants.clear();
    },
  };
}
