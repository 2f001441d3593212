import { dirname, join } from 'node:path';
import type { WebContents } from 'electron';
import { systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { logger } from '../shared/platform/logger.ts';
import { applicationMenu, mainWindow, trustedIpcMain } from '../shared/processWide.wiring.ts';
import { mainViewHost, openPartition, openUnfinishedView, readViews } from '../shared/views/views.wiring.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import { LocalArtifactMounts } from './local/localArtifactMounts.ts';
import { DesktopPreviewController, type DesktopPreviewOptions } from './previewController.ts';
import { previewHandlers } from './previewHandlers.ts';
import { desktopPreviewMenuTemplate } from './previewMenu.ts';

// In memory, and each for one kind of page.
const DESKTOP_PREVIEW_PARTITION = 'vesk-preview-v1';
const DESKTOP_DRAFT_PREVIEW_PARTITION = 'vesk-draft-preview-v1';
const LOCAL_ARTIFACT_PREVIEW_PARTITION = 'vesk-local-preview-v1';
const LOCAL_ARTIFACT_DRAFT_PARTITION = 'vesk-local-draft-v1';

const DESKTOP_PREVIEW_SELECTION_EVENT = 'previewSelection:event';

export interface SecurePreviewsHub
  extends Pick<
    DesktopPreviewOptions,
    'signedCoreRequest' | 'deviceId' | 'deviceNodeId' | 'sign' | 'authGeneration' | 'signedIn' | 'coreRendererOrigin'
  > {
  landed: NonNullable<DesktopPreviewOptions['landed']>;
  onSelecting: NonNullable<DesktopPreviewOptions['onSelecting']>;
  sendToRenderer(channel: string, data: unknown): void;
}

const prefixed = (log: Log, prefix: string): Pick<Log, 'info' | 'warn'> => ({
  info: text => log.info(prefix + text),
  warn: text => log.warn(prefix + text),
});

/** The preview of finished pages, and beside it that of a page which the assistant still writes. */
export function openSecurePreviews({
  sendToRenderer,
  landed,
  onSelecting,
  coreRendererOrigin,
  ...hub
}: SecurePreviewsHub) {
  const log = logger.of('previews');
  const platform = (label: string, openView: typeof openUnfinishedView) => ({
    ...hub,
    clock: systemClock,
    hostWindow: mainViewHost,
    leave: () => mainWindow()?.webContents.focus(),
    openPartition(row: Parameters<typeof openPartition>[0]) {
      const { ready, wipe, serve } = openPartition(row);
      return {
        ready,
        wipe,
        serve,
        openView: (preferences: Electron.WebPreferences, rules: Parameters<typeof openView>[2]) =>
          openView({ ...preferences, partition: row.name }, label, rules),
      };
    },
  });
  const secure: DesktopPreviewController = new DesktopPreviewController({
    ...platform(
      'desktop preview view',
      readViews(() => secure.isSelecting()),
    ),
    partition: DESKTOP_PREVIEW_PARTITION,
    local: {
      partition: LOCAL_ARTIFACT_PREVIEW_PARTITION,
      mounts: new LocalArtifactMounts({ kinds: ['committed'] }),
    },
    landed,
    selectionBridge: join(dirname(import.meta.dirname), 'window-bridge', 'previewSelection.js'),
    emit: state => sendToRenderer('preview:desktopState', state),
    onSelecting,
    emitSelection: report => sendToRenderer('preview:desktopSelection', report),
    log,
  });
  const draft = new DesktopPreviewController({
    ...platform('desktop draft view', openUnfinishedView),
    partition: DESKTOP_DRAFT_PREVIEW_PARTITION,
    local: { partition: LOCAL_ARTIFACT_DRAFT_PARTITION, mounts: new LocalArtifactMounts({ kinds: ['draft'] }) },
    buildsDrafts: true,
    landed,
    ...(coreRendererOrigin && { coreRendererOrigin }),
    emit: state => sendToRenderer('preview:desktopDraftState', state),
    log: prefixed(log, '[draft] '),
  });
  const heard = (event: { sender: WebContents }, report: unknown) => secure.handleSelectionEvent(event.sender, report);
  return {
    handlers: previewHandlers({ secure, draft }) satisfies RequestHandlers<unknown>,
    start() {
      trustedIpcMain.on(DESKTOP_PREVIEW_SELECTION_EVENT, heard);
      applicationMenu.setSection('preview', desktopPreviewMenuTemplate(secure));
    },
    stop: () => Promise.all([secure.close(), draft.close()]),
    /** In the order in which they close when the person signs out. */
    accountViews: [secure, draft],
    identityChanged() {
      for (const controller of [secure, draft]) controller.invalidate('identity_changed');
    },
  };
}
