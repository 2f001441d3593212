/** Reads how what a run produced will be previewed, and carries the user's decision about it. */
import {
  ASSISTANT_RUN_PREVIEW_SERVICE_CONSENT,
  ASSISTANT_RUN_PREVIEW_SERVICE_DECISION_PATH,
  ASSISTANT_RUN_PREVIEW_SERVICE_DIRECT_REASONS,
  ASSISTANT_RUN_PREVIEW_SERVICE_KINDS,
  ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_KEYS,
  ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID,
  ASSISTANT_RUN_PREVIEW_SERVICE_OPEN_ISSUES,
  ASSISTANT_RUN_PREVIEW_SERVICE_OUTCOMES,
  ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_KEYS,
  ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID,
  ASSISTANT_RUN_PREVIEW_SERVICE_RECORD_OUTCOMES,
  ASSISTANT_RUN_PREVIEW_SERVICE_RUNTIME_REASONS,
  ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_ENTRIES,
  ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_REASONS,
  ASSISTANT_RUN_PREVIEW_SERVICE_VERIFICATION,
} from '../../core-contracts/run-step-facts/previewService.ts';
import {
  defaulted,
  exact,
  from,
  isRecord,
  type JsonRecord,
  list,
  or,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  self,
  to,
  where,
} from '../../shared/reading/read.ts';
import { bool, count, cut, int, is, like, oneOf, text } from '../../shared/reading/values.ts';
import { bilingual, keptKeys, ofStep, orNone, safeCode, tolerant } from '../fact-forms/forms.ts';

export * from '../../core-contracts/run-step-facts/previewService.ts';

const DETAIL_CHARS = 400;

const attempts = record({ starts: or(count, 0), failures: or(count, 0) });
const history: Reader<Read<typeof attempts>> = value => attempts(isRecord(value) ? value : {});

const kind = oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_KINDS);
const command = like(/^[^\u0000-\u001f]{1,300}$/);
const nextAction = to(
  record({ kind: is('start_preview'), command, mode: kind, title: orNull(text(undefined, 0)) }),
  action => ({ ...action, title: action.title === null ? null : cut(action.title, 120) }),
);
const decisionPath = to(record({ path: text() }), ({ path }) =>
  ASSISTANT_RUN_PREVIEW_SERVICE_DECISION_PATH.accepts(path, 'POST') ? path : undefined,
);
const reasons = (words: readonly string[]) =>
  where(list(oneOf(words), 6, 1), given => new Set(given).size === given.length);
const runtimeReasons = reasons(ASSISTANT_RUN_PREVIEW_SERVICE_RUNTIME_REASONS);
const staticReasons = reasons(ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_REASONS);

const proposed = where(
  record({
    kind,
    reasons: self(it => (it.kind === 'dev_server' ? runtimeReasons : staticReasons)(it.reasons)),
    reason: text(),
    consent: oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_CONSENT),
    outcome: oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_OUTCOMES),
    verification: oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_VERIFICATION),
    failureCode: orNone(safeCode),
    decisionPath: orNull(from('decision', decisionPath)),
    command: orNull(command),
    port: orNull(int(1_024, 65_535)),
    // Nothing is offered to start but the command that is shown.
    nextAction: orNull(
      self(it => {
        const action = nextAction(it.nextAction);
        return action?.command === it.command && action?.mode === it.kind ? action : undefined;
      }),
    ),
    history: to(history, ({ starts, failures }) => ({ starts, failures: Math.min(starts, failures) })),
    localizedDetail: orNull(bilingual(DETAIL_CHARS)),
  }),
  ({ reasons, reason, consent, outcome, verification, failureCode, decisionPath }) => {
    const asks = consent === 'required';
    return (
      reason === reasons[0] &&
      asks === (outcome === 'awaiting_user') &&
      asks === (decisionPath !== null) &&
      (!asks || verification === 'not_run') &&
      (failureCode !== null) === (outcome === 'failed')
    );
  },
);
export type AssistantRunPreviewServiceProposed = Read<typeof proposed>;

