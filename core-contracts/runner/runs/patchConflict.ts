/**
 * A patch that did not fit its file: the lines that stand there now, and what the agent was advised.
 * Values are assumed where nothing else is said.
 */
import { cut, digest, int } from '../../../shared/reading/values.ts';

// What the Runner writes into its receipts.
export const AGENT_PATCH_CONFLICT_LINES_HEADER = 'Closest current lines';
export const AGENT_PATCH_CONFLICT_SHA_PREFIX = 'sha256: ';
export const AGENT_PATCH_CONFLICT_REPEATED_MARK = 'repeated_conflict';
export const AGENT_PATCH_CONFLICT_REWRITE_ADVICE = 'advice rewrite_file';
export const AGENT_PATCH_CONFLICT_REREAD_ADVICE = 'advice reread';
export const AGENT_PATCH_CONFLICT_LIMITS = { lines: 80, lineChars: 400 } as const;
const REPEATED_BODY = '这是同一补丁对同一文件的第 2 次相同冲突'; // agreed
const PATCH_CONFLICT_REWRITE_BODY = '请改为重写整个文件';

const RANGE = /[([](\d+)[–-](\d+) of (\d+)[)\]]:\s*$/; // agreed
const NUMBERED = /^ *(\d+)\| ?(.*)$/; // agreed
const lineNumber = int(0); // agreed

export interface AgentPatchConflict {
  /** The lines read, of how many; null when none was. */
  from: number | null;
  to: number | null;
  total: number | null;
  lines: { number: number; text: string }[];
  sha256: string | null;
  repeated: boolean;
  advice: 'rewrite_file' | 'reread' | null;
}

/** The summary decides before the text. */
export function agentPatchConflictAdvice(summary: unknown, text: unknown): 'rewrite_file' | 'reread' {
  const marks = typeof summary === 'string' ? summary : '';
  if (marks.includes(AGENT_PATCH_CONFLICT_REWRITE_ADVICE)) return 'rewrite_file';
  if (marks.includes(AGENT_PATCH_CONFLICT_REREAD_ADVICE)) return 'reread';
  return typeof text === 'string' && text.includes(PATCH_CONFLICT_REWRITE_BODY) ? 'rewrite_file' : 'reread';
}

/** Of the ledger's receipt; null from a Runner that tells no context. */
export function parseAgentPatchConflictContext(resultText: unknown, resultSummary: unknown): AgentPatchConflict | null {
  if (typeof resultText !== 'string' || resultText === '') return null;
  const rows = resultText.slice(0, 64_000).split('\n');
  const header = rows.findIndex(row => row.startsWith(AGENT_PATCH_CONFLICT_LINES_HEADER));
  const [from = 0, to = -1, total = 0] = (RANGE.exec(rows[header] ?? '') ?? []).slice(1).map(Number);
  const lines: AgentPatchConflict['lines'] = [];
  const wanted = Math.min(AGENT_PATCH_CONFLICT_LIMITS.lines, to - from + 1);
  for (let at = header + 1; lines.length < wanted && at < rows.length; at++) {
    const [, number, text = ''] = NUMBERED.exec(rows[at] as string) ?? [];
    if (lineNumber(Number(number)) === undefined) break;
    lines.push({ number: Number(number), text: cut(text, AGENT_PATCH_CONFLICT_LIMITS.lineChars) });
  }
  const hashed = rows.find(row => row.startsWith(AGENT_PATCH_CONFLICT_SHA_PREFIX));
  const sha256 = digest(hashed?.slice(AGENT_PATCH_CONFLICT_SHA_PREFIX.length).trim()) ?? null;
  if (lines.length === 0 && sha256 === null) return null;
  const marks = typeof resultSummary === 'string' ? resultSummary : '';
  const repeated = marks.includes(AGENT_PATCH_CONFLICT_REPEATED_MARK) || resultText.includes(REPEATED_BODY);
  const range = lines.length > 0 ? { from, to, total } : { from: null, to: null, total: null };
  return {
    ...range,
    lines,
    sha256,
    repeated,
    advice: repeated ? agentPatchConflictAdvice(resultSummary, resultText) : null,
  };
}
