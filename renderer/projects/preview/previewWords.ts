export const previewWords = {
  preview: { zh: '预览', en: 'Preview' },
  back: { zh: '后退', en: 'Back' },
  forward: { zh: '前进', en: 'Forward' },
  reload: { zh: '重新载入', en: 'Reload' },
  inBrowser: { zh: '在浏览器中打开', en: 'Open in your browser' },
  restart: { zh: '重新启动服务', en: 'Restart the server' },
  stop: { zh: '停止服务', en: 'Stop serving it' },
  noFolder: {
    zh: '这个对话不在这台电脑的文件夹里工作，因此没有预览。',
    en: 'This chat doesn’t work in a folder of this computer, so there is no preview.',
  },
  notStarted: { zh: '无法显示预览。', en: 'The preview can’t be shown.' },
  again: { zh: '再次打开', en: 'Open it again' },
} as const;

/** By code. */
export const previewProblems = {
  local_preview_load_failed: { zh: '页面没有载入。', en: 'The page could not be loaded.' },
  local_preview_crashed: { zh: '页面意外关闭。', en: 'The page has closed by itself.' },
  local_preview_stopped: { zh: '预览已停止。', en: 'It is no longer served.' },
  preview_not_found: { zh: '预览已停止。', en: 'It is no longer served.' },
  preview_restart_unsupported: {
    zh: '当前版本的本机执行器不能重新启动它。',
    en: 'This version of the Local Runner can’t restart it.',
  },
  preview_restart_failed: { zh: '没有重新启动，预览已停止。', en: 'It didn’t restart, and is no longer served.' },
  preview_server_exited: { zh: '服务启动后立即结束了。', en: 'The server ended right after it was started.' },
  preview_server_unreachable: { zh: '服务已启动，但没有响应。', en: 'The server was started, but doesn’t answer.' },
  runner_unavailable: { zh: '本机执行器没有运行。', en: 'The Local Runner isn’t running.' },
  preview_binding_not_found: {
    zh: '服务端还不知道这个文件夹，因此暂时无法预览。',
    en: 'The service doesn’t know this folder yet, so it can’t be previewed.',
  },
} as const;
