/** What a person reads before a high-risk approval: Core's review in a box of the system, and whole in a window of its own. */
import {
  type ApprovalReviewV1,
  approvalReviewActionLabel,
  approvalReviewParamsText,
} from '../../core-contracts/approvals/approvalReviewContract.ts';
import { cut } from '../../shared/reading/values.ts';
import { onOneLine } from '../../shared/shownText.ts';
import { warningBox } from '../shared/native/personAsked.ts';

/** What fits into the box. */
export const NATIVE_REVIEW_INLINE = { factChars: 400, paramsChars: 1200, paramsLines: 40 } as const;
/** Where the window's own link leads. Nothing is ever loaded from there. */
export const PARAMS_WINDOW_CLOSE_URL = 'https://veskbrell.invalid/approval-review';

export type ReviewButton = 'cancel' | 'view' | 'approve';

const WORDS = {
  zh: {
    title: 'VeskBrell 安全确认',
    buttons: { cancel: '取消', view: '查看完整参数', approve: '批准' },
    lead: '请核对你要批准的实际操作（内容由 VeskBrell 提供，不来自聊天界面）：',
    object: '对象',
    directory: '目录',
    destination: '目的地',
    undo: '能否撤销',
    mode: '执行方式',
    params: '完整参数',
    recoverable: {
      no_side_effect: '不会改动任何内容',
      recoverable: '可以撤销',
      not_recoverable: '无法撤销',
      unknown: 'VeskBrell 无法确定能否撤销，请仔细查看',
    },
    aiNote: 'AI 说明（模型自己的描述，不是事实，仅供参考）',
    paramsInWindow: '完整参数较长，没有放进此对话框。请先点“查看完整参数”阅读全部内容，看完后回到这里批准。',
    paramsViewed: '你已查看完整参数。',
    clipped: '（未完，完整内容见“查看完整参数”）',
    footer: '只有你本人在此电脑上确认才会生效。如果不是你发起的，请点“取消”。',
    windowTitle: 'VeskBrell 完整参数（只读）',
    back: '返回确认框',
    backHint: '看完后关闭此窗口（或按 Esc），回到系统确认框批准或取消。',
  },
  en: {
    title: 'VeskBrell security confirmation',
    buttons: { cancel: 'Cancel', view: 'View full parameters', approve: 'Approve' },
    lead: 'Check the action you are approving (provided by VeskBrell, not by the chat window):',
    object: 'Object',
    directory: 'Directory',
    destination: 'Destination',
    undo: 'Undo',
    mode: 'Runs as',
    params: 'Full parameters',
    recoverable: {
      no_side_effect: 'Changes nothing',
      recoverable: 'Can be undone',
      not_recoverable: 'Cannot be undone',
      unknown: 'VeskBrell cannot tell whether this can be undone — read carefully',
    },
    aiNote: "AI note (the model's own description — not a fact, for reference only)",
    paramsInWindow:
      'The full parameters are too long for this box. Choose "View full parameters" to read all of them, then come back here to approve.',
    paramsViewed: 'You viewed the full parameters.',
    clipped: ' (continued — see "View full parameters")',
    footer:
      'This only takes effect when you confirm it yourself on this computer. If you did not start this, choose Cancel.',
    windowTitle: 'VeskBrell full parameters (read-only)',
    back: 'Back to the confirmation',
    backHint: 'Close this window (or press Esc) when done to approve or cancel in the system confirmation.',
  },
};
const wordsOf = (locale: string) => WORDS[/^zh/i.test(locale) ? 'zh' : 'en'];

export function nativeReviewFitsInline(review: ApprovalReviewV1): boolean {
  const { object, directory, destination, recoverableNote, aiNote } = review;
  const { factChars, paramsChars, paramsLines } = NATIVE_REVIEW_INLINE;
  const params = approvalReviewParamsText(review);
  return (
    [object, directory, destination, recoverableNote, aiNote?.text].every(fact => (fact?.length ?? 0) <= factChars) &&
    params.length <= paramsChars &&
    params.split('\n').length <= paramsLines
  );
}

