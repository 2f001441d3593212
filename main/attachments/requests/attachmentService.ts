/** Files between this computer's window and Core: up before a message, and back from a conversation. */
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import type { Log } from '../../../shared/log.ts';
import { type UploadedAttachmentLedger, withUploadLedger } from '../../device-node/keys/chatOriginAttestation.ts';
import { type ConversationScopes, createChatRequests } from '../../shared/core-requests/chatRequests.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { createStreamedRequests } from '../../shared/core-requests/streamedRequest.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';
import { pageLife } from '../../shared/window/pageLife.ts';
import type { RequestHandlers } from '../../shared/window/requestRegistrar.ts';
import type { Attachments } from '../attachments.ts';
import { AttachmentDownloads } from '../local/attachmentDownloads.ts';
import { sensitiveLocalPathReason, sensitiveLocations } from '../local/attachmentPathPolicy.ts';
import type { ClipboardLike } from '../local/clipboardPaths.ts';
import { type FolderPackDeps, listFolderForPack, readFolderPackFiles } from '../local/folderAttachmentPack.ts';
import {
  type PastedDocuments,
  type PastedPathDeps,
  resolvePastedDocuments,
  resolvePastedPaths,
} from '../local/pastedPathAttachment.ts';
import { readProjectFileTree } from '../local/projectFileTree.ts';
import { RevealablePathRegistry } from '../local/revealablePaths.ts';
import { createShownFolders } from '../local/shownFolders.ts';
import { artifactMediaForAppRenderer, readArtifactMedia, readArtifactSource } from '../reads/artifactFiles.ts';
import { readAttachmentMedia, readAttachmentPicture } from '../reads/attachmentContent.ts';
import {
  readAssistantAttachment,
  readBrowserTaskAttachmentDataUrl,
  readDeviceAttachmentDataUrl,
  readVideoPosterDataUrl,
} from '../reads/keptPictures.ts';
import { createDesktopAttachmentUploader } from '../uploads/attachmentUploader.ts';
import { type AskingPage, attachmentUploadHandlers, tellPage } from '../uploads/uploadRequests.ts';
import { probeVideoAttachment, type VideoProbeDeps } from '../uploads/videoProbe.ts';

export interface AttachmentServiceOptions {
  bffBaseUrl: string;
  gatewayBaseUrl: string;
  /** Whether the window's own page may get the bytes of an artifact's picture. Asked each time. */
  allowImageBytes(): boolean;
  /** The empty text when nobody is signed in. */
  userToken(): string;
  /** Names the account and its context. */
  ownerKey(): string;
  attachments: Pick<Attachments, 'limits' | 'dataHandling' | 'uploaded'>;
  ledger: Pick<UploadedAttachmentLedger, 'record'>;
  scopes?: ConversationScopes;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  store: Pick<KeyValueStore, 'get' | 'set'>;
  homeDir: string;
  /** The application's own. */
  appDataDirs: readonly string[];
  downloadsDir(): string;
  showItemInFolder(path: string): void;
  onSessionEnded(listener: () => unknown): unknown;
  /** Null when the person closed the box. */
  pickFolder(): Promise<string | null>;
  /** Asks in a box of the system. */
  confirmFolder(folder: string): Promise<string>;
  /** Whether it belongs to a project that is bound on this computer. */
  isInProject(folder: string): boolean;
  /** Fails while no Local Runner is connected. */
  runnerRequest: VideoProbeDeps['runnerRequest'];
  clipboard: ClipboardLike;
  pasteGesture: { consume(): boolean };
  log: Log;
  fetch?: Fetch;
}

