export const previewWords = {
  preview: { zh: '预览', en: 'Preview' },
  back: { zh: '后退', en: 'Back' },
  forward: { zh: '前进', en: 'Forward' },
  reload: { zh: '重新载入', en: 'Reload' },
  inBrowser: { zh: '在浏览器中打开', en: 'Open in your browser' },
  /** Beside the one for the page. */
  fileInBrowser: { zh: '在浏览器中打开文件', en: 'Open the file in your browser' },
  restart: { zh: '重新启动服务', en: 'Restart the server' },
  stop: { zh: '停止服务', en: 'Stop the server' },
  notStarted: { zh: '无法显示预览。', en: 'The preview can’t be shown.' },
  canStart: {
    zh: '预览这个结果需要先启动一个程序：',
    en: 'To preview this, a program has to run first:',
  },
  startElsewhere: {
    zh: '这个结果的文件夹在另一台电脑上，请在那台电脑上启动预览。',
    en: 'The folder of this result is on another computer. Please start the preview there.',
  },
  next: { zh: '接下来可以预览：', en: 'You can preview it next:' },
  start: { zh: '启动预览', en: 'Start the preview' },
  notNow: { zh: '暂不', en: 'Not now' },
  notTold: { zh: '没有记下你的选择，请再试一次。', en: 'Your choice wasn’t saved. Please try again.' },
  startsByItself: {
    zh: '以后这个文件夹的预览会自动启动。可以在“设置 → 文件夹”中收回。',
    en: 'From now on previews of this folder start by themselves. You can take that back in Settings, Folders.',
  },
  failedBefore: {
    zh: (failures: number, starts: number) => `（之前启动 ${starts} 次，失败 ${failures} 次）`,
    en: (failures: number, starts: number) => `(${failures} of ${starts} earlier starts failed)`,
  },
  mayNotWork: { zh: '这个页面可能无法正常显示。', en: 'This page may not show as it should.' },
  filesMissing: {
    zh: (count: number) => `缺少 ${count} 个文件。`,
    en: (count: number) => (count === 1 ? 'One of its files is missing.' : `${count} of its files are missing.`),
  },
  errorsAtOpening: {
    zh: (count: number) => `试着打开时出现 ${count} 个错误。`,
    en: (count: number) =>
      count === 1 ? 'It had an error when it was opened.' : `It had ${count} errors when it was opened.`,
  },
  again: { zh: '再次打开', en: 'Open it again' },
} as const;

/** By code. */
export const previewProblems = {
  local_preview_load_failed: { zh: '页面没有载入。', en: 'The page could not be loaded.' },
  local_preview_file: { zh: '这个链接指向的是文件，不是网页。', en: 'This link leads to a file, not a page.' },
  local_preview_crashed: { zh: '页面意外关闭。', en: 'The page has closed by itself.' },
  local_preview_stopped: { zh: '预览已停止。', en: 'The preview has stopped.' },
  preview_not_found: { zh: '预览已停止。', en: 'The preview has stopped.' },
  preview_restart_unsupported: {
    zh: '当前版本的本机执行器不能重新启动它。',
    en: 'This version of the Local Runner can’t restart it.',
  },
  preview_restart_failed: { zh: '没有重新启动，预览已停止。', en: 'It didn’t restart, so the preview has stopped.' },
  preview_server_exited: { zh: '服务启动后立即结束了。', en: 'The server ended right after it was started.' },
  preview_server_unreachable: { zh: '服务已启动，但没有响应。', en: 'The server was started, but doesn’t answer.' },
  preview_page_missing: {
    zh: '这个文件夹里还没有可以预览的网页。',
    en: 'There is no page to preview in this folder yet.',
  },
  runner_unavailable: { zh: '本机执行器没有运行。', en: 'The Local Runner isn’t running.' },
  binding_root_unavailable: {
    zh: '这个文件夹不在原处。它的磁盘可能没有连接。',
    en: 'The folder isn’t in its place. Its disk may not be connected.',
  },
  preview_binding_not_found: {
    zh: '服务端还不知道这个文件夹，因此暂时无法预览。',
    en: 'The service doesn’t know this folder yet, so it can’t be previewed.',
  },
} as const;
