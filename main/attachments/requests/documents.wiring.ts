import { homedir } from 'node:os';
import { createChatRequests } from '../../shared/core-requests/chatRequests.ts';
import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { displayPath } from '../../shared/files/fileNames.ts';
import { logger } from '../../shared/platform/logger.ts';
import { mainWindow, nativeBoxes, personAsked, prefersChinese } from '../../shared/processWide.wiring.ts';
import type { RequestHandlers } from '../../shared/window/requestRegistrar.ts';
import { createAttachmentPathsConfirmer } from '../local/attachmentPathEvidence.ts';
import { createDocumentAttachments, type DocumentAttachmentsOptions } from '../local/documentAttachments.ts';

async function showOpenFileDialog({ title, extensions }: { title: string; extensions: string[] }): Promise<string[]> {
  const { canceled, filePaths } = await nativeBoxes.showOpenDialog(mainWindow(), {
    title,
    properties: ['openFile', 'multiSelections'],
    filters: [{ name: 'Documents', extensions }],
  });
  return canceled ? [] : filePaths;
}

export interface DocumentsHub
  extends Pick<
    DocumentAttachmentsOptions,
    'userToken' | 'runner' | 'deviceNodeId' | 'sensitivePathReason' | 'sessionSignal' | 'pastedPaths' | 'projectRoot'
  > {
  onSessionEnded(listener: (reason: string) => unknown): unknown;
  onConversationDeleted(listener: (conversationId: string) => void): unknown;
  onRunnerStatus(listener: () => void): unknown;
}

const confirmPaths = createAttachmentPathsConfirmer({
  person: personAsked,
  locale: () => (prefersChinese() ? 'zh' : 'en'),
});

export function openDesktopDocuments(hub: DocumentsHub) {
  const documents = createDocumentAttachments({
    ...hub,
    askBff: createChatRequests({ fetchJson, baseUrl: CORE_REQUEST_BASES.bff, scopes: { headersFor: () => ({}) } }),
    showOpenFileDialog,
    confirmDropped: paths =>
      confirmPaths({ display: paths.map(path => displayPath(path, homedir())), purpose: 'device_local' }),
    log: logger.of('document-attachments'),
  });
  return {
    documents,
    handlers: {
      'documentAttachment:dataHandling': (_event, id) => documents.dataHandling(id),
      'documentAttachment:chooseReader': (_event, asked) => documents.chooseReader(asked),
      'documentAttachment:cloudParseConsent': (_event, asked) => documents.cloudParseConsent(asked),
      'documentAttachment:withdrawCloudParseConsent': (_event, asked) => documents.withdrawCloudParseConsent(asked),
      'documentAttachment:withdrawConversationCloudParseConsent': (_event, asked) =>
        documents.withdrawConversationCloudParseConsent(asked),
      'documentAttachment:cloudParseState': (_event, id) => documents.cloudParseState(id),
      'deviceLocal:availability': (_event, id) => documents.availability(id),
      'deviceLocal:pick': (_event, asked) => documents.pick(asked),
      'deviceLocal:attach': (_event, asked) => documents.attach(asked),
      'deviceLocal:list': (_event, id) => documents.list(id),
      'deviceLocal:query': (_event, asked) => documents.query(asked),
      'deviceLocal:remove': (_event, asked) => documents.remove(asked),
    } satisfies RequestHandlers<unknown>,
    start(): void {
      hub.onSessionEnded(reason => documents.revokeAll(reason));
      hub.onConversationDeleted(id => void documents.revokeConversation(id));
      // Whether it reads documents is asked anew, too.
      hub.onRunnerStatus(() => void documents.retryPendingRevocations());
    },
  };
}
