import { homedir } from 'node:os';
import { app, shell } from 'electron';
import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { logger } from '../../shared/platform/logger.ts';
import { type AttachmentServiceOptions, openAttachmentService } from './attachmentService.ts';

/** Left out where this platform has no such folder. */
function ownFolder(name: 'userData' | 'logs' | 'sessionData'): string[] {
  try {
    return [app.getPath(name)];
  } catch {
    return [];
  }
}

export const openDesktopAttachments = (
  hub: Pick<
    AttachmentServiceOptions,
    'userToken' | 'ownerKey' | 'attachments' | 'ledger' | 'store' | 'onSessionEnded' | 'scopes'
  >,
) =>
  openAttachmentService({
    ...hub,
    ...{ fetchJson, bffBaseUrl: CORE_REQUEST_BASES.bff, homeDir: homedir() },
    appDataDirs: [...ownFolder('userData'), ...ownFolder('logs'), ...ownFolder('sessionData')],
    downloadsDir: () => app.getPath('downloads'),
    showItemInFolder: path => shell.showItemInFolder(path),
    log: logger.of('attachments'),
  });
