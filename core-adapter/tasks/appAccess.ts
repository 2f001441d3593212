/**
 * What agents looked at and did in this application: one list of the calls that the Runner on this computer noted and of
 * those that Core did. Facts only, never arguments or results.
 * `TARGET_KEYS` and `RUN_REFERENCE` are assumed.
 */

import {
  APP_CONTROL_TOOL_NAMES,
  APP_CROSS_CHAT_TOOL_NAMES,
  APP_OBSERVE_TOOL_NAMES,
  type AppToolName,
} from '../../core-contracts/run-step-facts/appTools.ts';
import { STEP_FACT_IDS } from '../../core-contracts/run-step-facts/ids.ts';
import { localRunnerRoutes } from '../../core-contracts/runner/routes.ts';
import { parsedJson } from '../../shared/json.ts';
import { either, isRecord, orNull, own, readable, to } from '../../shared/reading/read.ts';
import { code, count, like, time } from '../../shared/reading/values.ts';
import { epochMs } from '../fact-forms/forms.ts';

export const APP_ACCESS_ROUTE = { bff: localRunnerRoutes.appAccess.template, limit: 100 } as const;
export const LOCAL_APP_ACCESS_LIMITS = { runs: 20, callsPerRun: 100, valueChars: 80, targetChars: 200 } as const;
const MAX_LEDGER_ROWS = 2000;

/** The arguments that tell what a call was about, in the order in which they are shown. */
const TARGET_KEYS = [
  ...['runId', 'stepId', 'processId', 'sessionId', 'previewId', 'rootId', 'projectId', 'conversationId', 'artifactId'],
  ...['path', 'port', 'level', 'status', 'limit'],
] as const;
/** They may hold what a person wrote, or a secret. */
const NEVER_KEYS: ReadonlySet<string> = new Set([
  ...['input', 'text', 'command', 'content', 'message', 'prompt', 'query', 'env', 'token', 'password', 'secret'],
]);
const SHOWN_KEYS: readonly string[] = TARGET_KEYS.filter(key => !NEVER_KEYS.has(key));
const RUN_REFERENCE = /^(?:agent_)?run[_:]/;
const SEPARATOR = ' · ';

export type AppAccessClass = 'observe' | 'control' | 'cross_chat';

const CLASSES: ReadonlyMap<unknown, AppAccessClass> = new Map<unknown, AppAccessClass>([
  ...APP_OBSERVE_TOOL_NAMES.map(name => [name, 'observe'] as const),
  ...APP_CONTROL_TOOL_NAMES.map(name => [name, 'control'] as const),
  ...APP_CROSS_CHAT_TOOL_NAMES.map(name => [name, 'cross_chat'] as const),
]);
/** Null for what is no tool of this application. */
export const appAccessClass = (tool: unknown): AppAccessClass | null => CLASSES.get(tool) ?? null;

export type AppAccessOutcome = 'succeeded' | 'awaiting' | 'interrupted' | 'failed' | 'running';

export interface AppAccessCall {
  toolCallId: string;
  tool: AppToolName;
  appClass: AppAccessClass;
  target: string | null;
  /** When it began, in milliseconds. */
  at: number | null;
  outcome: AppAccessOutcome;
  resultCode: string | null;
  bytes: number | null;
  items: number | null;
  /** Noted by this computer's Runner, or by Core. */
  origin: 'local' | 'web';
  viaRelay: boolean;
  /** The run of the chat that started the agent's. */
  parentRunId?: string;
}

export interface AppAccessRun {
  runId: string;
  /** Null for a run that only Core knows, as is its name. */
  rootId: string | null;
  folder: string | null;
  updatedAt: number | null;
  /** Oldest first. */
  calls: AppAccessCall[];
  parentRunId?: string | null;
  conversationId?: string | null;
}

const toolCallId = like(STEP_FACT_IDS.toolCall);
const runId = like(/^[A-Za-z0-9._:-]{1,128}$/);
const resultCode = orNull(code(120));
const amount = orNull(count);
const instant = orNull(
  either(
    epochMs,
    to(time, sent => epochMs(Date.parse(sent))),
  ),
);

const OUTCOMES: Readonly<Record<string, AppAccessOutcome>> = {
  succeeded: 'succeeded',
  awaiting_confirmation: 'awaiting',
  interrupted: 'interrupted',
  failed: 'failed',
  rejected: 'failed',
};
const CLOUD_OUTCOMES: typeof OUTCOMES = { ...OUTCOMES, expired: 'interrupted', cancelled: 'interrupted' };
const outcomeIn = (table: typeof OUTCOMES, value: unknown): AppAccessOutcome =>
  typeof value === 'string' && Object.hasOwn(table, value) ? table[value]! : 'running';
export const cloudOutcome = (value: unknown): AppAccessOutcome => outcomeIn(CLOUD_OUTCOMES, value);

const oneLine = (value: string) => value.replace(/[\u0000-\u001f\u007f]/g, ' ').trim();
const cutTo = (value: string, characters: number) =>
  value.length <= characters ? value : [...value].slice(0, characters).join('');

/** What a call was about, from the tool's name and its arguments as JSON behind it. */
export function appAccessTarget(argumentsSummary: unknown, tool: unknown): string | null {
  if (typeof argumentsSummary !== 'string' || typeof tool !== 'string' || !argumentsSummary.startsWith(tool))
    return null;
  const given = parsedJson(argumentsSummary.slice(tool.length).trim() || '{}');
  if (!isRecord(given)) return null;
  const parts = SHOWN_KEYS.flatMap(key => {
    const value = own(given, key);
    const text = typeof value === 'string' || typeof value === 'number' ? oneLine(String(value)) : '';
    if (text === '') return [];
    const shown = key === 'runId' ? `#${text.replace(RUN_REFERENCE, '').slice(-8)}` : text;
    return [`${key}=${cutTo(shown, LOCAL_APP_ACCESS_LIMITS.valueChars)}`];
  });
  return parts.length > 0 ? cutTo(parts.join(SEPARATOR), LOCAL_APP_ACCESS_LIMITS.targetChars) : null;
}

