/** An answer that needs a program to be looked at, and what the person says of that. */
import {
  ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID,
  ASSISTANT_RUN_PREVIEW_SERVICE_RUNTIME_REASONS,
} from '../../../core-contracts/run-step-facts/previewService.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';
import { opening, reply, type Script, step } from './script.ts';

const COMMAND = 'node server.mjs';

export const servedScript: Script = function* (turn) {
  yield* opening(turn);
  if (!turn.inFolder) {
    const nowhere = turn.chinese
      ? '这个对话没有可以放置页面的文件夹。请先在“项目”里添加一个，再到它的对话里试试。'
      : 'This chat has no folder for the page. Add one under Projects, and write this in a chat there.';
    return yield* reply(nowhere);
  }
  const [reason] = ASSISTANT_RUN_PREVIEW_SERVICE_RUNTIME_REASONS;
  yield step(ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID, 'tool', 'completed', {
    kind: 'dev_server',
    reasons: [reason],
    reason,
    consent: 'required',
    outcome: 'awaiting_user',
    verification: 'not_run',
    command: COMMAND,
    history: { starts: 0, failures: 0 },
    decision: { path: runRoutes.previewService.path({ runId: turn.runId }) },
  });
  yield* reply(turn.chinese ? '页面写好了，它有自己的服务。' : 'The page is done. It comes with its own server.');
};

interface Consent {
  consentId: string;
  command: string;
}

export function previewServiceHandlers({ accounts, clock, deviceTasks, records, runs }: Core) {
  const decided = records.listed<JsonRecord>('preview-decisions');
  const consents = records.listed<Consent[]>('preview-consents');
  const bindingOf = (runId: string) => deviceTasks.ofRun(runId)?.arguments['workspaceBindingId'];
  const told = (runId: string) => {
    const bindingId = bindingOf(runId);
    const consentRemembered = typeof bindingId === 'string' && (consents.get(bindingId)?.length ?? 0) > 0;
    return ok({ record: decided.get(runId) ?? null, consentRemembered, history: { starts: 0, failures: 0 } });
  };
  const isOwn = (runId: string, userId: string) => runs.get(runId, userId) != null;
  const ofRun = serve(runRoutes, accounts.signedIn, {
    previewService: {
      GET: ({ account, values: { runId } }) => (isOwn(runId, account.userId) ? told(runId) : notFound('run')),
      POST({ account, values: { runId }, body }) {
        if (!isOwn(runId, account.userId)) return notFound('run');
        const { decision, outcome } = body;
        const isSkipped = decision === 'skip';
        if (!isSkipped && decision !== 'start') return refuse(400, 'preview_decision_invalid', 'This is no decision.');
        const state = isSkipped ? 'skipped' : String(isRecord(outcome) ? own(outcome, 'state') : 'pending');
        const updatedAt = new Date(clock.now()).toISOString();
        const failureCode = isRecord(outcome) ? (own(outcome, 'failureCode') ?? null) : null;
        decided.put(runId, { decision, outcome: state, failureCode, source: 'user', updatedAt });
        const bindingId = bindingOf(runId);
        if (state === 'started' && typeof bindingId === 'string') {
          consents.put(bindingId, [{ consentId: hex('preview_consent'), command: COMMAND }]);
        }
        return told(runId);
      },
    },
  });
  const ofFolders = serve(localRunnerRoutes, accounts.signedIn, {
    previewConsents: ({ values: { bindingId } }) => ok({ consents: consents.get(bindingId) ?? [] }),
    previewConsent({ values: { bindingId, consentId } }) {
      const held = consents.get(bindingId) ?? [];
      consents.put(
        bindingId,
        held.filter(one => one.consentId !== consentId),
      );
      return ok({});
    },
  });
  return [...ofRun, ...ofFolders];
}
