/** Forms that the facts of a run share. */

import { PROPOSAL_ID, WRITE_PATH_MAX } from '../../core-contracts/conversation-facts/truthfulProgress.ts';
import {
  ATTACHMENT_ID,
  DEVICE_LOCAL_REF_ID,
  DEVICE_LOCAL_REVISION,
  MODEL_REF,
  RUN_DURATION_MAX_MS,
  STEP_KEY,
  TASK_ID,
} from '../../core-contracts/factValues.ts';
import { projectPath } from '../../core-contracts/projects/projectPath.ts';
import { ASSISTANT_RUN_WEB_CRAWL_LIMITS } from '../../core-contracts/run-step-facts/networkSession.ts';
import {
  defaulted,
  either,
  exact,
  isRecord,
  type JsonRecord,
  list,
  nullable,
  or,
  type Read,
  type ReadableOptions,
  type Reader,
  readable,
  refuse,
  self,
  where,
} from '../../shared/reading/read.ts';
import { canonical, code, digest, int, is, like, time } from '../../shared/reading/values.ts';
import { readEnvelope } from './observation.ts';

/** The function that a tolerant reader is to its callers: what does not read is null. */
export const tolerant =
  <T>(read: Reader<T>) =>
  (value: unknown): T | null =>
    read(value) ?? null;

export const passes =
  (read: Reader<unknown>) =>
  (value: unknown): boolean =>
    read(value) !== undefined;

/** Whether a value is one of these. */
export function among<const Member>(members: readonly Member[]) {
  const known = new Set<unknown>(members);
  return (value: unknown): value is Member => known.has(value);
}

/** Thousands of pieces of a text name the same moment, one after the other: it is looked at once. */
function sameAgain(read: Reader<string>): Reader<string> {
  let last: string | undefined;
  return (value, issues) => {
    if (value !== undefined && value === last) return last;
    const got = read(value, issues);
    if (got !== undefined) last = got;
    return got;
  };
}

/** Null, as the missing key is. */
export const orNone = <T>(read: Reader<T>): Reader<T | null> => defaulted(nullable(read), () => null);
/** What this form of a fact does not have. */
export const nothing = self((): null => null);

/** Reads the payload of this one step; any other step costs a look at its id. */
export const ofStep =
  <T>(id: string, read: Reader<T>, phase?: string): Reader<T> =>
  (value, issues) =>
    isRecord(value) && value.stepId === id && (phase === undefined || value.phase === phase)
      ? read(value, issues)
      : refuse(issues);

/** The readable entries of a list; none when it is no list. */
export function items<T>(item: Reader<T>, options?: ReadableOptions<T>): Reader<T[]> {
  const read = readable(item, options);
  return value => read(Array.isArray(value) ? value : []);
}

/** The record cut down to these of its own keys, in their order and with their values as sent. */
export const keptKeys = (record: JsonRecord, keys: readonly string[]): JsonRecord =>
  Object.fromEntries(keys.filter(key => Object.hasOwn(record, key)).map(key => [key, record[key]]));

/** The number of a durable event in its run, or of a row that stands for one. */
export const sequenceOf = ({ seq, sequence }: JsonRecord): number | null =>
  ([seq, sequence].find(Number.isSafeInteger) as number | undefined) ?? null;
/** The type of a durable event, or of a row that stands for one. */
export const typeOf = ({ type, eventType }: JsonRecord): string | null =>
  [type, eventType].find(one => typeof one === 'string') ?? null;

/** Characters that would end the line or change how it shows. */
export const CONTROL = /[\u0000-\u001f\u007f]/;
/** Canonical text that Core shows on one line. */
export const shownLine = (max: number): Reader<string> => where(canonical(max), value => !CONTROL.test(value));

export { type Bilingual, bilingual } from '../../shared/bilingual.ts';

/** Ids of runs, messages, conversations and events, as the events of a run carry them. */
export const eventId = canonical(512);
export const sequence = int(1);

const MAX_DATE_MS = 8_640_000_000_000_000;
/** Milliseconds since the epoch, such that a date can be made of them. */
export const epochMs = int(1, MAX_DATE_MS);
/** An instant written with its seconds, and an offset as `Z` or `+08:00`. */
export const fullTime = sameAgain(where(time, value => /:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/.test(value)));
/** A UTC instant with its milliseconds. */
export const msTime = where(time, value => /:\d\d\.\d{3}Z$/.test(value));

export const flag = or(is(true), false);
export const duration = int(0, RUN_DURATION_MAX_MS);
export const byteCount = int(0);
export const httpStatus = int(100, 599);

export const stepId = code(160);
export const stepKey = like(STEP_KEY);
export const taskId = like(TASK_ID);
export const attachmentId = like(ATTACHMENT_ID);
export const deviceLocalRefId = like(DEVICE_LOCAL_REF_ID);
export const proposalId = like(PROPOSAL_ID);
/** The path in a project that a proposal would write. */
export const writePath = projectPath(WRITE_PATH_MAX);
export const modelRef = like(MODEL_REF);
/** A short word of Core's for a result or a reason; words that a later Core adds still read. */
export const safeCode = code(120);
export const digestOrLocalRevision = either(digest, like(DEVICE_LOCAL_REVISION));

/** From block, to block, and the page that they are on. */
const blockRun = where(list(int(1, 10_000_000), 3, 3), ([first = 0, last = 0]) => first <= last);
/** On which pages the blocks of a document lie. */
export const blockPages = readable(blockRun, { look: 200 });

/** The durable event of this type. A newer Core may add keys around it. */
export const envelopeOf = <Type extends string>(input: unknown, type: Type) =>
  readEnvelope(input, type, { keys: 'open', time: fullTime });

const pageCount = int(0, ASSISTANT_RUN_WEB_CRAWL_LIMITS.pages);
export const webCrawlPages = exact({ total: pageCount, fetched: pageCount, blocked: pageCount, failed: pageCount });
export type AssistantRunWebCrawlPages = Read<typeof webCrawlPages>;
