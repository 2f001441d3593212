/**
 * Chats that answer: runs of the local Core's scripts, read and told by the same code as in the main process, with
 * nothing between it and the page.
 */

import type { ModelSelectionOptions } from '../../core-adapter/account/modelSelection.ts';
import { type AssistantRunAction, reduceAssistantRunState } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import { classifyAssistantRunFrame } from '../../core-adapter/run-stream/runFrames.ts';
import { createAssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import { ASSISTANT_RUN_TERMINAL_EVENTS } from '../../core-contracts/assistant-run/values.ts';
import { RUN_FRAME_TYPES } from '../../core-contracts/run-stream/frameTypes.ts';
import { createHeldConversations, type HeldConversation } from '../../main/chat/heldConversations.ts';
import { changesProjection, emitCanonicalAssistantRunEvent } from '../../main/chat/runEvents.ts';
import { canonicalMessagesForRenderer } from '../../main/chat/windowMessages.ts';
import { systemClock } from '../../shared/clock.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { componentsWith } from '../../stand-ins/core/components/componentScript.ts';
import { desktop } from '../../stand-ins/core/desktop-control/desktopScript.ts';
import { commentary, login, question, segments, tools, website } from '../../stand-ins/core/runs/agentScripts.ts';
import { longScript, plainScript } from '../../stand-ins/core/runs/answerScripts.ts';
import { failure } from '../../stand-ins/core/runs/endingScripts.ts';
import type { KernelRecords } from '../../stand-ins/core/runs/kernelRecords.ts';
import { kernel } from '../../stand-ins/core/runs/kernelScript.ts';
import { memory } from '../../stand-ins/core/runs/memoryScript.ts';
import { project, search } from '../../stand-ins/core/runs/routeScripts.ts';
import type { Answer, Script, Steps } from '../../stand-ins/core/runs/script.ts';
import { research, task } from '../../stand-ins/core/runs/taskScripts.ts';
import { updateScript } from '../../stand-ins/core/runs/updateScript.ts';
import type { Language } from '../state/settings.ts';
import { booking, browsedPages } from './browsedPages.ts';
import type { FakeAnswers, FakeApi } from './fakeApi.ts';

const SCRIPTS: Readonly<Record<string, Script>> = {
  commentary,
  login,
  question,
  segments,
  tools,
  long: longScript,
  plain: plainScript,
  failure,
  desktop,
  project,
  search,
  browsed: browsedPages,
  booking,
  kernel,
  update: updateScript,
  memory,
  research,
  task,
  website,
  components: componentsWith({}),
};
const PAGE = 50;
const DAY = 86_400_000;

const pageFake = () => (globalThis as unknown as { fake: FakeApi }).fake;
const iso = (at: number) => new Date(at).toISOString();
const isTerminal = (type: string): type is keyof typeof ASSISTANT_RUN_TERMINAL_EVENTS =>
  Object.hasOwn(ASSISTANT_RUN_TERMINAL_EVENTS, type);

export interface PlayedChatsOptions {
  language: Language;
  /** What was said before: questions and answers in turn, the newest last. */
  history?: readonly string[];
  /** Facts of the run of each of those answers, by its place. */
  runs?: Readonly<Record<number, JsonRecord>>;
  /** Facts of single messages, by their place. */
  messages?: Readonly<Record<number, JsonRecord>>;
  /** Frames that come each second; 0 plays a run at once. */
  pace?: number;
}

const MODELS: Partial<ModelSelectionOptions> = {
  options: [
    {
      modelId: 'deepseek/deepseek-v4.1-flash',
      displayLabel: 'DeepSeek V4.1 Flash',
      effortTiers: ['standard', 'thinking', 'deep'],
      defaultEffortTier: 'standard',
    },
    { modelId: 'openai/gpt-6-luna', displayLabel: 'GPT-6 Luna' },
  ],
  autoOrchestrator: {
    modelId: 'auto',
    displayLabel: 'Auto',
    effortTiers: ['standard', 'thinking', 'deep'],
    defaultEffortTier: 'standard',
  },
  mediaCatalog: [{ modelId: 'openai/gpt-image-3', displayLabel: 'GPT Image 3', category: 'image', free: false }],
};

interface Told {
  messageId: string;
  runId: string;
  role: string;
  content: string;
  createdAt: string;
  conversationSeq: number;
}

/** What a desktop says on which every step works. */
const doneOnDesktop = (name: string) =>
  JSON.stringify({
    failureCode: null,
    evidence: { maskApplied: true, observation: { screenshotAttachmentId: `device_attachment_${hex(name)}` } },
    elements: [{ ref: '', role: 'AXStaticText', title: 'Save', value: 'Saved, 5 characters', frame: {} }],
  });

export function playedChats({
  language,
  history = [],
  runs = {},
  messages: more = {},
  pace = 60,
}: PlayedChatsOptions): FakeAnswers {
  const chats = createHeldConversations({
    send: (channel, payload) => pageFake().emit(channel, structuredClone(payload) as never),
    clock: systemClock,
  });
  const stops = new Map<string, () => void>();
  const kernelRecords = new Map<string, KernelRecords>();
  const log = { debug() {} };
  let asked = 0;

  function step(chat: HeldConversation, action: AssistantRunAction) {
    chat.state = reduceAssistantRunState(chat.state ?? createAssistantRunState(chat.sessionId), action);
    chat.updates.soon();
  }

  /** A page of the made-up history that ends before a place. */
  function page(conversationId: string, before: number) {
    const first = Math.max(0, before - PAGE);
    const begun = Date.now() - DAY - history.length * 60_000;
    const messages = history.slice(first, before).map((content, at): Told => {
      const seq = first + at;
      const run = `run-${Math.floor(seq / 2)}`;
      const role = seq % 2 === 0 ? 'user' : 'assistant';
      const createdAt = iso(begun + seq * 60_000);
      return {
        messageId: `${run}-${role}`,
        runId: run,
        role,
        content,
        createdAt,
        conversationSeq: seq + 1,
        ...more[seq],
      };
    });
    const ofPage = messages
      .filter(({ role }) => role === 'user')
      .map(({ runId, createdAt }) => ({
        runId,
        conversationId,
        clientMessageId: `${runId}-user`,
        assistantMessageId: `${runId}-assistant`,
        status: 'succeeded',
        createdAt,
        updatedAt: createdAt,
        lastSeq: 6,
        terminalEventType: 'run_succeeded',
        terminalEventAt: iso(Date.parse(createdAt) + 8_000),
        ...runs[Number(runId.slice(4))],
      }));
    const written = messages.filter(({ role, content }) => role === 'user' || content !== '');
    const cursor = { hasMoreMessages: first > 0, beforeConversationSeq: first > 0 ? first + 1 : null };
    return { ok: true, conversationId, messages: written, runs: ofPage, limit: PAGE, ...cursor };
  }

  function start(chat: HeldConversation, text: string, clientMessageId: string) {
    const runId = `played-${++asked}`;
    const messageId = `${runId}-assistant`;
    const createdAt = iso(Date.now());
    const run = {
      runId,
      conversationId: chat.sessionId,
      clientMessageId,
      assistantMessageId: messageId,
      status: 'queued',
      createdAt,
      updatedAt: createdAt,
      lastSeq: 0,
    };
    step(chat, { type: 'runResponse', source: 'create', body: { ok: true, run, events: [] } });
    chat.updates.run(runId, clientMessageId);
    chat.updates.flush();

    let [lastSeq, reply, callStart, segmentSeq, offset] = [0, '', 0, 0, 0];
    let open: string | null = null;
    const frame = (sent: JsonRecord) => {
      const read = classifyAssistantRunFrame({ runId, afterSeq: lastSeq, ...sent });
      if (read.kind === 'ignored') return;
      step(chat, { type: 'streamFrame', frame: read });
      emitCanonicalAssistantRunEvent(chat, read, log);
      if (changesProjection(read)) chat.updates.run(runId, clientMessageId);
    };
    const event = (type: string, payload: JsonRecord) => {
      const seq = ++lastSeq;
      const envelope = { eventId: `${runId}-${seq}`, seq, conversationId: chat.sessionId, runId, messageId };
      const { afterSeq: _, ...sent } = { afterSeq: 0, ...envelope, type, createdAt: iso(Date.now()), payload };
      const read = classifyAssistantRunFrame(sent);
      if (read.kind === 'ignored') return;
      step(chat, { type: 'streamFrame', frame: read });
      emitCanonicalAssistantRunEvent(chat, read, log);
      chat.updates.run(runId, clientMessageId);
    };
    const end = (type: string, payload: JsonRecord = {}) => {
      const content = reply.slice(callStart).trim();
      if (content && type !== 'run_cancelled') event('assistant_content_done', { content });
      event(type, payload);
      stop();
    };

    let timer = 0;
    let isOver = false;
    let answer: Answer | undefined;
    const stop = () => {
      isOver = true;
      clearTimeout(timer);
      stops.delete(chat.sessionId);
    };
    stops.set(chat.sessionId, () => end('run_cancelled', { source: 'user_stop' }));

    const [, name = 'plain'] = /^\/(\w+)/.exec(text) ?? [];
    const steps: Steps = (SCRIPTS[name] ?? plainScript)({
      runId,
      conversationId: chat.sessionId,
      messageId,
      text,
      chinese: language === 'zh',
      inFolder: true,
      attachments: 0,
      model: 'deepseek/deepseek-v4.1-flash',
      id: (prefix, of = '') => `${prefix}_${hex(`${runId}${of}`)}`,
      now: () => iso(Date.now()),
      lastSeq: () => lastSeq,
    });

    /** Gives how long to wait for the next step. */
    function play(): number {
      const { value, done } = steps.next(answer);
      answer = undefined;
      if (done) end('run_succeeded');
      else if ('event' in value) {
        if (isTerminal(value.event)) end(value.event, value.payload);
        else event(value.event, value.payload);
      } else if ('text' in value) {
        if (open !== value.kind) [open, segmentSeq, offset] = [value.kind, segmentSeq + 1, 0];
        const at = iso(Date.now());
        const place = { messageId, segmentSeq, kind: value.kind, offset, startedAt: at };
        frame({ type: RUN_FRAME_TYPES.textSegment, ...place, delta: value.text, endedAt: value.ends ? at : null });
        offset += value.text.length;
        if (value.kind === 'answer') reply += value.text;
        if (value.ends) open = null;
      } else if ('call' in value && value.call === 'open') callStart = reply.length;
      else if ('frame' in value) frame({ type: value.frame, ...value.fields });
      else if ('kernel' in value) {
        const records = kernelRecords.get(runId) ?? { toolCalls: [], reminders: [] };
        kernelRecords.set(runId, records);
        records[value.kernel] ??= [];
        const rows = records[value.kernel]!;
        const begun = rows.find(({ toolCallId }) => toolCallId && toolCallId === value.row['toolCallId']);
        if (begun) Object.assign(begun, value.row);
        else rows.push({ ...value.row, createdAt: iso(Date.now()), seq: lastSeq });
      } else if ('onDevice' in value) answer = { resolution: 'answered', with: doneOnDesktop(`${runId}${lastSeq}`) };
      else if ('wait' in value) return Number.POSITIVE_INFINITY;
      return 'pauseMs' in (value ?? {}) ? (value as { pauseMs: number }).pauseMs : 1_000 / (pace || 1_000);
    }
    function next() {
      let ms = play();
      while (pace === 0 && !isOver && Number.isFinite(ms)) ms = play();
      if (!isOver && Number.isFinite(ms)) timer = Number(setTimeout(next, ms));
    }
    next();
    return runId;
  }

  return {
    'conversation:create': (_title, projectId = null) => ({
      id: 'made',
      label: 'New conversation',
      titleSource: 'auto',
      projectId,
      createdAt: Date.now(),
      updatedAt: Date.now(),
      messageCount: 0,
      messageCountKnown: true,
    }),
    'conversation:loadMessages'(id) {
      const chat = chats.of(id);
      if (id !== 'made') step(chat, { type: 'hydrateResponse', body: page(id, history.length) });
      chat.updates.startOver();
      chat.updates.flush();
      const { historyCursor } = chat.state ?? {};
      pageFake().emit('conversation:history', {
        sessionId: id,
        hasMoreMessages: false,
        beforeConversationSeq: null,
        ...historyCursor,
      });
      return chat.state ? structuredClone(canonicalMessagesForRenderer(id, chat.state)) : [];
    },
    'conversation:loadOlderMessages'(id) {
      const chat = chats.of(id);
      const before = chat.state?.historyCursor.beforeConversationSeq;
      if (before) step(chat, { type: 'historyResponse', body: page(id, before - 1) });
      const messages = structuredClone(canonicalMessagesForRenderer(id, chat.state!));
      return { success: true, messages, hasMoreMessages: chat.state!.historyCursor.hasMoreMessages };
    },
    'chat:send': (text, id, _, { clientMessageId = '' } = {}) => ({
      success: true,
      runId: start(chats.of(id), text, clientMessageId),
    }),
    'chat:cancel'(id) {
      stops.get(id ?? '')?.();
      return { success: true, cancelled: 1, results: [{ runId: id ?? '' } as never] };
    },
    'run:listEvents': () => ({ success: true, events: [] }),
    'run:textSegmentsRead': runId => ({ success: true, payload: { ok: true, runId, segments: [], terminal: true } }),
    'assistantRun:getKernelToolCalls': runId => ({
      success: true,
      payload: {
        ok: true,
        runId,
        kernel: true,
        terminal: true,
        ...kernelRecords.get(runId),
        pause: kernelRecords.get(runId)?.pause?.at(-1),
      },
    }),
    'run:statusLineRead': () => ({ success: false }),
    'modelSelection:getOptions': () => MODELS as ModelSelectionOptions,
    'modelSelection:preference': () => ({ success: true, payload: {} }),
  };
}

/** 32 hexadecimal digits, the same for the same text. */
function hex(text: string): string {
  let digits = '';
  for (let seed = 0x811c9dc5; digits.length < 32; seed = Math.imul(seed, 31) + 7) {
    let hash = seed;
    for (const character of text) hash = Math.imul(hash ^ character.codePointAt(0)!, 0x01000193);
    digits += (hash >>> 0).toString(16).padStart(8, '0');
  }
  return digits;
}
