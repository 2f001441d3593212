import { createHash } from 'node:crypto';
import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import type { DurableEnvelope } from '../../../core-contracts/assistant-run/envelope.ts';
import { ROUTE_STARTED_STEP_ID } from '../../../core-contracts/assistant-run/events.ts';
import {
  ASSISTANT_RUN_TERMINAL_EVENTS,
  type AssistantRunStatus,
  type AssistantRunTerminalEventType,
} from '../../../core-contracts/assistant-run/values.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { MODELS } from '../account/models.ts';
import type { History } from '../chat/conversations.ts';
import type { CreateRequest } from './createRequest.ts';
import type { KernelRecords } from './kernelRecords.ts';
import {
  type Answer,
  type EditedElement,
  event,
  opening,
  type ReplyPurpose,
  type TextKind,
  type Turn,
} from './script.ts';

export interface Segment {
  segmentSeq: number;
  kind: TextKind;
  afterSeq: number;
  startedAt: string;
  endedAt: string | null;
  content: string;
}
/** Where the words of one call of the model lie in the text of the reply. */
export interface Call {
  attemptGeneration: 1;
  callIndex: number;
  state: 'open' | 'closed';
  purpose: ReplyPurpose | null;
  textStart: number;
  textLength: number;
  toolCalls: number | null;
}
export interface Run {
  run: AssistantRunV1;
  userId: string;
  asked: Pick<CreateRequest, 'idempotencyKey' | 'userText' | 'attachments'> & {
    imageModel?: string;
    inFolder?: boolean;
  };
  /** The element of a page that the message is about. */
  edited?: EditedElement;
  script: string;
  /** How many steps of the script are over, and what the user answered on the way. */
  played: number;
  answers: (Answer & { at: string })[];
  /** What the run waits for the user to do. */
  wait: JsonRecord | null;
  events: DurableEnvelope[];
  skipped: { seq: number; reason: string }[];
  segments: Segment[];
  calls: Call[];
  /** Only of a run of the agent kernel. */
  kernel?: KernelRecords;
  /** The web page that is being written; `lengths` are those that it had, by `seq`. */
  draft?: { draftId: string; html: string; lengths: number[] };
  /** What the reply says of the files that it brings. */
  brought?: JsonRecord[];
  /** What the user ticked in the components of the reply. */
  componentStates?: JsonRecord[];
  wroteAt: string | null;
}
export const isOver = ({ status }: AssistantRunV1) =>
  (Object.values(ASSISTANT_RUN_TERMINAL_EVENTS) as string[]).includes(status);
export const isTerminal = (type: string): type is AssistantRunTerminalEventType =>
  Object.hasOwn(ASSISTANT_RUN_TERMINAL_EVENTS, type);

export const replyText = ({ segments }: Run) =>
  segments.map(one => (one.kind === 'answer' ? one.content : '')).join('');
export const routeDecision = ({ events }: Run) => events.find(one => one.type === 'route_decision')?.payload ?? null;

/** The files that the reply brings, apart from versions. */
export const filesOf = ({ brought }: Run): JsonRecord =>
  brought
    ? {
        attachments: brought.map(({ attachmentId, contentHash }) => ({ attachmentId, contentHash })),
        attachmentDetails: brought,
      }
    : {};

/** The version that the reply of the run brings, and that it belongs to no project. */
export function cardOf({ events }: Run): JsonRecord {
  const committed = events.findLast(one => one.type === 'artifact_version_committed')?.payload;
  if (!committed) return {};
  const { artifactId, artifactVersionId } = committed;
  const nowhere = { projectId: null, checkpointId: null, filesAuthority: null, localFolderWritten: null };
  return {
    artifactCard: { artifactId, artifactVersionId },
    projectPlacement: { state: 'not_bound', inProject: false, keptReason: null, ...nowhere },
  };
}

export const callFrame = ({ run }: Run, call: Call) => ({
  type: RUN_FRAME_TYPES.replySegment,
  runId: run.runId,
  messageId: run.assistantMessageId,
  ...call,
});

export const idOf = (runId: string, prefix: string, name: string | number) =>
  `${prefix}_${createHash('sha256').update(`${runId} ${prefix} ${name}`).digest('hex').slice(0, 32)}`;

export function statusAfter(status: AssistantRunStatus, type: string, payload: JsonRecord): AssistantRunStatus {
  if (isTerminal(type)) return ASSISTANT_RUN_TERMINAL_EVENTS[type];
  if (type === 'route_decision') return 'routed';
  if (payload['stepId'] === ROUTE_STARTED_STEP_ID) return 'route_deciding';
  return status === 'routed' && payload['phase'] === 'provider' ? 'executing' : status;
}

/** What a script knows of a run. */
export const turnOf = (run: Run, now: () => string): Turn => ({
  runId: run.run.runId,
  conversationId: run.run.conversationId,
  messageId: run.run.assistantMessageId,
  text: run.asked.userText,
  chinese: /\p{Script=Han}/u.test(run.asked.userText),
  attachments: run.asked.attachments.length,
  model: MODELS[0].modelId,
  inFolder: run.asked.inFolder === true,
  ...(run.asked.imageModel && { imageModel: run.asked.imageModel }),
  ...(run.edited && { edited: run.edited }),
  id: (prefix, name = '') => idOf(run.run.runId, prefix, name),
  now,
  lastSeq: () => run.run.lastSeq,
});

/** A run that came with the history of its conversation, with the events that it would have had. */
export function madeUpRun(run: AssistantRunV1, userId: string, { messages }: History): Run {
  const { runId, conversationId, assistantMessageId: messageId, createdAt, updatedAt } = run;
  const said = (role: string) => messages.find(one => one.runId === runId && one.role === role)?.content ?? '';
  const content = said('assistant');
  const made: Run = {
    run,
    userId,
    asked: { idempotencyKey: run.clientMessageId, userText: said('user'), attachments: [] },
    script: 'plain',
    played: 0,
    answers: [],
    wait: null,
    events: [],
    skipped: [],
    calls: [],
    wroteAt: updatedAt,
    segments: [{ segmentSeq: 1, kind: 'answer', afterSeq: 4, startedAt: createdAt, endedAt: updatedAt, content }],
  };
  const steps = [
    event('run_created', {}),
    ...opening(turnOf(made, () => createdAt)),
    event('assistant_content_done', { content }),
    event('run_succeeded', {}),
  ];
  for (const step of steps) {
    if (!('event' in step)) continue;
    const { event: type, payload } = step;
    const seq = made.events.length + 1;
    made.events.push({
      eventId: idOf(runId, 'event', seq),
      seq,
      conversationId,
      runId,
      messageId,
      type,
      createdAt: seq > 4 ? updatedAt : createdAt,
      payload,
    });
  }
  return made;
}
