import { homedir } from 'node:os';
import { app, clipboard, shell } from 'electron';
import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { readCardInlineImagePolicy } from '../../shared/pictures/cardInlineImages.ts';
import { logger } from '../../shared/platform/logger.ts';
import {
  appPasteGesture,
  mainWindowSandboxed,
  personAsked,
  pickFolder,
  prefersChinese,
} from '../../shared/processWide.wiring.ts';
import { createAttachmentFolderConfirmer } from '../local/attachmentPathEvidence.ts';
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
    | 'userToken'
    | 'ownerKey'
    | 'attachments'
    | 'ledger'
    | 'store'
    | 'onSessionEnded'
    | 'scopes'
    | 'isInProject'
    | 'runnerRequest'
  >,
) =>
  openAttachmentService({
    ...hub,
    fetchJson,
    bffBaseUrl: CORE_REQUEST_BASES.bff,
    gatewayBaseUrl: CORE_REQUEST_BASES.gateway,
    homeDir: homedir(),
    allowImageBytes: () => readCardInlineImagePolicy({ mainWindowSandboxed, env: process.env }).inlineImages,
    appDataDirs: [...ownFolder('userData'), ...ownFolder('logs'), ...ownFolder('sessionData')],
    downloadsDir: () => app.getPath('downloads'),
    pickFolder: () => pickFolder({ title: 'Choose a folder', isExisting: true }),
    confirmFolder: createAttachmentFolderConfirmer({
      person: personAsked,
      locale: () => (prefersChinese() ? 'zh' : 'en'),
    }),
    clipboard,
    pasteGesture: appPasteGesture,
    showItemInFolder: path => shell.showItemInFolder(path),
    log: logger.of('attachments'),
  });