const state = oneOf(['passed', 'failed']);
const openCheck = to(
  record({
    method: is('structural'),
    state,
    issues: readable(oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_OPEN_ISSUES)),
    missingLocalRefs: or(count, 0),
  }),
  ({ method: _, ...check }) => ((check.state === 'failed') === check.issues.length > 0 ? check : undefined),
);
const happened = int(0, 100_000);
const fileOpen = to(
  exact({
    method: is('headless_file_open_v1'),
    state,
    loaded: bool,
    consoleErrors: happened,
    failedRequests: happened,
    blockedRequests: happened,
    outsideRootRequests: happened,
  }),
  ({ method: _, ...check }) => check,
);
const notNeeded = record({
  reason: oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_DIRECT_REASONS),
  entry: oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_STATIC_ENTRIES),
  openCheck,
  fileOpen: defaulted<Read<typeof fileOpen> | null>(fileOpen, () => null),
  localizedDetail: orNull(bilingual(DETAIL_CHARS)),
});
export type AssistantRunPreviewServiceNotNeeded = Read<typeof notNeeded>;

const decided = record({
  decision: oneOf(['start', 'skip', 'auto_start']),
  outcome: oneOf(ASSISTANT_RUN_PREVIEW_SERVICE_RECORD_OUTCOMES),
  failureCode: orNull(safeCode),
  source: oneOf(['user', 'remembered_consent']),
  updatedAt: text(undefined, 0),
});
const response = record({ record: orNull(decided), consentRemembered: bool, history });
export type AssistantRunPreviewServiceResponse = Read<typeof response>;

export const isAssistantRunPreviewServiceStepId = (value: unknown): boolean =>
  value === ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID ||
  value === ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID;

export const readAssistantRunPreviewServiceProposed = tolerant(
  ofStep(ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID, proposed),
);
export const readAssistantRunPreviewServiceNotNeeded = tolerant(
  ofStep(ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID, notNeeded),
);
/** What happened when the file was opened in a hidden view. */
export const readAssistantRunPreviewServiceFileOpen = tolerant(fileOpen);

/** What a run's state keeps of a fact that reads: Core's own values, not the read ones. */
export function keptAssistantRunPreviewServicePayload(payload: unknown): JsonRecord | null {
  if (!isRecord(payload)) return null;
  if (readAssistantRunPreviewServiceProposed(payload)) {
    return keptKeys(payload, ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_KEYS);
  }
  return readAssistantRunPreviewServiceNotNeeded(payload)
    ? keptKeys(payload, ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_KEYS)
    : null;
}

/** How this device's attempt to start the service ended. */
export interface PreviewServiceStart {
  state: 'started' | 'failed';
  failureCode?: string | null;
}
export type AssistantRunPreviewServiceDecision =
  | { decision: 'skip' }
  | { decision: 'start'; outcome?: { state: 'started' } | { state: 'failed'; failureCode: string } };

/** What is posted when the user starts or skips the service. A failed start always has a code. */
export function buildAssistantRunPreviewServiceDecision(
  decision: 'start' | 'skip',
  outcome?: PreviewServiceStart | null,
): AssistantRunPreviewServiceDecision | null {
  if (decision === 'skip') return outcome ? null : { decision };
  if (!outcome) return { decision: 'start' };
  if (outcome.state === 'started') return { decision: 'start', outcome: { state: 'started' } };
  return {
    decision: 'start',
    outcome: { state: 'failed', failureCode: safeCode(outcome.failureCode) ?? 'preview_not_started' },
  };
}

export const readAssistantRunPreviewServiceResponse = (value: unknown): AssistantRunPreviewServiceResponse | null =>
  isRecord(value) && value.ok === true ? (response(value) ?? null) : null;
