/** The steps of a run in a few figures, and as a text that can be kept or shown to others. */
import { summarizeRunTimeline } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import {
  type RunTimelineMarkdownRow,
  runTimelineMarkdown,
} from '../../../core-adapter/conversation-facts/timeline/runTimelineMarkdown.ts';
import type { ChatWords, LineDetail, WorkEntry } from '../state/lines.ts';

export function stepCounts(entries: readonly WorkEntry[], t: ChatWords): string[] {
  const { steps, observed, commands, files, failed } = summarizeRunTimeline(entries);
  const counts = [
    [(steps ?? 0) + (observed ?? 0), t.countSteps],
    [commands, t.countCommands],
    [files, t.countFiles],
    [failed, t.countFailed],
  ] as const;
  const told = counts.flatMap(([count, words]) => (count ? [words(count)] : []));
  return told.length > 0 ? [told.join(' · ')] : [];
}

const change = ({ added, removed }: Extract<LineDetail, { type: 'file' }>) =>
  [added !== null && `+${added}`, removed !== null && `−${removed}`].filter(Boolean).join(' ');

function rowOf({ parentKey, status, view }: WorkEntry, t: ChatWords): RunTimelineMarkdownRow {
  const depth = parentKey === null ? 0 : 1;
  if (view.type === 'said') return { depth, status, title: view.text };
  const output = view.details.flatMap(one => (one.type === 'code' ? [one.text] : [])).join('\n');
  return {
    depth,
    status,
    title: view.title,
    ...(view.about && { detail: view.about }),
    ...(output && { command: { outputTail: output } }),
    files: view.details.flatMap(one => (one.type === 'file' ? [{ path: one.path, change: change(one) }] : [])),
    screenshots: view.details.flatMap(one => (one.type === 'picture' ? [t.screenshot] : [])),
  };
}

/** `question` is what was asked. */
export const answerWithSteps = (question: string, entries: readonly WorkEntry[], reply: string, t: ChatWords) =>
  runTimelineMarkdown({ header: question, entries: entries.map(entry => rowOf(entry, t)), reply });