/** Core's own summary. One pair that may not be shown, and none of it is. */
export function cloudTarget(value: unknown): string | null {
  const text = typeof value === 'string' ? cutTo(oneLine(value), LOCAL_APP_ACCESS_LIMITS.targetChars) : '';
  const isShown = text !== '' && text.split(SEPARATOR).every(pair => SHOWN_KEYS.includes(pair.split('=', 1)[0] ?? ''));
  return isShown ? text : null;
}

function identityOf(id: unknown, tool: unknown): Pick<AppAccessCall, 'toolCallId' | 'tool' | 'appClass'> | null {
  const known = toolCallId(id);
  const appClass = appAccessClass(tool);
  return known !== undefined && appClass ? { toolCallId: known, tool: tool as AppToolName, appClass } : null;
}

/** A row of the Runner's ledger. */
export function sanitizeAppAccessCall(row: unknown): AppAccessCall | null {
  const identity = isRecord(row) ? identityOf(row['tool_call_id'], row['tool_name']) : null;
  if (!isRecord(row) || !identity) return null;
  const summary = typeof row['result_summary'] === 'string' ? row['result_summary'] : '';
  const written = (pattern: RegExp) => {
    const digits = pattern.exec(summary)?.[1];
    return digits === undefined ? null : amount(Number(digits));
  };
  return {
    ...identity,
    target: appAccessTarget(row['arguments_summary'], identity.tool),
    at: instant(row['started_at']),
    outcome: outcomeIn(OUTCOMES, row['lifecycle']),
    resultCode: resultCode(row['result_code']),
    bytes: written(/(\d+) bytes/),
    items: written(/(\d+) item\(s\)/),
    origin: 'local',
    viaRelay: false,
  };
}

/** A row of Core's log, with the run that it belongs to. */
export function sanitizeCloudAppAccessCall(row: unknown): (AppAccessCall & { runId: string }) | null {
  const identity = isRecord(row) ? identityOf(row['toolCallId'], row['tool']) : null;
  const run = isRecord(row) ? runId(row['runId']) : undefined;
  if (!isRecord(row) || !identity || run === undefined) return null;
  const parentRunId = runId(row['parentRunId']);
  return {
    ...identity,
    runId: run,
    target: cloudTarget(row['target']),
    at: instant(row['at']),
    outcome: cloudOutcome(row['outcome']),
    resultCode: resultCode(row['resultCode']),
    bytes: amount(row['bytes']),
    items: amount(row['count']),
    origin: 'web',
    viaRelay: row['viaRelay'] === true,
    ...(parentRunId !== undefined && { parentRunId }),
  };
}

const newestCalls = <Call extends { at: number | null }>(calls: readonly Call[]): Call[] =>
  [...calls].sort((a, b) => (a.at ?? 0) - (b.at ?? 0)).slice(-LOCAL_APP_ACCESS_LIMITS.callsPerRun);

const cloudCalls = readable(row => sanitizeCloudAppAccessCall(row) ?? undefined, { look: APP_ACCESS_ROUTE.limit });

/** Core's answer as runs, in the order in which it names them; null when it does not read. */
export function cloudAppAccessRunsOf(body: unknown): { runs: AppAccessRun[]; truncated: boolean } | null {
  const rows = isRecord(body) && own(body, 'ok') === true ? cloudCalls(own(body, 'calls')) : undefined;
  if (!rows) return null;
  const runs = [...Map.groupBy(rows, row => row.runId)].map(([id, ofRun]): AppAccessRun => {
    const calls = newestCalls(ofRun).map(({ runId: _, ...call }) => call);
    return { runId: id, rootId: null, folder: null, updatedAt: calls.at(-1)?.at ?? null, calls };
  });
  return { runs, truncated: isRecord(body) && own(body, 'truncated') === true };
}

/** The calls of one run, from what the Runner tells of it. */
export function appAccessCallsOf(described: unknown): AppAccessCall[] {
  const rows = isRecord(described) ? own(described, 'toolCalls') : null;
  const calls = (Array.isArray(rows) ? rows.slice(0, MAX_LEDGER_ROWS) : []).flatMap(
    row => sanitizeAppAccessCall(row) ?? [],
  );
  return newestCalls(calls);
}

/** One list, newest run first. A call that both know stands as the Runner noted it. */
export function mergeAppAccessRuns(local: readonly AppAccessRun[], cloud: readonly AppAccessRun[]): AppAccessRun[] {
  const ofCloud = cloud.flatMap(run => run.calls);
  const relayed = new Set(ofCloud.filter(call => call.viaRelay).map(call => call.toolCallId));
  const known = new Set(local.flatMap(run => run.calls.map(call => call.toolCallId)));
  const ours = local.map(run => ({
    ...run,
    calls: run.calls.map(call => (relayed.has(call.toolCallId) ? { ...call, viaRelay: true } : call)),
  }));
  const theirs = cloud
    .map(run => ({ ...run, calls: run.calls.filter(call => !known.has(call.toolCallId)) }))
    .filter(run => run.calls.length > 0);
  return [...ours, ...theirs].sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
}
