/**
 * What the run of a message plays, written as a generator of steps. A script depends on nothing but its turn: after a
 * restart it is run again up to the step where it was.
 */

import { ADDITIVE_ROUTES, PINNED_WEB_SEARCH_START } from '../../../core-contracts/assistant-run/additiveRoutes.ts';
import { BRAND_PROGRESS_TEXTS } from '../../../core-contracts/assistant-run/brandTexts.ts';
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import { ROUTE_STARTED_STEP_ID } from '../../../core-contracts/assistant-run/events.ts';
import {
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  type AssistantRunCommentaryPurpose,
} from '../../../core-contracts/conversation-facts/commentary.ts';
import {
  ASSISTANT_RUN_SCREENSHOT_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID,
  ASSISTANT_RUN_WAITING_USER_STEP_ID,
} from '../../../core-contracts/conversation-facts/stepIds.ts';
import type { ASSISTANT_RUN_TEXT_SEGMENT_KINDS } from '../../../core-contracts/conversation-facts/textSegments.ts';
import type {
  ASSISTANT_RUN_STEP_WAIT_REASONS,
  ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS,
} from '../../../core-contracts/conversation-facts/truthfulProgress.ts';
import type { AssistantRunToolStepId } from '../../../core-contracts/run-step-facts/toolStep.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import type { ASSISTANT_RUN_REPLY_SEGMENT_PURPOSES } from '../../../core-contracts/run-stream/replySegments.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { NewVersion } from '../chat/artifacts.ts';
import type { KernelRecords } from './kernelRecords.ts';

export interface Words {
  en: string;
  zh: string;
}

/** What the user pointed at in a page, and the page as it is. */
export interface EditedElement {
  selector: string;
  text: string;
  tagName: string;
  page: NewVersion;
}

/** What a script knows of its run. */
export interface Turn {
  edited?: EditedElement;
  runId: string;
  conversationId: string;
  /** The message that the run writes. */
  messageId: string;
  /** What the user wrote, and whether in Chinese. */
  text: string;
  chinese: boolean;
  /** Whether the chat has a folder on a computer of the user. */
  inFolder: boolean;
  attachments: number;
  /** The same, where the script reads of them. */
  files?: readonly {
    attachmentId: string;
    contentHash: string;
    fileName: string;
    mimeType: string;
    byteLength: number;
  }[];
  model: string;
  /** The one that the user chose for pictures. */
  imageModel?: string;
  /** An id of this run, the same for the same name. */
  id(prefix: string, name?: string | number): string;
  now(): string;
  /** The number of the run's newest event. */
  lastSeq(): number;
}

export interface WrittenFile {
  attachmentId: string;
  name: string;
  mime: string;
  bytes: Buffer;
  /** Unless it is a file that a tool made of others. */
  kind?: string;
  /** What a reply says of one that it brings. */
  detail?: JsonRecord;
  /** What stands in a program. */
  binary?: JsonRecord;
}

export type TextKind = (typeof ASSISTANT_RUN_TEXT_SEGMENT_KINDS)[number];
export type ReplyPurpose = (typeof ASSISTANT_RUN_REPLY_SEGMENT_PURPOSES)[number];

/** How the user ended a wait. */
export interface Answer {
  resolution: (typeof ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS)[number];
  /** What was chosen or written. */
  with?: string;
}

