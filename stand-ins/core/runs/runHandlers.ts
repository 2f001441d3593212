import type { IncomingHttpHeaders } from 'node:http';
import { ASSISTANT_RUN_EVENTS_PAGE_SIZE } from '../../../core-contracts/assistant-run/values.ts';
import {
  ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS,
  ASSISTANT_RUN_TEXT_SEGMENT_LIMITS,
} from '../../../core-contracts/conversation-facts/textSegments.ts';
import { CLIENT_CONTRACT, CLIENT_CONTRACT_HEADER } from '../../../core-contracts/headers.ts';
import { personalTaskRoutes } from '../../../core-contracts/knowledge/agentRoutes.ts';
import {
  ASSISTANT_RUN_BROWSER_PLANE_CHOICES,
  ASSISTANT_RUN_BROWSER_PLANE_STEP_ID,
} from '../../../core-contracts/run-step-facts/browser/browserPlane.ts';
import { runGatewayRoutes, runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { RUN_CANCEL_CATEGORIES, RUN_CANCEL_SOURCE } from '../../../core-contracts/run-stream/values.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { writeNote } from '../knowledge/vaults.ts';
import { askConnector } from '../mcp/askInChat.ts';
import { planInProject } from '../projects/projectCommands.ts';
import { browseOnDevice, dispatchToDevice, lookOnDevice, typeOnDevice } from '../runner/agentRuns.ts';
import { type AskedByUser, header } from '../server/accounts.ts';
import { notFound, ok, type Reply, refuse, serve } from '../server/handlers.ts';
import { writeFromPhone } from '../tasks/phone.ts';
import { type CreateRequest, readCreateRequest, refuseOrigin } from './createRequest.ts';
import { folderRequestsOf } from './endingScripts.ts';
import { createRunEvidence } from './evidence.ts';
import { kernelProvenance, kernelReadPlane } from './kernelRecords.ts';
import { isOver, type Run, type Segment, turnOf } from './run.ts';
import { runStream, wishes } from './runStream.ts';
import { refusalOf } from './scripts.ts';

export function runHandlers(core: Core) {
  const {
    accounts,
    artifacts,
    attachments,
    clock,
    conversations,
    devices,
    folderRequests,
    memories,
    namedAgents,
    runs,
  } = core;
  type Asked = AskedByUser & { values: { runId: string } };
  const ofRun =
    <Q extends Asked>(answer: (run: Run, request: Q) => Reply) =>
    (request: Q) => {
      const run = runs.get(request.values.runId, request.account.userId);
      return run ? answer(run, request) : notFound('run');
    };

  function read(run: Run, headers: IncomingHttpHeaders) {
    const summaries = wishes(headers, 'thinkingSummary') && isOver(run.run) ? thinkingSummaries(run) : [];
    return { ...runs.told(run), ...(summaries.length > 0 && { thinkingSummaries: summaries }) };
  }

  const evidence = createRunEvidence(core.controlSteps);
  function create({ account, body, session }: Omit<AskedByUser, 'values'>) {
    const asked = readCreateRequest(body);
    if (!asked) return refuse(400, 'assistant_run_request_invalid', 'This is no request for a run.');
    const { userId } = account;
    const { conversationId, runId, idempotencyKey, userText } = asked;

    const earlier = runs.ofKey(userId, idempotencyKey);
    if (earlier) {
      const same = earlier.run.conversationId === conversationId && earlier.asked.userText === userText;
      return same
        ? ok({ run: runs.told(earlier), events: earlier.events })
        : refuse(409, 'assistant_run_idempotency_conflict', 'This key belongs to another message.');
    }
    if (runs.has(runId)) return refuse(409, 'assistant_run_unique_conflict', 'This run exists already.');
    if (!asked.attachments.every(one => attachments.holds(one, userId))) {
      return refuse(404, 'assistant_attachment_not_found', 'An attachment of this message is unknown.');
    }
    const refused = refuseOrigin(devices, account, asked) ?? refusalOf(userText, account, clock.now());
    if (refused) return refused;
    if (!conversations.create({ conversationId, userId })) {
      return refuse(403, 'assistant_conversation_forbidden', 'This conversation belongs to somebody else.');
    }

    // What the user writes while a run waits for them is for that run, too.
    for (const { run } of runs.waitingIn(conversationId)) {
      runs.answer(run.runId, { resolution: 'answered', with: userText });
    }
    const run = runs.start(asked, userId);
    if (run.script === 'browse') browseOnDevice(core, asked, userId);
    else if (run.script === 'terminal') typeOnDevice(core, asked, userId);
    else if (run.script === 'page') lookOnDevice(core, asked, userId);
    else if (run.script === 'connector') askConnector(core, asked, userId);
    else if (run.script === 'phone') writeFromPhone(core, asked, userId);
    else if (run.script === 'note') writeNote(core, asked, userId);
    else if (run.script === 'plan') {
      const isPlanned = planInProject(core, asked, { account, productForm: session.productForm });
      runs.reported(run.run.runId, isPlanned ? 'planned' : '');
    } else if (run.script === 'folder') {
      const items = folderRequestsOf(turnOf(run, () => ''));
      folderRequests.put(userId, { items });
    } else dispatchToDevice(core, asked, run.script);
    return ok({ run: runs.told(run), events: run.events, ...(asked.intent ? { intent: made(asked, userId) } : {}) });
  }
  /** What the message asked for by a template. */
  function made({ intent, conversationId, userText }: CreateRequest, userId: string): JsonRecord {
    const receipt: JsonRecord = { ...(intent as JsonRecord), source: 'system' };
    if (receipt['action'] !== 'remember') return receipt;
    const content = userText.replace(/^Remember for me: */, '');
    const agent = namedAgents.all().find(one => one.userId === userId && one.conversationId === conversationId);
    const memory = memories.add({ userId, conversationId, content, ...(agent && { veskId: agent.id }) });
    return { ...receipt, memoryId: memory.id };
  }
  const served = serve(runRoutes, accounts.signedIn, {
    create,

    get: ofRun((run, { headers }) => ok({ run: read(run, headers) })),

    cancel: ofRun((run, { body }) => {
      const { source, cancelSource } = body;
      const isSource = source === undefined || RUN_CANCEL_SOURCE.test(String(source));
      const isCategory = cancelSource === undefined || RUN_CANCEL_CATEGORIES.some(one => one === cancelSource);
      if (!isSource || !isCategory) return refuse(400, 'run_cancel_invalid', 'The source of the stop is malformed.');
      const { length } = run.events;
      const cancelled = runs.cancel(run, { ...(source ? { source } : {}), ...(cancelSource ? { cancelSource } : {}) });
      const events = run.events.slice(cancelled ? length : -1);
      return ok({ run: runs.told(run), events, ...(cancelled ? { cancelled } : { terminalAlready: true }) });
    }),

    events: ofRun((run, request) => {
      const afterSeq = Number(request.values.afterSeq ?? 0);
      const events = run.events.filter(one => one.seq > afterSeq).slice(0, ASSISTANT_RUN_EVENTS_PAGE_SIZE);
      const isLast = events.at(-1) === run.events.at(-1);
      const skipped = namesSkipped(header(request, CLIENT_CONTRACT_HEADER))
        ? run.skipped.filter(({ seq }) => seq > afterSeq && (isLast || seq < events.at(-1)!.seq))
        : [];
      return ok({ run: read(run, request.headers), events, ...(skipped.length > 0 && { skippedEvents: skipped }) });
    }),

    stream: ofRun((run, { values, headers, gone }) =>
      runStream({ run, afterSeq: Number(values.afterSeq ?? 0), runs, clock, headers, gone }),
    ),

    textSegments: ofRun(({ run, segments }, { values }) => {
      const { runId } = run;
      const terminal = isOver(run);
      if (values.after === undefined && values.limit === undefined) {
        const first = segments.slice(0, ASSISTANT_RUN_TEXT_SEGMENT_LIMITS.segments);
        return ok({ runId, segments: first.map(toldSegment), terminal });
      }
      const { pageSize } = ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS;
      const after = Number(values.after ?? 0);
      const limit = Math.min(Number(values.limit ?? pageSize), pageSize);
      const page = segments.slice(after, after + limit);
      const nextAfter = segments.length > after + limit ? page.at(-1)!.segmentSeq : null;
      return ok({ runId, segments: page.map(toldSegment), terminal, nextAfter });
    }),

    evidence: ofRun((run, { values }) => evidence.image(run, values.evidenceRef)),
    evidenceList: {
      GET: ofRun(run => evidence.list(run)),
      DELETE: ofRun(run => evidence.clear(run, new Date(clock.now()).toISOString())),
    },
    mediaGeneration: ofRun(({ run }) => ok({ runId: run.runId, jobs: [] })),
    kernelProvenance: ofRun(run => ok(kernelProvenance(run))),
    kernelToolCalls: ofRun(run => ok(kernelReadPlane(run))),

    browserPlane: {
      GET: ofRun(run => ok(browserPlane(run))),
      POST: ofRun((run, { body }) => {
        const choice = choiceOf(body['choice']);
        if (!choice) return refuse(400, 'browser_plane_choice_invalid', 'This is no choice.');
        if (!runs.answer(run.run.runId, { resolution: 'answered', with: choice })) {
          return refuse(409, 'browser_plane_not_waiting', 'The run does not wait for a choice.');
        }
        return ok(browserPlane(run));
      }),
    },
  });
  const gateway = serve(runGatewayRoutes, accounts.signedIn, {
    artifacts: ofRun(({ run }) => ok({ artifacts: artifacts.ofRun(run) })),
  });
  const asTasks = serve(personalTaskRoutes, accounts.signedIn, {
    create(request) {
      const { agentId, execution } = request.body;
      const answer = create({ ...request, body: execution as JsonRecord });
      return answer.status === 200 ? core.personalTasks.keep(request.account, String(agentId), answer) : answer;
    },
  });
  return [...served, ...asTasks, ...gateway];
}

function namesSkipped(declared: string | null) {
  const numbers = (contract: string) => contract.slice(1).split('.').map(Number);
  const [major = 0, minor = 0, patch = 0] = numbers(declared ?? '');
  const [wantedMajor = 0, wantedMinor = 0, wantedPatch = 0] = numbers(CLIENT_CONTRACT);
  return (major - wantedMajor || minor - wantedMinor || patch - wantedPatch) >= 0;
}

const toldSegment = (segment: Segment) => ({
  ...segment,
  contentBytes: Buffer.byteLength(segment.content),
  ...(segment.kind === 'thinking' && { summary: { text: segment.content.slice(0, 200), source: 'extract' } }),
});

const thinkingSummaries = ({ segments }: Run) =>
  segments
    .filter(one => one.kind === 'thinking')
    .map(({ content, startedAt, endedAt }, blockIndex) => ({
      blockIndex,
      callIndex: 0,
      attemptGeneration: 1,
      text: content.slice(0, 1_200),
      source: 'extract',
      chars: content.length,
      truncated: content.length > 1_200,
      redacted: false,
      durationMs: endedAt ? Date.parse(endedAt) - Date.parse(startedAt) : null,
    }));

const choiceOf = (value: unknown) => ASSISTANT_RUN_BROWSER_PLANE_CHOICES.find(one => one === value);

function browserPlane({ run: { runId }, events, answers }: Run) {
  const plane = events.findLast(({ payload }) => payload['stepId'] === ASSISTANT_RUN_BROWSER_PLANE_STEP_ID);
  const decided = answers.find(one => choiceOf(one.with));
  const choice = decided ? { choice: choiceOf(decided.with), decidedAt: decided.at, runId } : null;
  return { runId, plane: plane?.payload ?? null, choice };
}