type Line = readonly [label: string, text: string];

/** The labelled lines of a review: each is one line, whatever stands in it. */
function factsOf(review: ApprovalReviewV1, words: ReturnType<typeof wordsOf>, fact: (text: string) => string): Line[] {
  const { recoverable, recoverableNote: note, executionMode } = review;
  const named = (['object', 'directory', 'destination'] as const).flatMap((key): Line[] => {
    const text = review[key];
    return text === null ? [] : [[words[key], fact(text)]];
  });
  const undo = words.recoverable[recoverable] + (note === null ? '' : ` — ${fact(note)}`);
  return [...named, [words.undo, undo], [words.mode, onOneLine(executionMode)]];
}

/** A box without room for everything has no button to approve, until the person has seen the window. */
export function nativeReviewDialogOptions(review: ApprovalReviewV1, locale = 'en', viewed = false) {
  const words = wordsOf(locale);
  const fits = nativeReviewFitsInline(review);
  const fact = (text: string) => {
    const line = onOneLine(text);
    return line.length <= NATIVE_REVIEW_INLINE.factChars
      ? line
      : cut(line, NATIVE_REVIEW_INLINE.factChars) + words.clipped;
  };
  const params = fits
    ? `${words.params}:\n${approvalReviewParamsText(review)}`
    : viewed
      ? words.paramsViewed
      : words.paramsInWindow;
  const detail = [
    words.lead,
    '',
    ...factsOf(review, words, fact).map(([label, text]) => `${label}: ${text}`),
    '',
    params,
    ...(review.aiNote ? ['', `${words.aiNote}:`, fact(review.aiNote.text)] : []),
    '',
    words.footer,
  ].join('\n');
  const buttons: ReviewButton[] = ['cancel', ...(fits ? [] : ['view' as const])];
  if (fits || viewed) buttons.push('approve');
  const options = warningBox({
    title: words.title,
    message: onOneLine(approvalReviewActionLabel(review, locale)),
    detail,
    buttons: buttons.map(button => words.buttons[button]),
  });
  return { buttons, options };
}

const ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
const escaped = (text: string) => text.replace(/[&<>"']/g, character => ESCAPES[character] ?? character);

const STYLE = `
  :root { color-scheme: light dark; font: 14px/1.6 system-ui, sans-serif; }
  body { margin: 0; padding: 1.5rem; background: Canvas; color: CanvasText; overflow-wrap: anywhere; }
  h1 { font-size: 1.25rem; } h2 { font-size: 1rem; }
  dt { font-weight: 600; } dd { margin: 0 0 0.5rem; }
  pre { white-space: pre-wrap; overflow-wrap: anywhere; word-break: break-all; font: 13px/1.5 ui-monospace, monospace; }
  .note { font-style: italic; border: 1px dashed; padding: 0.5rem 0.75rem; }
`;

export interface ParamsDocument {
  title: string;
  html: string;
}

/** The whole review as a page without scripts that loads nothing. */
export function nativeReviewParamsHtml(review: ApprovalReviewV1, locale = 'en'): ParamsDocument {
  const words = wordsOf(locale);
  const facts = factsOf(review, words, onOneLine).map(
    ([label, text]) => `<dt>${escaped(label)}</dt><dd>${escaped(text)}</dd>`,
  );
  const note =
    review.aiNote && `<h2>${escaped(words.aiNote)}</h2>\n<p class="note">${escaped(onOneLine(review.aiNote.text))}</p>`;
  const html = `<!doctype html>
<html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${escaped(words.windowTitle)}</title>
<style>${STYLE}</style>
<p><a href="${PARAMS_WINDOW_CLOSE_URL}">${escaped(words.back)}</a> ${escaped(words.backHint)}</p>
<h1>${escaped(onOneLine(approvalReviewActionLabel(review, locale)))}</h1>
<dl>${facts.join('\n')}</dl>
<h2>${escaped(words.params)}</h2>
<pre>${escaped(approvalReviewParamsText(review))}</pre>
${note ?? ''}
</html>`;
  return { title: words.windowTitle, html };
}
