/** What the log says of files on their way to Core: counts, codes, ids and declared types, never a name or content. */
import { isSentFile } from '../../core-adapter/attachments/attachmentDrafts.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { ShapeError } from '../../shared/reading/pinned.ts';
import { isRecord, type Reader } from '../../shared/reading/read.ts';
import { code, count, int, like } from '../../shared/reading/values.ts';
import { createFloodGuard } from '../shared/platform/floodGuard.ts';
import type { Logger } from '../shared/platform/logger.ts';
import { RENDERER_ERROR_LIMITS } from '../shared/window/rendererErrorLog.ts';

export const SEND_FAILURE_LOG_MODULE = 'ChatSend';

/** Of a send. What does not read is left out of its lines. */
export interface ChatSendFacts {
  conversationId?: unknown;
  clientMessageId?: unknown;
  /** Into how many parts a long message was split. */
  chunks?: unknown;
  /** How many files the composer sent. */
  attachments?: unknown;
  /** How many of them Core was given in this send. */
  newlyRegistered?: unknown;
  /** How many attachments the run has. */
  references?: unknown;
  /** Of Core's answer. */
  status?: unknown;
  code?: unknown;
  mimeType?: unknown;
  kind?: unknown;
  /** Codes of what was wrong with the files. */
  issues?: unknown;
  error?: unknown;
}

const safeCode = code(120);
const safeMime = like(/^[A-Za-z0-9.+-]{1,60}\/[A-Za-z0-9.+-]{1,60}$/);
const wholeNumber = int();
const pathPart = like(/^[A-Za-z0-9_]{1,40}$/);
const SCHEMA_PATHS = 6;

/** `name=value`, or nothing for a value that does not read. */
function item(name: string, value: unknown, read: Reader<string | number>): string[] {
  const safe = read(value);
  return safe === undefined ? [] : [`${name}=${safe}`];
}

const identityParts = ({ conversationId, clientMessageId }: ChatSendFacts): string[] => [
  ...item('conversation', conversationId, safeCode),
  ...item('message', clientMessageId, safeCode),
];
const countOf = (value: unknown): number => count(value) ?? 0;

/** Of a send whose files were refused, by Core or before they went. */
export function attachmentSendRejectionLine(stage: string, facts: ChatSendFacts): string {
  const issues = Array.isArray(facts.issues) ? facts.issues.filter(issue => safeCode(issue)) : [];
  const items = [
    `phase=${stage === 'core' ? 'core_refused' : 'prepare'}`,
    `stage=${stage}`,
    ...identityParts(facts),
    ...item('attachments', facts.attachments, wholeNumber),
    `chunks=${countOf(facts.chunks)}`,
    ...item('status', facts.status, wholeNumber),
    ...item('code', facts.code, safeCode),
    ...item('mime', facts.mimeType, safeMime),
    ...item('kind', facts.kind, safeCode),
    ...(issues.length > 0 ? [`issues=${issues.join(',')}`] : []),
  ];
  return `[VeskBrell] chat send refused by attachments: ${items.join(' ')}`;
}

const causeOf = ({ error }: ChatSendFacts): unknown => (error instanceof Error && error.cause) || error;

/** Where a record of Core broke its shape. */
function schemaPaths(error: unknown): string[] {
  const issues = (error as { issues?: unknown } | null | undefined)?.issues;
  if (!Array.isArray(issues)) return [];
  const paths = issues.map(issue => {
    const path = isRecord(issue) && Array.isArray(issue.path) ? issue.path : [];
    return path
      .map(String)
      .filter(part => pathPart(part))
      .join('.');
  });
  return [...new Set(paths)].filter(path => path !== '').slice(0, SCHEMA_PATHS);
}

export type ChatSendFailurePhase = 'parse' | 'core_refused' | 'prepare';

export function chatSendFailurePhase(facts: ChatSendFacts): ChatSendFailurePhase {
  const cause = causeOf(facts);
  if (cause instanceof ShapeError || schemaPaths(cause).length > 0) return 'parse';
  return wholeNumber(facts.status) === undefined ? 'prepare' : 'core_refused';
}

/** Of a send that failed before there was a run. */
export function chatSendFailureLine(stage: string, facts: ChatSendFacts): string {
  const cause = causeOf(facts);
  const paths = schemaPaths(cause);
  const items = [
    `phase=${chatSendFailurePhase(facts)}`,
    `stage=${stage}`,
    ...identityParts(facts),
    `attachments=${countOf(facts.attachments)}`,
    `chunks=${countOf(facts.chunks)}`,
    ...item('error', cause instanceof Error ? cause.name : null, safeCode),
    ...item('status', facts.status, wholeNumber),
    ...item('code', facts.code, safeCode),
    ...(paths.length > 0 ? [`paths=${paths.join(',')}`] : []),
  ];
  return `[VeskBrell] chat send failed before a run: ${items.join(' ')}`;
}

/** Of a send whose files Core has, before its run is created. */
export function attachmentSendRegisteredLine(facts: ChatSendFacts): string {
  const items = [
    ...identityParts(facts),
    `attachments=${countOf(facts.attachments)}`,
    `registered=${countOf(facts.newlyRegistered)}`,
    `references=${countOf(facts.references)}`,
    `chunks=${countOf(facts.chunks)}`,
  ];
  return `Chat send registered its attachments (${items.join(', ')}).`;
}

type Sink = (line: string) => void;
const toConsole: Sink = line => console.warn(line);

export const logAttachmentSendRejection = (stage: string, facts: ChatSendFacts, sink: Sink = toConsole): void =>
  sink(attachmentSendRejectionLine(stage, facts));
export const logChatSendFailure = (stage: string, facts: ChatSendFacts, sink: Sink = toConsole): void =>
  sink(chatSendFailureLine(stage, facts));

export function logAttachmentSendRegistered(facts: ChatSendFacts, write: Sink): void {
  try {
    write(attachmentSendRegisteredLine(facts));
  } catch {
    // A log that fails never fails the send.
  }
}

/** Writes so many lines a minute, and counts the rest. */
export function createSendFailureLogSink(
  log: Pick<Logger, 'warn'>,
  clock: Clock = systemClock,
  perMinute: number = RENDERER_ERROR_LIMITS.perMinute,
): Sink {
  const warn = (line: string) => log.warn(SEND_FAILURE_LOG_MODULE, line);
  const mayWrite = createFloodGuard({
    perMinute,
    clock,
    note: dropped => warn(`Suppressed ${dropped} more chat send failure lines in the last minute.`),
  });
  return line => {
    if (mayWrite()) warn(line);
  };
}

/** The files of a send, beside its folders and the parts of its own text. */
export const realAttachmentCount = (attachments: unknown): number =>
  Array.isArray(attachments) ? attachments.filter(isSentFile).length : 0;
