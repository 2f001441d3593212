/**
 * How a run proved its steps: which commands it ran, and which earlier receipt stood for a check.
 * `AGENT_CHECK_EXPECT_V1_LIMITS`, `AGENT_CHECK_EQUIVALENCE_SUMMARY_PREFIX`,
 * `AGENT_CHECK_EQUIVALENCE_LEGACY_SUMMARY_PREFIX` and `AGENT_CHECK_EQUIVALENCE_LIMITS` are assumed.
 */

import { parsedJson } from '../../../shared/json.ts';
import { isRecord, own, type Read, readable, record } from '../../../shared/reading/read.ts';
import { bool, cut, int, object, oneOf, text } from '../../../shared/reading/values.ts';
import {
  ASSISTANT_AGENT_CHECK_EQUIVALENCE,
  ASSISTANT_AGENT_STEP_ATTEMPT_V2_CODES,
} from '../../run-step-facts/agent-task/agentTaskSteps.ts';
import { counted } from '../forms.ts';
import { LEDGER_ROWS, stepKey, toolCallId } from './agentRunFacts.ts';
import { type AgentPatchConflict, parseAgentPatchConflictContext } from './patchConflict.ts';

export const AGENT_CHECK_EXPECT_V1_KEYS = ['exitCode', 'stdoutIncludes', 'stdoutMatches', 'negate'] as const;
export const AGENT_CHECK_EXPECT_V1_LIMITS = { exitCodes: 16, textChars: 400 } as const;

export interface AgentCheckExpect {
  exitCode?: number | readonly number[];
  stdoutIncludes?: string;
  stdoutMatches?: string;
  negate?: true;
}
const exitCode = int(0, 255);
const expected = text(AGENT_CHECK_EXPECT_V1_LIMITS.textChars);
/** A repeated group that repeats within: such a pattern can take forever. */
const NESTED_QUANTIFIER = /\((?:[^()\\]|\\.)*[*+}](?:[^()\\]|\\.)*\)[*+{]/;

function isPattern(source: string): boolean {
  if (NESTED_QUANTIFIER.test(source)) return false;
  try {
    new RegExp(source, 'mu');
    return true;
  } catch {
    return false;
  }
}

/** What a check expects beyond exit code 0: undefined for nothing, null when Core would drop the whole check. */
export function readAgentCheckExpect(value: unknown): Readonly<AgentCheckExpect> | null | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isRecord(value)) return null;
  const expect: AgentCheckExpect = {};
  for (const key of Object.keys(value)) {
    const sent = value[key];
    switch (key) {
      case 'exitCode': {
        const codes = [...new Set(Array.isArray(sent) ? sent : [sent])];
        const length = Array.isArray(sent) ? sent.length : 1;
        if (length === 0 || length > AGENT_CHECK_EXPECT_V1_LIMITS.exitCodes) return null;
        if (codes.some(code => exitCode(code) === undefined)) return null;
        expect.exitCode = Array.isArray(sent) ? Object.freeze(codes) : codes[0];
        break;
      }
      case 'stdoutIncludes':
      case 'stdoutMatches': {
        const words = expected(sent);
        if (words === undefined || /[\u0000-\u001f\u007f]/.test(words)) return null;
        if (key === 'stdoutMatches' && !isPattern(words)) return null;
        expect[key] = words;
        break;
      }
      case 'negate':
        if (bool(sent) === undefined) return null;
        if (sent) expect.negate = true;
        break;
      default:
        return null;
    }
  }
  return Object.keys(expect).length > 0 ? Object.freeze(expect) : undefined;
}

export const AGENT_CHECK_EQUIVALENCE_RESULT = ASSISTANT_AGENT_CHECK_EQUIVALENCE;
export const AGENT_CHECK_EQUIVALENCE_SUMMARY_PREFIX = 'check_equivalence.v2 ';
export const AGENT_CHECK_EQUIVALENCE_LEGACY_SUMMARY_PREFIX = 'check_equivalence ';
export const AGENT_CHECK_EQUIVALENCE_LIMITS = { checks: 32, command: 400, reason: 400 } as const;
const PREFIXES = [AGENT_CHECK_EQUIVALENCE_SUMMARY_PREFIX, AGENT_CHECK_EQUIVALENCE_LEGACY_SUMMARY_PREFIX];
const prefixOf = (summary: unknown) =>
  typeof summary === 'string' ? PREFIXES.find(prefix => summary.startsWith(prefix)) : undefined;

