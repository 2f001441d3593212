import { nativeImage } from 'electron';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../core-contracts/runner/runs/eventChannels.ts';
import { pictureDecoder } from '../shared/pictures/pictureCodec.ts';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow } from '../shared/processWide.wiring.ts';
import { placementOf } from '../shared/views/placedViews.ts';
import { mainViewHost, openPartition, placedViews, readViews } from '../shared/views/views.wiring.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { createRunnerPreviewView } from './capture/runnerPreviewView.ts';

const openView = readViews();

export function openDesktopPreviews({ sendToRenderer }: { sendToRenderer(channel: string, data: unknown): void }) {
  const runnerPreview = createRunnerPreviewView({
    log: logger.of('previews'),
    openPartition(row) {
      const { ready, wipe, decideDownloads } = openPartition(row);
      return {
        ready,
        wipe,
        decideDownloads,
        openView(rules) {
          const opened = openView({ partition: row.name }, 'local preview view', rules);
          // As in every browser: many pages set no colour of their own.
          opened.view.setBackgroundColor('#ffffff');
          return opened;
        },
      };
    },
    offer(id, view) {
      const takeBack = placedViews.offer(id, placementOf({ view, host: mainViewHost }));
      return () => {
        takeBack();
        mainViewHost()?.removeBrowserView(view);
      };
    },
    leave: () => mainWindow()?.webContents.focus(),
    decodePng: pictureDecoder(nativeImage),
    emit: state => sendToRenderer(LOCAL_RUNNER_EVENT_CHANNELS.previewState, state),
  });
  return {
    runnerPreview,
    handlers: withoutEvent({
      'localRunner:reloadPreview': runnerPreview.reload,
      'localRunner:navigatePreview': runnerPreview.navigate,
      'localRunner:closePreview': () => runnerPreview.close(),
    }),
  };
}
