import { api } from '../state/bridge.ts';

/** As each system names its file manager. */
export const showInFolder =
  api?.platform === 'darwin'
    ? { zh: '在 Finder 中显示', en: 'Show in Finder' }
    : { zh: '在文件夹中显示', en: 'Show in folder' };