export function openAttachmentService(options: AttachmentServiceOptions) {
  const { bffBaseUrl, userToken, ownerKey, attachments, ledger, fetchJson, homeDir, appDataDirs, log, fetch } = options;
  const { scopes = { headersFor: () => ({}), noteObjects() {} } } = options;
  const policyContext = { homeDir, appDataDirs };
  const sensitivePathReason = (path: string) => sensitiveLocalPathReason(path, policyContext);
  const folders = createShownFolders({ ...options, sensitivePathReason, note: path => revealable.note(path) });
  const packDeps: FolderPackDeps = {
    isGranted: folders.isGranted,
    pathPolicy() {
      const locations = sensitiveLocations(policyContext);
      return path => sensitiveLocalPathReason(path, policyContext, locations);
    },
  };
  const revealable = new RevealablePathRegistry(() => options.store);

  const uploader = withUploadLedger(
    createDesktopAttachmentUploader({
      ...attachments,
      userToken,
      scopes,
      stored: attachments.uploaded.note,
      askBff: createChatRequests({ fetchJson, baseUrl: bffBaseUrl, scopes }),
      streamed: createStreamedRequests({ baseUrl: bffBaseUrl }),
    }),
    { ownerKey, ledger },
  );
  const downloads = new AttachmentDownloads({
    bffBaseUrl,
    userToken,
    revealable,
    sensitivePathReason,
    downloadsDir: options.downloadsDir,
    scopeHeaders: scopes.headersFor,
    showItemInFolder: options.showItemInFolder,
    ...(fetch && { fetch }),
  });
  function endAll() {
    uploader.cancelAll();
    downloads.cancelAll();
  }
  options.onSessionEnded(() => {
    endAll();
    folders.clear();
  });

  const pasteDeps: PastedPathDeps = {
    homeDir,
    sensitivePathReason,
    clipboard: options.clipboard,
    gesture: options.pasteGesture,
    platform: process.platform,
  };
  async function pastedPaths(asked: { maxBytes: number }) {
    const allow = folders.pasting();
    const answer = await resolvePastedPaths(asked, pasteDeps);
    if (!answer.success) return answer;
    for (const { kind, path } of answer.items) {
      if (kind === 'folder') allow(path);
      revealable.note(path);
    }
    return answer;
  }
  async function manifest(folder: string) {
    const answer = await listFolderForPack(folder, packDeps);
    return answer.success ? { ...answer, deviceProject: options.isInProject(folder) } : answer;
  }

  const withFetch = { token: userToken, ...(fetch && { fetch }) };
  const bff = { ...withFetch, baseUrl: bffBaseUrl };
  const gateway = { ...withFetch, baseUrl: options.gatewayBaseUrl };

  return {
    uploader,
    revealable,
    sensitivePathReason,
    pastedDocuments: (asked: PastedDocuments) => resolvePastedDocuments(asked, pasteDeps),
    handlers: {
      ...attachmentUploadHandlers({ limits: attachments.limits, uploader, log: log.info }),
      'attachment:probeVideo': (_event, video) =>
        probeVideoAttachment(video, { runnerRequest: options.runnerRequest, log: log.info }),
      'attachment:download': (event, file) =>
        downloads.download(
          file,
          progress => tellPage(event, 'attachment:downloadProgress', progress),
          pageLife(event.sender),
        ),
      'attachment:cancelDownload': (_event, download) => downloads.cancel(download),
      'attachment:reveal': (_event, file) => downloads.reveal(file),
      'attachment:chooseFolder': () => folders.choose(),
      'attachment:droppedFolder': (_event, path) => folders.dropped(path),
      'attachment:folderManifest': (_event, folder) => manifest(folder),
      'attachment:projectTree': (_event, folder) => readProjectFileTree(folder, packDeps),
      'attachment:folderFiles': (_event, asked) => readFolderPackFiles(asked, packDeps),
      'attachment:pastedPaths': (_event, asked) => pastedPaths(asked),
      'assistantArtifact:readSource': (_event, file) => readArtifactSource(file, gateway),
      'assistantArtifact:readMedia': async (_event, file) =>
        artifactMediaForAppRenderer(await readArtifactMedia(file, gateway), options.allowImageBytes),
      'assistantAttachment:read': (_event, id) => readAssistantAttachment(id, bff),
      'browserTask:attachmentDataUrl': (_event, taskId, id) => readBrowserTaskAttachmentDataUrl(taskId, id, gateway),
      'deviceAttachment:dataUrl': (_event, id) => readDeviceAttachmentDataUrl(id, gateway),
      'attachment:videoPoster': (_event, id) => readVideoPosterDataUrl(id, bff),
      'attachment:picture': (_event, id, conversationId) =>
        readAttachmentPicture(id, scopes.headersFor(conversationId), bff),
      'attachment:media': (_event, id, conversationId) =>
        readAttachmentMedia(id, scopes.headersFor(conversationId), bff),
    } satisfies RequestHandlers<AskingPage>,
    stop: endAll,
  };
}
