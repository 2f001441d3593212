import { app } from 'electron';
import { readArtifactMedia } from '../attachments/reads/artifactFiles.ts';
import { readBrowserTaskAttachmentDataUrl } from '../attachments/reads/keptPictures.ts';
import type { ConversationScopes } from '../shared/core-requests/chatRequests.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import type { CoreReads } from '../shared/core-requests/readBytes.ts';
import { readCardInlineImagePolicy } from '../shared/pictures/cardInlineImages.ts';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow, mainWindowSandboxed, processMetrics } from '../shared/processWide.wiring.ts';
import { mainViewHost, openPartition, readViews } from '../shared/views/views.wiring.ts';
import { createTrustedIpcSender } from '../shared/window/trustedSender.ts';
import { openArtifactPlayback } from './artifactPlayback.ts';
import { imageHandlers } from './imageHandlers.ts';
import {
  createAttachedImageReader,
  createIsolatedImageSourceReader,
  type IsolatedImageReaders,
} from './imageSources.ts';
import { IsolatedImageView } from './isolatedImageView.ts';
import { IsolatedMediaView } from './isolatedMediaView.ts';
import type { IsolatedViewPlatform } from './isolatedView.ts';
import { mediaHandlers } from './mediaHandlers.ts';
import { createIsolatedMediaSourceOpener, type IsolatedMediaReaders } from './mediaSources.ts';
import { processSandboxedFromMetrics, sandboxDisabledByCommandLine } from './sandboxFacts.ts';

const log = logger.of('viewers');
const openView = readViews();

export interface ViewersHub {
  userToken(): string;
  scopes: Pick<ConversationScopes, 'headersFor'>;
  readBoundImageBytes: NonNullable<IsolatedImageReaders['readBoundImageBytes']>;
  getEvidence: NonNullable<IsolatedImageReaders['getEvidence']>;
  resolveBoundMediaFile: NonNullable<IsolatedMediaReaders['resolveBoundFile']>;
  /** The same text for the same account, and null while nobody is signed in. */
  account(): string | null;
  sendToRenderer(channel: string, data: unknown): void;
}

const platform = (label: string): IsolatedViewPlatform => ({
  hostWindow: mainViewHost,
  openPartition(row) {
    const { ready, wipe, serve } = openPartition(row);
    return {
      ready,
      wipe,
      serve,
      openView: (preferences, rules) => openView({ ...preferences, partition: row.name }, label, rules),
    };
  },
  processSandboxed: pid => processSandboxedFromMetrics(processMetrics(), pid),
  sandboxDisabledGlobally: () => sandboxDisabledByCommandLine(app.commandLine, process.argv),
  log,
});

/** Pictures, sound and films of others, each decoded in a view of its own. */
export function openDesktopViewers({ userToken, sendToRenderer, ...hub }: ViewersHub) {
  const gateway: CoreReads = { baseUrl: CORE_REQUEST_BASES.gateway, token: userToken };
  const readAttached = createAttachedImageReader(
    { baseUrl: CORE_REQUEST_BASES.bff, token: userToken },
    hub.scopes.headersFor,
  );
  const leave = () => mainWindow()?.webContents.focus();
  const image = new IsolatedImageView({
    ...platform('isolated image view'),
    readSource: createIsolatedImageSourceReader({
      readBoundImageBytes: hub.readBoundImageBytes,
      getEvidence: hub.getEvidence,
      readArtifactMedia: file => readArtifactMedia(file, gateway),
      readBrowserAttachment: (taskId, id) => readBrowserTaskAttachmentDataUrl(taskId, id, gateway),
    }),
    emit: state => sendToRenderer('isolatedImage:viewState', state),
    leave,
  });
  const media = new IsolatedMediaView({
    ...platform('isolated media player'),
    openSource: createIsolatedMediaSourceOpener({
      artifact: (file, isWanted) => openArtifactPlayback(file, { core: gateway, log, isWanted }),
      resolveBoundFile: hub.resolveBoundMediaFile,
    }),
    currentAccount: hub.account,
    emit: state => sendToRenderer('isolatedMedia:viewState', state),
    leave,
  });
  const views = [image, media];
  const inlinePolicy = () => readCardInlineImagePolicy({ mainWindowSandboxed, env: process.env });
  return {
    handlers: { ...imageHandlers(image, { inlinePolicy, readAttached }), ...mediaHandlers(media) },
    guard: {
      admits: createTrustedIpcSender({ contents: () => mainWindow()?.webContents ?? null, appUrlTrust: () => true }),
      refused: (channel: string) =>
        log.warn(`Refused ${channel} from a sender that is not the main window's app frame.`),
    },
    stop: () => Promise.all(views.map(view => view.close())),
    /** In the order in which they close when the person signs out. */
    accountViews: views,
    identityChanged() {
      for (const view of views) void view.close('identity_changed');
    },
  };
}
