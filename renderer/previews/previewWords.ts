import { artifactWords } from '../artifacts/artifactWords.ts';

export const securePreviewWords = {
  again: { zh: '重试', en: 'Try again' },
  notShown: { zh: '无法显示预览。', en: 'The preview can’t be shown.' },
  closed: { zh: '预览已关闭。', en: 'The preview is closed.' },
  open: { zh: '再次打开', en: 'Open it again' },
  beingWritten: { zh: '正在编写的网页', en: 'Page in progress' },
  writing: { zh: 'Vesk 正在编写这个网页…', en: 'VeskBrell is writing this page…' },
  left: { zh: '这个网页没有写完。', en: 'This page was not finished.' },
} as const;

/** By code; for any other the words of the service stand. */
export const securePreviewProblems = {
  desktop_preview_load_failed: { zh: '页面没有载入。', en: 'The page could not be loaded.' },
  desktop_preview_window_unavailable: { zh: '应用窗口不可用。', en: 'The app window is unavailable.' },
  desktop_preview_renderer_gone: { zh: '预览意外停止。', en: 'The preview stopped unexpectedly.' },
  not_signed_in: { zh: '请先登录。', en: 'Sign in first.' },
  assistant_artifact_preview_not_ready: { zh: '预览还没有准备好。', en: 'The preview isn’t ready yet.' },
  core_unreachable: artifactWords.unreachable,
  core_request_aborted: artifactWords.unreachable,
  core_http_502: artifactWords.unreachable,
  core_http_503: artifactWords.unreachable,
  core_http_504: artifactWords.unreachable,
  desktop_device_not_registered: artifactWords.notLinked,
  core_http_410: { zh: '这份草稿已经结束。', en: 'This draft has ended.' },
  core_http_404: {
    zh: '服务端没有此版本的预览。你仍然可以保存文件。',
    en: 'The service has no preview of this version. You can still save its files.',
  },
} as const;