export type Step =
  /** A durable event; `more` goes beside the keys of its envelope. */
  | { event: string; payload: JsonRecord; more?: JsonRecord }
  /** An event that Core keeps but leaves out of its answers, for this reason. */
  | { skipped: string }
  /** The next piece of a segment of text. */
  | { text: string; kind: TextKind; ends: boolean }
  /** A call of the model begins to write, or has written. */
  | { call: 'open' | { purpose: ReplyPurpose; toolCalls: number } }
  /** A live frame; its run and its place are added. */
  | { frame: string; fields: JsonRecord }
  /** A row of the records that the agent kernel keeps. */
  | { kernel: keyof KernelRecords; row: JsonRecord }
  | { pauseMs: number }
  /** All of a web page that is written so far: computers of the user may watch it grow. */
  | { drafts: string }
  /** A version of an artifact, which the reply will bring. */
  | { commits: NewVersion }
  /** A file that a tool writes for the conversation. */
  | { attaches: WrittenFile }
  /** One that only a component of the reply shows. */
  | { keeps: NewVersion }
  /**
   * The run stands still until the user's computer has reported; with a step for its desktop, on that. `answers` goes to the
   * connector that has asked.
   */
  | { onDevice: true; desktopStep?: JsonRecord; answers?: JsonRecord }
  /** The run stands still until the user has answered. */
  | { wait: JsonRecord };

/** A script that ends without an event that ends its run has succeeded. */
export type Script = (turn: Turn) => Steps;
export type Steps<Result = void> = Generator<Step, Result, Answer | undefined>;

export const event = (type: string, payload: JsonRecord, more: JsonRecord = {}): Step => ({
  event: type,
  payload,
  more,
});
export const step = (stepId: string, phase: string, status: string, facts: JsonRecord = {}): Step =>
  event(PROGRESS_STEP_EVENT, { stepId, phase, status, ...facts });
export const liveFrame = (type: keyof typeof RUN_FRAME_TYPES, fields: JsonRecord): Step => ({
  frame: RUN_FRAME_TYPES[type],
  fields,
});

const chatAnswerStart = {
  stepId: 'provider.chat_answer.started',
  phase: 'provider',
  status: 'started',
  publicTitle: 'Answer started',
  publicDetail: 'The selected model is writing the answer.',
  safeCode: 'chat_answer_provider_started',
  order: 0,
  eventSeq: 0,
};
const webSearchStart = { ...PINNED_WEB_SEARCH_START, publicDetail: BRAND_PROGRESS_TEXTS[0] };
export const CHAT_ANSWER = { route: 'chat_answer', operation: 'chat.answer', providerStart: chatAnswerStart };
export const WEB_SEARCH = { route: 'web_search', operation: 'web.search', providerStart: webSearchStart };
export const { document: DOCUMENT, desktop: DESKTOP, projectEdit: PROJECT_EDIT } = ADDITIVE_ROUTES;
export const KERNEL = { ...ADDITIVE_ROUTES.kernel, providerStart: chatAnswerStart };

/** Every run begins so: Core decides on a route, and a provider starts. `facts` stand beside the decision. */
export function* opening(
  turn: Turn,
  { route, operation, providerStart }: { route: string; operation: string; providerStart: object } = CHAT_ANSWER,
  facts: JsonRecord = {},
): Steps {
  yield step(ROUTE_STARTED_STEP_ID, 'route', 'started');
  yield event('route_decision', {
    decisionId: `${turn.runId}:route`,
    route,
    operation,
    opensPreview: false,
    requiresSurface: false,
    artifactKind: null,
    model: turn.model,
    ...facts,
  });
  yield event(PROGRESS_STEP_EVENT, { ...providerStart, modelProfileId: 'general', provider: 'vesk_core' });
}

/** What a message says after the word that it begins with. */
export const restOf = (text: string): string => text.replace(/^\S+\s*/, '').trim();

