import { homedir } from 'node:os';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow, nativeBoxes, pickFolder } from '../shared/processWide.wiring.ts';
import { openProjects, type ProjectsHub } from './openProjects.ts';

async function pickSavePath(fileName: string): Promise<string | null> {
  const { canceled, filePath } = await nativeBoxes.showSaveDialog(mainWindow(), {
    title: 'Download VeskBrell project package',
    defaultPath: fileName,
    properties: ['createDirectory', 'showOverwriteConfirmation'],
  });
  return canceled || !filePath ? null : filePath;
}

const pickProjectFolder = (startAt: string) =>
  pickFolder({
    title: 'Choose a folder to open as a VeskBrell project',
    startAt,
    isExisting: true,
  });

export const openDesktopProjects = (hub: ProjectsHub) =>
  openProjects(
    {
      fetchJson,
      pickSavePath,
      home: homedir(),
      log: logger.of('projects'),
      pickFolder: pickProjectFolder,
    },
    hub,
  );
