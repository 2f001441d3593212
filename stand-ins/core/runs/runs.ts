import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import type { AssistantRunTerminalEventType } from '../../../core-contracts/assistant-run/values.ts';
import { ASSISTANT_MEDIA_OUTPUT_ATTACHMENT_KIND } from '../../../core-contracts/attachments/mediaOutput.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import type { Cancel, Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { Artifacts, NewVersion } from '../chat/artifacts.ts';
import type { Attachments } from '../chat/attachments.ts';
import type { Conversations } from '../chat/conversations.ts';
import { statusLineOf } from '../chat/statusLine.ts';
import { runComponents } from '../components/runComponents.ts';
import { iso } from '../server/accounts.ts';
import type { Records } from '../server/records.ts';
import { bindingIdOf, type CreateRequest } from './createRequest.ts';
import { keepKernelRow } from './kernelRecords.ts';
import {
  callFrame,
  cardOf,
  filesOf,
  idOf,
  isOver,
  isTerminal,
  madeUpRun,
  type Run,
  replyText,
  routeDecision,
  type Segment,
  statusAfter,
  turnOf,
} from './run.ts';
import type { Answer, Script, Step, Steps } from './script.ts';
import { chooseScript, SCRIPTS, type ScriptName } from './scripts.ts';
import { editedElement } from './surfaceEditScript.ts';
import { grownDraft } from './webpageScript.ts';

interface Playing {
  run: Run;
  steps: Steps;
  answer: Answer | undefined;
  cancel: Cancel | null;
  /** It stands still until the user's computer has reported. */
  isOnDevice?: boolean;
  /** What the computer has said so far: it may be faster than the script. */
  reports: Answer[];
}
/** Hears each event and frame, and null when the run is over. */
type Hear = (frame: object | null) => void;

const FRAMES_PER_SECOND = 30;
const ANSWER_WITHIN_MS = 10 * 60_000;
const OWN_SCRIPT = 'of a test';

export type Runs = ReturnType<typeof openRuns>;