const words = (max: number) => (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? cut(String(value), max) : '';
const equivalence = record({
  index: int(),
  command: words(AGENT_CHECK_EQUIVALENCE_LIMITS.command),
  receipt: int(),
  reason: words(AGENT_CHECK_EQUIVALENCE_LIMITS.reason),
});
export type AgentCheckEquivalence = Read<typeof equivalence>;

/** Of the ledger's row about checks that earlier receipts had met. */
export function parseAgentCheckEquivalenceSummary(summary: unknown): AgentCheckEquivalence[] {
  const prefix = prefixOf(summary);
  if (prefix === undefined) return [];
  const told = object(parsedJson((summary as string).slice(prefix.length))) ?? {};
  return readable(equivalence, { look: AGENT_CHECK_EQUIVALENCE_LIMITS.checks })(own(told, 'checks')) ?? [];
}

const LINES = [
  /^- 检查 (\d+) `([^`]*)` 由回执 #(\d+)(?:（第 (\d+) 次尝试）)? 等价证明：(.*)$/,
  /^- Check (\d+) `([^`]*)` proven by receipt #(\d+)(?: \(attempt (\d+)\))?: (.*)$/, // assumed
];

/** One line of Core's own list of them. */
export function parseAgentCheckEquivalenceLine(
  line: unknown,
): (AgentCheckEquivalence & { attempt: number | null }) | null {
  if (typeof line !== 'string' || line.length > 1_000) return null;
  const found = LINES.map(pattern => pattern.exec(line)).find(match => match !== null);
  if (!found) return null;
  const [, index, command = '', receipt, attempt, reason = ''] = found;
  const numbers = [Number(index), Number(receipt), Number(attempt ?? 0)];
  if (!numbers.every(Number.isSafeInteger)) return null;
  const [at = 0, by = 0, tried = 0] = numbers;
  return { index: at, command, receipt: by, reason, attempt: attempt === undefined ? null : tried };
}

const RUN_COMMAND = 'project.run_command';

/** The command that a tool call ran, from the ledger's summary of its arguments, which may be cut short. */
export function localAgentCommandLineOf(toolName: unknown, summary: unknown): string | null {
  if (toolName !== RUN_COMMAND || typeof summary !== 'string') return null;
  const json = summary.startsWith(`${RUN_COMMAND} `) ? summary.slice(RUN_COMMAND.length + 1) : summary;
  const whole = parsedJson(json);
  const argv = isRecord(whole) ? own(whole, 'argv') : parsedJson(`[${/"argv":\[([^\]]*)\]/.exec(summary)?.[1] ?? ''}]`);
  if (!Array.isArray(argv) || argv.length === 0 || !argv.every(item => typeof item === 'string')) return null;
  const line = argv
    .join(' ')
    .replace(/[\u0000-\u0008\u000b-\u001f\u007f]/g, ' ')
    .trim();
  return line === '' ? null : cut(line, 2_000);
}

const ofStep = readable(
  (row: unknown) => (isRecord(row) && stepKey(own(row, 'step_key')) !== undefined ? row : undefined),
  { look: LEDGER_ROWS },
);
const attempt = record({
  step_key: stepKey,
  attempt: int(1),
  failure_code: oneOf(ASSISTANT_AGENT_STEP_ATTEMPT_V2_CODES),
});

export interface AgentCheckSemantics {
  equivalences: (AgentCheckEquivalence & {
    stepKey: string;
    receiptToolCallId: string | null;
    receiptAttempt: number | null;
  })[];
  patchConflicts: (AgentPatchConflict & { toolCallId: string })[];
  attempts: { stepKey: string; attempt: number; code: string }[];
  commandLines?: { toolCallId: string; line: string }[];
}

/** Of the Runner's answer about a run; null when there is nothing of this kind. */
export function localAgentCheckSemanticsFacts(steps: unknown, toolCalls: unknown): AgentCheckSemantics | null {
  const calls = ofStep(toolCalls) ?? [];
  const ordinalOf = (call: Record<string, unknown>) => counted()(own(call, 'call_ordinal')) ?? -1;

  const newest = new Map<unknown, Record<string, unknown>>();
  for (const call of calls) {
    if (own(call, 'result_code') !== AGENT_CHECK_EQUIVALENCE_RESULT || !prefixOf(own(call, 'result_summary'))) continue;
    const held = newest.get(call['step_key']);
    if (!held || ordinalOf(call) > ordinalOf(held)) newest.set(call['step_key'], call);
  }
  const equivalences = [...newest].flatMap(([key, call]) =>
    parseAgentCheckEquivalenceSummary(call['result_summary']).map(entry => {
      const receipt = calls.find(other => other['step_key'] === key && ordinalOf(other) === entry.receipt) ?? {};
      return {
        ...entry,
        stepKey: key as string,
        receiptToolCallId: toolCallId(own(receipt, 'tool_call_id')) ?? null,
        receiptAttempt: counted(1)(own(receipt, 'attempt')) ?? null,
      };
    }),
  );

  const patchConflicts: AgentCheckSemantics['patchConflicts'] = [];
  const commandLines: { toolCallId: string; line: string }[] = [];
  for (const call of calls) {
    const id = toolCallId(own(call, 'tool_call_id'));
    if (id === undefined) continue;
    if (own(call, 'tool_name') === 'project.propose_patch' && own(call, 'result_code') === 'patch_conflict') {
      const context = parseAgentPatchConflictContext(own(call, 'result_text'), own(call, 'result_summary'));
      if (context) patchConflicts.push({ ...context, toolCallId: id });
    }
    const line = localAgentCommandLineOf(own(call, 'tool_name'), own(call, 'arguments_summary'));
    if (line !== null) commandLines.push({ toolCallId: id, line });
  }
  const attempts = (readable(attempt, { look: LEDGER_ROWS })(steps) ?? []).map(row => ({
    stepKey: row.step_key,
    attempt: row.attempt,
    code: row.failure_code,
  }));

  if (equivalences.length + patchConflicts.length + attempts.length + commandLines.length === 0) return null;
  return {
    equivalences: equivalences.slice(0, 128),
    patchConflicts: patchConflicts.slice(-64),
    attempts: attempts.slice(-256),
    ...(commandLines.length > 0 && { commandLines: commandLines.slice(-512) }),
  };
}