/** What stands in backticks, or else all of the rest: people read the list of what there is without the backticks. */
export const wishOf = (text: string): string => /`([^`]+)`/.exec(text)?.[1] ?? restOf(text);

const PIECE = 12;

/** The text in pieces of so many characters. */
function* pieces(text: string, size: number) {
  const characters = [...text];
  for (let at = 0; at < characters.length; at += size) yield characters.slice(at, at + size).join('');
}

/** One segment of text. */
export function* write(text: string, kind: TextKind = 'answer', size = PIECE): Steps {
  let left = text.length;
  for (const piece of pieces(text, size)) {
    left -= piece.length;
    yield { text: piece, kind, ends: left === 0 };
  }
}

/** The reply itself, in one call of the model. */
export function* reply(text: string, size = PIECE): Steps {
  yield { call: 'open' };
  yield* write(text, 'answer', size);
  yield { call: { purpose: 'final', toolCalls: 0 } };
}

/** What the assistant says beside its reply. */
export function* comment(turn: Turn, text: string, purpose: AssistantRunCommentaryPurpose = 'finding'): Steps {
  const segmentId = turn.id('commentary', text);
  let textOffset = 0;
  for (const piece of pieces(text, PIECE)) {
    yield liveFrame('commentaryDelta', { segmentId, textOffset, text: piece, purpose });
    textOffset += piece.length;
  }
  yield committed(turn, segmentId, text, purpose);
}
const committed = (turn: Turn, segmentId: string, text: string, purpose: AssistantRunCommentaryPurpose) => {
  const afterSeq = turn.lastSeq();
  return event(ASSISTANT_RUN_COMMENTARY_EVENT_TYPE, { segmentId, purpose, text, afterSeq, evidenceRefs: [] });
};

/** The words that a call writes before it uses tools: they stream like a reply and are kept as a commentary. */
export function* lead(turn: Turn, text: string, toolCalls: number): Steps {
  yield { call: 'open' };
  yield* write(`${text}\n\n`);
  yield { call: { purpose: 'pre_tool_prose', toolCalls } };
  yield committed(turn, turn.id('commentary', text), text, 'next_step');
}

/** A tool that the agent calls. What happens meanwhile is given, and what it came to. */
export function* tool(
  turn: Turn,
  stepId: AssistantRunToolStepId,
  of: { title: string; started?: JsonRecord; meanwhile?: (toolCallId: string) => Steps; result: JsonRecord },
): Steps {
  const toolCallId = turn.id('agent_tool_call', `${stepId} ${of.title}`);
  const facts = { toolCallId, publicTitle: of.title, ...of.started };
  yield step(stepId, 'tool', 'started', facts);
  if (of.meanwhile) yield* of.meanwhile(toolCallId);
  yield step(stepId, 'tool', 'completed', { ...facts, ...of.result });
}

/** Waits for the user, and gives what they answered. */
export function* ask(
  turn: Turn,
  reason: (typeof ASSISTANT_RUN_STEP_WAIT_REASONS)[number] | 'browser_takeover' | 'cloud_parse_consent',
  localizedDetail: Words,
  attachmentIds?: readonly string[],
): Steps<Answer> {
  const ofStep = reason !== 'browser_takeover' && reason !== 'cloud_parse_consent';
  const phase = ofStep ? 'agent' : 'tool';
  const wait = {
    reason,
    since: turn.now(),
    localizedDetail,
    ...(ofStep && { stepKey: 'ask' }),
    ...(attachmentIds && { attachmentIds }),
  };
  yield step(ASSISTANT_RUN_WAITING_USER_STEP_ID, phase, 'waiting', wait);
  const answer = (yield { wait }) ?? { resolution: 'continued' };
  yield step(ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID, phase, 'completed', {
    ...wait,
    resolution: answer.resolution,
  });
  return answer;
}

/** A picture that the user's desktop has sent of a step. */
export const desktopPictureStep = (turn: Turn, attachmentId: string, { maskApplied, observation }: JsonRecord) => {
  const { width, height } = (observation as { screen?: { width: number; height: number } })?.screen ?? {
    width: 1440,
    height: 900,
  };
  return step(ASSISTANT_RUN_SCREENSHOT_STEP_ID, 'tool', 'completed', {
    purpose: 'after_action',
    screenshot: {
      attachmentId,
      source: 'desktop_control',
      mimeType: 'image/jpeg',
      width,
      height,
      capturedAt: turn.now(),
      maskApplied: maskApplied === true,
      hasThumbnail: true,
    },
  });
};
