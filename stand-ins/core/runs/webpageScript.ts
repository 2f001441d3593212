/** A web page that a run writes, and how Core tells of it before it is finished. */
import { createHash } from 'node:crypto';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import type { Run } from './run.ts';
import { opening, reply, type Script } from './script.ts';

export const WEB_PAGE = {
  route: 'artifact_create',
  operation: 'artifact.create',
  providerStart: {
    stepId: 'provider.artifact_generation.started',
    phase: 'provider',
    status: 'started',
    publicTitle: 'Page started',
    publicDetail: 'The selected model is writing the page.',
    safeCode: 'artifact_generation_provider_started',
    order: 0,
    eventSeq: 0,
  },
};
export const webPageFacts = { opensPreview: true, requiresSurface: true, artifactKind: 'web_page' };

const WORDS = {
  en: {
    title: 'Ferry to the island',
    lead: 'The ferry leaves from the old harbour, and takes forty minutes.',
    times: 'Departures',
    rows: ['Monday to Friday', 'Saturday', 'Sunday and holidays'],
    hint: 'Bicycles travel for free. Be there ten minutes early.',
  },
  zh: {
    title: '去海岛的渡轮',
    lead: '渡轮从老码头出发，航程四十分钟。',
    times: '开船时间',
    rows: ['周一至周五', '周六', '周日和节假日'],
    hint: '自行车免费。请提前十分钟到达。',
  },
};
const STYLE = `body{margin:0;font:16px/1.6 system-ui,sans-serif;color:#16302b;background:#eef5f3}
header{padding:48px 32px;color:#fff;background:linear-gradient(120deg,#0d5c63,#44a1a0)}
h1{margin:0 0 8px;font-size:36px;line-height:1.2}p{margin:0}main{padding:32px}
table{width:100%;margin:8px 0 24px;border-collapse:collapse;background:#fff}
td{padding:10px 14px;border-bottom:1px solid #d5e5e1}td+td{text-align:right}`;

export function webPage(chinese: boolean) {
  const { title, lead, times, rows, hint } = WORDS[chinese ? 'zh' : 'en'];
  const cells = rows.map((row, at) => `<tr><td>${row}</td><td>${8 + at}:30 · 13:00 · ${19 - at}:15</td></tr>`);
  const html = `<!doctype html>
<html lang="${chinese ? 'zh' : 'en'}">
<head><meta charset="utf-8"><title>${title}</title>
<style>${STYLE}</style></head>
<body>
<header><h1>${title}</h1><p>${lead}</p></header>
<main><h2>${times}</h2>
<table>${cells.join('\n')}</table>
<p class="hint">${hint}</p></main>
</body>
</html>
`;
  return { title, html };
}

const PIECE = 48;

export const webpage: Script = function* (turn) {
  const { title, html } = webPage(turn.chinese);
  yield* opening(turn, WEB_PAGE, webPageFacts);
  for (let length = PIECE; length < html.length; length += PIECE) {
    yield { drafts: html.slice(0, length) };
    yield { pauseMs: 300 };
  }
  yield { drafts: html };
  // Stopped on the way, it leaves nothing.
  if (/broken|坏/.test(turn.text)) {
    const error = { code: 'artifact_generation_failed', message: 'The page could not be finished.', retryable: true };
    yield { event: 'run_failed', payload: { error } };
  }
  yield {
    commits: {
      artifactId: turn.id('artifact'),
      artifactVersionId: turn.id('artifact_version'),
      title,
      artifactKind: 'web_page',
      files: [{ filePath: 'index.html', mimeType: 'text/html', content: html }],
    },
  };
  yield* reply(turn.chinese ? '网页写好了，就在旁边。' : 'The page is ready. It stands beside the chat.');
};

const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');

/** Keeps what is written, and gives the frame that tells of it. */
export function grownDraft(run: Run, html: string, updatedAt: string) {
  const { runId } = run.run;
  run.draft ??= { draftId: `webpage_draft_${digestOf(runId).slice(0, 32)}`, html, lengths: [0] };
  const { draftId, lengths } = run.draft;
  run.draft.html = html;
  const seq = lengths.push(html.length) - 1;
  const byteLength = Buffer.byteLength(html);
  const reference = { draftId, attemptGeneration: 1, snapshotSeq: Math.min(seq, 64), contentDigest: digestOf(html) };
  return {
    type: RUN_FRAME_TYPES.draftDelta,
    runId,
    draftId,
    attemptGeneration: 1,
    seq,
    byteLength,
    updatedAt,
    reference: { ...reference, byteLength },
  };
}

/** What came after `afterSeq`: a whole document at first, then what was written since. Null when there is nothing. */
export function draftFrameOf({ run: { runId }, draft }: Run, afterSeq: number) {
  if (!draft) return null;
  const { draftId, html, lengths } = draft;
  const seq = lengths.length - 1;
  if (afterSeq >= seq) return null;
  const from = lengths[afterSeq];
  return {
    type: 'assistant_webpage_draft.local_frame.v1',
    runId,
    draftId,
    attemptGeneration: 1,
    seq,
    snapshotSeq: Math.min(seq, 64),
    renderable: true,
    source: 'live',
    ...(from ? { patch: { from, text: html.slice(from) } } : { prefixHtml: html }),
    length: html.length,
    contentDigest: digestOf(html),
  };
}
