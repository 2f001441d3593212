import type { SandboxFailure } from '../shared/window/mainWindowSandboxMonitor.ts';

const STYLE = `
  :root { color-scheme: light dark; font: 15px/1.6 system-ui, sans-serif; }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: Canvas; color: CanvasText; -webkit-app-region: drag; }
  main { max-width: 34rem; padding: 2rem; -webkit-app-region: no-drag; }
  h1 { font-size: 1.3rem; line-height: 1.3; }
  small { opacity: 0.7; }
`;

const TEXTS = {
  zh: {
    title: 'VeskBrell 无法安全地显示窗口',
    what: '系统没有确认这个窗口受到沙箱保护，因此没有载入任何内容。你的数据没有受到影响。',
    help: '请退出 VeskBrell，然后重新打开。如果仍然出现此页面，请重新启动电脑，或重新安装 VeskBrell。',
    code: '错误代码',
  },
  en: {
    title: 'VeskBrell cannot show its window safely',
    what: 'The system did not confirm that this window is protected by its sandbox, so nothing was loaded. Your data is not affected.',
    help: 'Quit VeskBrell and open it again. If this page comes back, restart the computer or reinstall VeskBrell.',
    code: 'Error code',
  },
};

/** The address of the static page that stands in the window's place: no script, no request, no way back. */
export function failurePageUrl(failure: SandboxFailure, zh: boolean): string {
  const { title, what, help, code } = TEXTS[zh ? 'zh' : 'en'];
  const html = `<!doctype html>
<html lang="${zh ? 'zh-CN' : 'en'}">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>VeskBrell</title>
<style>${STYLE}</style>
<main><h1>${title}</h1><p>${what}</p><p>${help}</p><small>${code}: ${failure}</small></main>
</html>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
}
