import { homedir } from 'node:os';
import { pickFolder } from '../runner/localRunner.wiring.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow, nativeBoxes, prefersChinese } from '../shared/processWide.wiring.ts';
import { openProjects, type ProjectsHub } from './openProjects.ts';

async function pickSavePath(fileName: string): Promise<string | null> {
  const { canceled, filePath } = await nativeBoxes.showSaveDialog(mainWindow(), {
    title: prefersChinese() ? '下载 VeskBrell 项目包' : 'Download VeskBrell project package',
    defaultPath: fileName,
    properties: ['createDirectory', 'showOverwriteConfirmation'],
  });
  return canceled || !filePath ? null : filePath;
}

export const openDesktopProjects = (hub: ProjectsHub) =>
  openProjects(
    {
      ...{ fetchJson, pickSavePath, home: homedir(), log: logger.of('projects') },
      pickFolder: startAt => pickFolder({ title: prefersChinese() ? '打开本地项目' : 'Open local project', startAt }),
    },
    hub,
  );
