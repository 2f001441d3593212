import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { logger } from '../shared/platform/logger.ts';
import { mainWindow, notifications, prefersChinese } from '../shared/processWide.wiring.ts';
import { openTasks, type TasksOptions } from './openTasks.ts';

type Platform = 'fetchJson' | 'baseUrl' | 'bases' | 'notifications' | 'window' | 'language' | 'log';

export const openDesktopTasks = (hub: Omit<TasksOptions, Platform>) =>
  openTasks({
    ...hub,
    fetchJson,
    notifications,
    window: mainWindow,
    log: logger.of('tasks'),
    baseUrl: CORE_REQUEST_BASES.bff,
    bases: CORE_REQUEST_BASES,
    language: () => (prefersChinese() ? 'zh' : 'en'),
  });
