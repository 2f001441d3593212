import { homedir } from 'node:os';
import { app, shell } from 'electron';
import { logger } from '../shared/platform/logger.ts';
import { guardedOpenPath } from '../shared/platform/openPathGuard.ts';
import { mainWindow, nativeBoxes, pickFolder as pickAnyFolder, prefersChinese } from '../shared/processWide.wiring.ts';
import { type ArtifactsHub, openArtifacts } from './openArtifacts.ts';

const log = logger.of('artifacts');

const pickFolder = ({ title, defaultPath }: { title: string; defaultPath: string }) =>
  pickAnyFolder({ title, startAt: defaultPath });

async function showSaveDialog({ title, defaultPath }: { title: string; defaultPath: string }): Promise<string | null> {
  const { canceled, filePath } = await nativeBoxes.showSaveDialog(mainWindow(), {
    title,
    defaultPath,
    // Some systems ask about a file that stands there only when they are told to.
    properties: ['createDirectory', 'showOverwriteConfirmation'],
  });
  return canceled || !filePath ? null : filePath;
}

/**
 * Asked at the first landing, and never again once it is answered. On a Chinese system it is in Chinese, whatever the
 * window speaks.
 */
async function chooseArtifactLibraryRoot({ defaultRoot, displayRoot }: { defaultRoot: string; displayRoot: string }) {
  const words =
    prefersChinese() || /^zh/i.test(app.getSystemLocale())
      ? {
          buttons: ['使用此位置', '更改…', '取消'],
          message: `成果将保存到 ${displayRoot}（可更改）`,
          detail: '只问这一次；之后可在 设置 → 偏好 → 成果保存位置 中更改。',
          title: '选择成果保存位置',
        }
      : {
          buttons: ['Use this folder', 'Change…', 'Cancel'],
          message: `Results will be saved to ${displayRoot} (you can change this)`,
          detail: 'Asked once; change it later in Settings → Preferences → Where results are saved.',
          title: 'Choose where results are saved',
        };
  const { title, ...box } = words;
  const { response } = await nativeBoxes.showMessageBox(mainWindow(), {
    ...box,
    type: 'info',
    defaultId: 0,
    cancelId: 2,
    noLink: true,
  });
  if (response === 0) return defaultRoot;
  return response === 1 ? pickFolder({ title, defaultPath: defaultRoot }) : null;
}

export const openDesktopArtifacts = (hub: ArtifactsHub) =>
  openArtifacts(
    {
      folders: { documents: app.getPath('documents'), downloads: app.getPath('downloads'), home: homedir() },
      showSaveDialog,
      pickFolder,
      chooseArtifactLibraryRoot,
      log,
      showItemInFolder: path => shell.showItemInFolder(path),
      openPath: guardedOpenPath(path => shell.openPath(path), log),
    },
    hub,
  );
