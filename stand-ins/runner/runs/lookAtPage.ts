/** What `/page` plays: it serves a page of the folder, looks at it through the host, and tries to open it without a server. */
import {
  HOST_PREVIEW_CAPTURE_KIND,
  HOST_PREVIEW_SCREENSHOT_METHOD,
} from '../../../core-contracts/runner/hostCapture.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import type { BoundFolder } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import type { Runner } from '../runner.ts';
import { servePreviewOf } from './previewMethods.ts';

const TAKES_MS = 60_000;
/** On a busy computer the frames of a page tell late what went wrong in them. */
const SETTLES_MS = 4_000;
const PHONE = { width: 390, height: 844, deviceScaleFactor: 2 };
const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

/** The words of a reply, and what is known of the picture. */
export async function lookAtPage(
  runner: Runner,
  folder: BoundFolder,
  { runId, path, chinese }: { runId: string; path: string; chinese: boolean },
): Promise<{ text: string; screenshot: JsonRecord | null }> {
  const say = (en: string, zh: string) => (chinese ? zh : en);
  async function ask(kind: string, args: JsonRecord): Promise<JsonRecord> {
    const answer = recordOf(
      await runner.ask('host.request', { requestId: `page_request_${hex(16)}`, kind, args }, TAKES_MS),
    );
    return recordOf(answer['result'] ?? { reason: answer['code'] });
  }

  const { previewId, url } = await servePreviewOf(runner, folder, runId, path);
  const shot = recordOf(await runner.ask(HOST_PREVIEW_SCREENSHOT_METHOD, { target: { previewId }, runId }, TAKES_MS));
  const { localRef, mimeType, width, height, maskApplied, thumbnail } = shot;
  const screenshot = localRef ? { localRef, mimeType, width, height, maskApplied, hasThumbnail: !!thumbnail } : null;
  const check = await ask('preview.fileOpenCheck', { runId, rootId: folder.rootId, path, settleMs: SETTLES_MS });
  const phone = await ask(HOST_PREVIEW_CAPTURE_KIND, {
    url,
    viewport: PHONE,
    fullPage: true,
    probe: { selectors: ['body'] },
  });

  const lines = [
    screenshot
      ? say(`This is how \`${path}\` looks.`, `\`${path}\` 看起来是这样。`)
      : say(
          `I got no picture of \`${path}\` (\`${shot['code']}\`).`,
          `没能得到 \`${path}\` 的画面（\`${shot['code']}\`）。`,
        ),
  ];
  const counts = (
    [
      ['consoleErrors', 'errors of its scripts', '个脚本错误'],
      ['failedRequests', 'files that are missing', '个缺少的文件'],
      ['blockedRequests', 'things it wants from the internet', '个需要联网的内容'],
      ['outsideRootRequests', 'files outside this folder', '个文件夹以外的文件'],
    ] as const
  ).filter(([key]) => Number(check[key]) > 0);
  if (check['checked'] !== true) {
    lines.push(
      say(`I could not open the file itself (\`${check['reason']}\`).`, `没能直接打开文件（\`${check['reason']}\`）。`),
    );
  } else if (check['verdict'] === 'passed') {
    lines.push(say('It also works when you open the file itself.', '直接打开文件也能正常使用。'));
  } else {
    const found = counts.map(([key, en, zh]) => say(`- ${check[key]} ${en}`, `- ${check[key]} ${zh}`));
    lines.push(`${say('Opened from its file, it is not whole:', '直接打开文件时有问题：')}\n\n${found.join('\n')}`);
  }
  const root = recordOf(recordOf(phone['probe'])['document']);
  if (phone['captured'] === true && Number(root['scrollWidth']) > 0) {
    const fits = Number(root['scrollWidth']) <= PHONE.width;
    lines.push(
      fits
        ? say('It fits the screen of a phone.', '它适合手机屏幕。')
        : say(
            `On a phone it is too wide, by ${Number(root['scrollWidth']) - PHONE.width} points.`,
            '在手机上它太宽了。',
          ),
    );
  }
  return { text: lines.join('\n\n'), screenshot };
}