/** The runs of all conversations. They go on by themselves, whether or not anybody listens, and after a restart. */
export function openRuns(of: {
  records: Records;
  clock: Clock;
  conversations: Conversations;
  artifacts: Pick<Artifacts, 'commit' | 'whole'>;
  attachments: Pick<Attachments, 'store' | 'get'>;
}) {
  const { records, clock, conversations, artifacts, attachments } = of;
  const runs = records.single<Run>('runs');
  const index = records.listed<{ runId: string; conversationId: string; key: string; over: boolean }>('runs');
  const underWay = new Map<string, Playing>();
  const followers = new Map<string, Set<Hear>>();
  let framesPerSecond = FRAMES_PER_SECOND;
  let nextScript: Script | ScriptName | null = null;
  let tellDesktop: (run: Run, step: JsonRecord) => void = () => {};
  let tellConnector: typeof tellDesktop = () => {};

  const now = () => iso(clock.now());
  const tell = (runId: string, frame: object | null) => {
    for (const hear of [...(followers.get(runId) ?? [])]) hear(frame);
  };
  const keep = (run: Run) => runs.put(run.run.runId, run);

  /** The run as answers tell it, with what a newer Core says beside it. */
  function told({ run: plain, wait, wroteAt, events, componentStates }: Run): AssistantRunV1 & JsonRecord {
    const run = { ...plain, ...runComponents(events, componentStates) };
    if (isOver(run)) return run;
    const activity = { lastContactAt: now(), lastModelOutputAt: wroteAt, lastMeaningfulProgressAt: run.updatedAt };
    return { ...run, activity, ...(wait && { waitingUser: wait }) };
  }

  function append(run: Run, type: string, payload: JsonRecord, more: JsonRecord = {}) {
    const { runId, conversationId, assistantMessageId: messageId, lastSeq } = run.run;
    const createdAt = now();
    const seq = lastSeq + 1;
    const event = {
      eventId: idOf(runId, 'event', seq),
      seq,
      conversationId,
      runId,
      messageId,
      type,
      createdAt,
      payload,
      ...more,
    };
    run.events.push(event);
    run.run = {
      ...run.run,
      status: statusAfter(run.run.status, type, payload),
      updatedAt: createdAt,
      lastSeq: seq,
      ...(isTerminal(type) && { terminalEventType: type, terminalEventAt: createdAt }),
    };
    if (type === 'assistant_content_done') {
      const { artifactCard, projectPlacement } = payload;
      const content = String(payload['content']);
      conversations.putMessage(conversationId, {
        messageId,
        runId,
        role: 'assistant',
        content,
        createdAt,
        ...(artifactCard ? { artifactCard, projectPlacement } : {}),
        ...filesOf(run),
      });
    }
    settle(run);
    // Who follows the run leaves with its last event.
    if (isTerminal(type)) tellState(run);
    tell(runId, event);
    if (!isTerminal(type)) tellState(run);
  }

  /** Brings what pages and snapshots say of the run up to date. */
  function settle(run: Run) {
    keep(run);
    conversations.putRun(told(run), routeDecision(run));
  }
  function tellState(run: Run) {
    const { runId, lastSeq: afterSeq } = run.run;
    const { activity, ...rest } = told(run);
    if (activity) tell(runId, { type: RUN_FRAME_TYPES.activity, runId, activity, afterSeq });
    tell(runId, { type: RUN_FRAME_TYPES.statusLine, ...statusLineOf(rest, clock.now()), afterSeq });
  }

  /** Ends the run. What it has written of its reply stays. */
  function end(run: Run, type: AssistantRunTerminalEventType, payload: JsonRecord = {}) {
    const { runId, conversationId } = run.run;
    const call = run.calls.at(-1);
    const content = call && call.purpose !== 'pre_tool_prose' ? replyText(run).slice(call.textStart).trim() : '';
    if (content && !run.events.some(one => one.type === 'assistant_content_done')) {
      append(run, 'assistant_content_done', { content, ...cardOf(run), ...filesOf(run) });
    }
    run.wait = null;
    delete run.draft;
    append(run, type, payload);
    index.put(runId, { ...index.get(runId)!, over: true });
    stop(runId);
    const conversation = conversations.get(conversationId, run.userId);
    if (conversation && !conversation.title) {
      const title = cut(conversations.history(conversationId).messages[0]!.content.split('\n')[0]!, 60);
      conversations.put({ ...conversation, title, titleSource: 'auto', version: conversation.version + 1 });
    }
  }
  function commit(run: Run, of: NewVersion) {
    delete run.draft;
    const { version, files } = artifacts.commit(run.run, of, now());
    const { artifactId, artifactVersionId, primaryFilePath: entrypoint, contentHash } = version;
    const ids = { artifactId, artifactVersionId };
    for (const file of files) append(run, 'artifact_file_committed', { ...ids, ...file });
    append(run, 'artifact_manifest_committed', { ...ids, entrypoint, files: files.map(file => file.filePath) });
    const facts = { primaryFilePath: entrypoint, contentHash, previewUrl: null };
    append(run, 'artifact_version_committed', { ...ids, ...facts });
  }
  function stop(runId: string) {
    underWay.get(runId)?.cancel?.();
    underWay.delete(runId);
    tell(runId, null);
    followers.delete(runId);
  }

  function write(run: Run, { text, kind, ends }: Extract<Step, { text: string }>) {
    const { runId, assistantMessageId: messageId, lastSeq: afterSeq } = run.run;
    const at = now();
    const last = run.segments.at(-1);
    const open = last && !last.endedAt && last.kind === kind ? last : null;
    const segmentSeq = run.segments.length + 1;
    const segment: Segment = open ?? { segmentSeq, kind, afterSeq, startedAt: at, endedAt: null, content: '' };
    if (!open) run.segments.push(segment);
    const offset = segment.content.length;
    segment.content += text;
    if (ends) segment.endedAt = at;
    run.wroteAt = at;
    const { content: _, ...place } = segment;
    tell(runId, { type: RUN_FRAME_TYPES.textSegment, runId, messageId, ...place, offset, delta: text });
    if (kind === 'answer') tell(runId, { type: RUN_FRAME_TYPES.delta, runId, messageId, delta: text });
  }

  function mark(run: Run, call: Extract<Step, { call: unknown }>['call']) {
    const { length } = replyText(run);
    const callIndex = run.calls.length;
    if (call === 'open') {
      run.calls.push({
        attemptGeneration: 1,
        callIndex,
        state: 'open',
        purpose: null,
        textStart: length,
        textLength: 0,
        toolCalls: null,
      });
    } else {
      const open = run.calls.at(-1)!;
      run.calls[callIndex - 1] = { ...open, state: 'closed', ...call, textLength: length - open.textStart };
    }
    tell(run.run.runId, callFrame(run, run.calls.at(-1)!));
  }

  /** Plays one step, and sees to it that the next one follows. */
  function play(playing: Playing) {
    const { run, steps, answer } = playing;
    const { runId, lastSeq: afterSeq } = run.run;
    playing.answer = undefined;
    const { value: step, done } = steps.next(answer);
    run.played++;
    if (done) end(run, 'run_succeeded');
    else if ('event' in step) {
      if (isTerminal(step.event)) end(run, step.event, step.payload);
      else append(run, step.event, step.payload, step.more);
    } else if ('commits' in step) commit(run, step.commits);
    else if ('attaches' in step) {
      const { attachmentId, name: fileName, mime: mimeType, bytes, binary, detail } = step.attaches;
      const file = {
        conversationId: run.run.conversationId,
        fileName,
        mimeType,
        kind: step.attaches.kind ?? ASSISTANT_MEDIA_OUTPUT_ATTACHMENT_KIND,
      };
      if (detail) run.brought = [...(run.brought ?? []), detail];
      attachments.store(run.userId, file, bytes, { attachmentId, ...(binary && { binary }) });
    } else if ('drafts' in step) tell(runId, grownDraft(run, step.drafts, now()));
    else if ('keeps' in step) artifacts.commit(run.run, step.keeps, now());
    else if ('wait' in step) {
      run.wait = step.wait;
      settle(run);
      tellState(run);
    } else if ('skipped' in step) {
      run.skipped.push({ seq: afterSeq + 1, reason: step.skipped });
      run.run = { ...run.run, lastSeq: afterSeq + 1 };
    } else if ('text' in step) write(run, step);
    else if ('call' in step) mark(run, step.call);
    else if ('kernel' in step) keepKernelRow(run, step.kernel, step.row, now());
    else if ('frame' in step) tell(runId, { type: step.frame, runId, afterSeq, ...step.fields });
    if (!underWay.has(runId)) return;
    keep(run);
    if (step && 'onDevice' in step) {
      playing.isOnDevice = true;
      if (step.desktopStep) tellDesktop(run, step.desktopStep);
      if (step.answers) tellConnector(run, step.answers);
      goOn(playing);
      return;
    }
    schedule(playing, step && 'pauseMs' in step ? step.pauseMs : 1_000 / framesPerSecond);
  }

  function goOn(playing: Playing) {
    const answer = playing.isOnDevice ? playing.reports.shift() : undefined;
    if (!answer) return;
    playing.isOnDevice = false;
    playing.run.answers.push({ ...answer, at: now() });
    playing.answer = answer;
    schedule(playing, 0);
  }

  function schedule(playing: Playing, ms: number) {
    playing.cancel?.();
    const { run } = playing;
    if (run.wait) {
      playing.cancel = clock.after(ANSWER_WITHIN_MS, () => {
        const error = { code: 'user_did_not_answer', message: 'Nobody answered in time.', retryable: true };
        end(run, 'run_timed_out', { error });
      });
    } else if (framesPerSecond > 0) {
      playing.cancel = clock.after(ms, () => play(playing));
    }
  }

  /** Starts the script of a run, or goes on where it was. */
  function begin(run: Run, script: Script) {
    const files = run.asked.attachments.flatMap(
      ({ attachmentId }) => attachments.get(attachmentId, run.userId)?.attachment ?? [],
    );
    const steps = script({ ...turnOf(run, now), files });
    const answers = [...run.answers];
    let answer: Answer | undefined;
    for (let at = 0; at < run.played; at++) {
      const { value } = steps.next(answer);
      answer = value && ('wait' in value || 'onDevice' in value) ? answers.shift() : undefined;
    }
    const playing: Playing = { run, steps, answer, cancel: null, reports: [] };
    underWay.set(run.run.runId, playing);
    schedule(playing, 0);
  }

  for (const { runId, over } of index.all()) {
    const run = over ? undefined : runs.get(runId);
    if (!run) continue;
    const script = SCRIPTS[run.script as ScriptName]?.script;
    const error = { code: 'core_restarted', message: 'Core was restarted.', retryable: true };
    if (script) begin(run, script);
    else end(run, 'run_failed', { error });
  }
  conversations.onDeleted(conversationId => {
    for (const { runId } of index.all().filter(one => one.conversationId === conversationId)) {
      stop(runId);
      runs.delete(runId);
      index.delete(runId);
    }
  });

  return {
    told,
    /** Null also for a run of somebody else. Those that were made up for a conversation have only their reply. */
    get(runId: string, userId: string): Run | null {
      const found = runs.get(runId);
      if (found) return found.userId === userId ? found : null;
      const run = conversations.run(runId, userId);
      return run && madeUpRun(run, userId, conversations.history(run.conversationId));
    },
    keepComponentState(run: Run, state: JsonRecord) {
      const others = run.componentStates?.filter(one => one['componentId'] !== state['componentId']) ?? [];
      run.componentStates = [...others, state];
      settle(run);
    },
    /** The newest runs of somebody, the newest first. */
    of: (userId: string, max = 100): Run[] =>
      index
        .all()
        .filter(one => one.key.startsWith(`${userId} `))
        .slice(-max)
        .reverse()
        .flatMap(one => runs.get(one.runId) ?? []),
    /** Whether anybody has a run of this id. */
    has: (runId: string) => index.get(runId) !== undefined,
    ofKey(userId: string, key: string): Run | null {
      const found = index.all().find(one => one.key === `${userId} ${key}`);
      return (found && runs.get(found.runId)) ?? null;
    },
    /** The runs of a conversation that wait for the user. */
    waitingIn: (conversationId: string) =>
      [...underWay.values()].flatMap(({ run }) => (run.wait && run.run.conversationId === conversationId ? [run] : [])),

    start(asked: CreateRequest, userId: string): Run {
      const { runId, conversationId, clientMessageId, assistantMessageId, idempotencyKey, userText, attachments } =
        asked;
      const { requestedImageModelId: imageModel } = asked;
      const createdAt = now();
      const edited = editedElement(asked, (id, versionId) => artifacts.whole(id, versionId, userId));
      const chosen = nextScript ?? (edited ? 'change' : asked.agentTaskReference ? 'task' : chooseScript(userText));
      nextScript = null;
      const ids = { runId, conversationId, clientMessageId, assistantMessageId };
      const run: Run = {
        run: { ...ids, status: 'queued', createdAt, updatedAt: createdAt, lastSeq: 0 },
        userId,
        asked: {
          idempotencyKey,
          userText,
          attachments,
          ...(typeof imageModel === 'string' && { imageModel }),
          inFolder: typeof bindingIdOf(asked) === 'string',
        },
        ...(edited && { edited }),
        script: typeof chosen === 'string' ? chosen : OWN_SCRIPT,
        played: 0,
        answers: [],
        wait: null,
        events: [],
        skipped: [],
        segments: [],
        calls: [],
        wroteAt: null,
      };
      index.put(runId, { runId, conversationId, key: `${userId} ${idempotencyKey}`, over: false });
      append(run, 'run_created', {});
      conversations.putMessage(conversationId, {
        messageId: clientMessageId,
        runId,
        role: 'user',
        content: userText,
        createdAt,
        ...(attachments.length > 0 && { attachments }),
      });
      begin(run, typeof chosen === 'string' ? SCRIPTS[chosen].script : chosen);
      return run;
    },
    /** False when the run was over before. */
    cancel(run: Run, payload: JsonRecord): boolean {
      if (isOver(run.run)) return false;
      end(run, 'run_cancelled', payload);
      return true;
    },
    /** Whoever should have worked on it did not. */
    fail(runId: string, error: { code: string; message: string }) {
      const run = underWay.get(runId)?.run;
      if (run) end(run, 'run_failed', { error: { ...error, retryable: true } });
    },
    /** Ends the wait of a run. False when it waits for nothing. */
    answer(runId: string, answer: Answer): boolean {
      const playing = underWay.get(runId);
      if (!playing?.run.wait) return false;
      playing.run.wait = null;
      playing.run.answers.push({ ...answer, at: now() });
      playing.answer = answer;
      settle(playing.run);
      tellState(playing.run);
      schedule(playing, 0);
      return true;
    },
    /** Hears each step that a run wants to be done on a desktop. It ends with `reported`. */
    onDesktopStep: (listener: typeof tellDesktop) => void (tellDesktop = listener),
    /** Hears what the person answers to a connector that a run uses. */
    onConnectorAnswer: (listener: typeof tellConnector) => void (tellConnector = listener),
    /** The user's computer has done its part of the run, and says so in these words. */
    reported(runId: string, words: string) {
      const playing = underWay.get(runId);
      if (!playing) return;
      playing.reports.push({ resolution: 'answered', with: words });
      goOn(playing);
    },
    follow(runId: string, hear: Hear): Cancel {
      const all = followers.get(runId) ?? new Set();
      followers.set(runId, all.add(hear));
      return () => void all.delete(hear);
    },

    /** How fast runs go on: as a model writes, or so many frames a second. At 0 they stand still, and a test plays their steps. */
    pace(frames = FRAMES_PER_SECOND) {
      framesPerSecond = frames;
      for (const playing of underWay.values()) schedule(playing, 0);
    },
    /** Plays steps of a run now: so many, or until it is over or waits. */
    play(runId: string, steps = Number.POSITIVE_INFINITY) {
      for (let left = steps; left > 0; left--) {
        const playing = underWay.get(runId);
        if (!playing || playing.run.wait) return;
        play(playing);
      }
    },
    /** The next run plays this, whatever its message says. */
    playNext(script: Script | ScriptName) {
      nextScript = script;
    },
    close() {
      for (const { cancel } of underWay.values()) cancel?.();
      underWay.clear();
    },
  };
}
