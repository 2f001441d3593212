/** The timeline of a run as text that the user can copy. */
import type { RunTimelineStatus } from './runTimeline.ts';

const RUN_TIMELINE_MARKDOWN_TAIL_LINES = 20;
const MARKDOWN_STATUS_GLYPH: Readonly<Record<RunTimelineStatus, string>> = {
  pending: '○',
  running: '▶',
  waiting: '⏸',
  done: '✓',
  failed: '✗',
  cancelled: '⊘',
  skipped: '–',
};

export interface RunTimelineMarkdownRow {
  depth: 0 | 1;
  title: string;
  detail?: string;
  status: RunTimelineStatus;
  command?: { line?: string; outputTail?: string };
  files?: readonly { path: string; change?: string }[];
  screenshots?: readonly string[];
}
export interface RunTimelineMarkdownInput {
  header: string;
  reason?: string;
  entries: readonly RunTimelineMarkdownRow[];
  reply?: string;
}

const LINE_END = /\r\n?|[\n\u2028\u2029]/;

/** Spaces within a line stay: they count in a command. */
const oneLine = (text = '') =>
  text
    .split(LINE_END)
    .map(line => line.trim())
    .filter(line => line !== '')
    .join(' ');
const code = (text: string) => `\`${oneLine(text).replaceAll('`', "'")}\``;

const tailLines = (text: string) => text.trimEnd().split(LINE_END).slice(-RUN_TIMELINE_MARKDOWN_TAIL_LINES);

/** Longer than any row of backticks in the text, which could close a shorter one. */
const fenceFor = (text: string) => '`'.repeat(Math.max(2, ...(text.match(/`+/g) ?? []).map(ticks => ticks.length)) + 1);

function rowLines({ depth, title, detail, status, command, files = [], screenshots = [] }: RunTimelineMarkdownRow) {
  const indent = depth === 1 ? '  ' : '';
  const body = [title, detail].map(oneLine).filter(text => text !== '');
  const under: string[] = [];
  if (command?.line) under.push(code(command.line));
  if (command?.outputTail) {
    const tail = tailLines(command.outputTail);
    const fence = fenceFor(tail.join('\n'));
    under.push(fence, ...tail, fence);
  }
  for (const { path, change } of files) under.push(`- ${code(path)}${change ? ` ${oneLine(change)}` : ''}`);
  for (const text of screenshots) under.push(`- ${oneLine(text)}`);
  return [
    `${indent}- ${MARKDOWN_STATUS_GLYPH[status]} ${body.join(' · ')}`,
    ...under.map(line => `${indent}  ${line}`),
  ];
}

export function runTimelineMarkdown({ header, reason, entries, reply = '' }: RunTimelineMarkdownInput): string {
  const lines: string[] = [];
  if (oneLine(header)) lines.push(`**${oneLine(header)}**`, '');
  if (oneLine(reason)) lines.push(`> ${oneLine(reason)}`, '');
  for (const row of entries) lines.push(...rowLines(row));
  if (reply.trim()) {
    if (lines.length > 0) lines.push('', '---', '');
    lines.push(reply.trim());
  }
  return `${lines.join('\n').trim()}\n`;
}
