/** Lines of backticks or waves, between which everything is code. */
export interface Fence {
  marks: string;
  /** A text about code has blocks of its own: a fence that names a language begins one, the next bare one ends it. */
  holdsMarkdown: boolean;
  isInner: boolean;
}

const FENCE = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*(`{3,}|~{3,})([^\n]*)/;
export const isFence = (line: string): boolean => FENCE.test(line);

/** What is open after the line, when `open` was before it. */
export function fenceAfter(open: Fence | null, line: string): Fence | null {
  const [, marks, info = ''] = FENCE.exec(line) ?? [];
  if (!marks) return open;
  if (!open) {
    const isInLine = marks[0] === '`' && info.includes('`');
    return isInLine ? null : { marks, holdsMarkdown: /^\s*(?:markdown|md)\b/i.test(info), isInner: false };
  }
  if (marks[0] !== open.marks[0] || marks.length < open.marks.length) return open;
  const isAlike = open.holdsMarkdown && marks === open.marks;
  if (info.trim() !== '') return isAlike ? { ...open, isInner: true } : open;
  return isAlike && open.isInner ? { ...open, isInner: false } : null;
}
