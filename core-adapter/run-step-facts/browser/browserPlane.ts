/** The browser that a run uses, why it is that one, and what the user is asked when a login needs their computer. */
import { ID_FORMS } from '../../../core-contracts/ids.ts';
import {
  IN_APP_BROWSER_PLANES,
  type InAppBrowserPlane,
} from '../../../core-contracts/run-step-facts/browser/browserAction.ts';
import {
  ASSISTANT_RUN_BROWSER_BINDING_CARD_KIND,
  ASSISTANT_RUN_BROWSER_CLOUD_BACKENDS,
  ASSISTANT_RUN_BROWSER_DECISION_PATH,
  ASSISTANT_RUN_BROWSER_PLANE_CHOICES,
  ASSISTANT_RUN_BROWSER_PLANE_REASON_CODES,
  ASSISTANT_RUN_BROWSER_PLANE_STEP_ID,
  ASSISTANT_RUN_BROWSER_WEB_APPROVAL_REASONS,
} from '../../../core-contracts/run-step-facts/browser/browserPlane.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import {
  exact,
  list,
  nullable,
  orNull,
  own,
  type Read,
  type Reader,
  record,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, is, like, object, oneOf, text } from '../../../shared/reading/values.ts';
import type { Bilingual } from '../../fact-forms/forms.ts';
import { observation } from '../../fact-forms/observation.ts';

const DEFAULT_DETAILS: Readonly<Record<InAppBrowserPlane, Readonly<Bilingual>>> = {
  in_app: { zh: '使用桌面端的应用内浏览器', en: 'Uses the in-app browser of your desktop' },
  cloud: { zh: '使用云端浏览器', en: 'Uses a browser in the cloud' },
};

const words = to(record({ zh: text(200), en: text(200) }), ({ zh, en }): Bilingual | undefined => {
  const trimmed = { zh: zh.trim(), en: en.trim() };
  return trimmed.zh && trimmed.en ? trimmed : undefined;
});

/** What Core says of one plane alone; beside another plane it says nothing. */
const ofPlane = <T>(plane: InAppBrowserPlane, key: string, read: Reader<T>) =>
  orNull(self(payload => (payload.plane === plane ? read(own(payload, key)) : undefined)));

const webApproval = where(
  exact({ allowed: bool, reason: nullable(oneOf(ASSISTANT_RUN_BROWSER_WEB_APPROVAL_REASONS)) }),
  ({ allowed, reason }) => allowed === (reason === null),
);

const choice = oneOf(ASSISTANT_RUN_BROWSER_PLANE_CHOICES);
const bindingCard = to(
  exact({
    kind: is(ASSISTANT_RUN_BROWSER_BINDING_CARD_KIND),
    options: where(list(choice), options => options.join() === ASSISTANT_RUN_BROWSER_PLANE_CHOICES.join()),
    decisionPath: text(),
  }),
  card => {
    const runId = ASSISTANT_RUN_BROWSER_DECISION_PATH.exec(card.decisionPath)?.[1];
    return runId === undefined ? undefined : { ...card, runId };
  },
);
export type AssistantRunBrowserBindingCard = Read<typeof bindingCard>;

const plane = oneOf(IN_APP_BROWSER_PLANES);
const identity = record({
  stepId: is(ASSISTANT_RUN_BROWSER_PLANE_STEP_ID),
  phase: is('agent'),
  status: is('completed'),
  safeCode: is('run_browser_plane'),
});
const planeFact = to(
  where(object, payload => identity(payload) !== undefined),
  record({
    plane,
    reasonCode: oneOf(ASSISTANT_RUN_BROWSER_PLANE_REASON_CODES),
    detail: self(payload => {
      const of = plane(payload.plane);
      return words(payload.localizedDetail) ?? (of && { ...DEFAULT_DETAILS[of] });
    }),
    cloudBackend: ofPlane('cloud', 'cloudBackend', oneOf(ASSISTANT_RUN_BROWSER_CLOUD_BACKENDS)),
    webApproval: ofPlane('in_app', 'webApproval', webApproval),
    bindingCard: orNull(
      self(payload =>
        // Once Core names a choice, even an open one, the card has had its answer.
        payload.reasonCode === 'login_needs_desktop' && !Object.hasOwn(payload, 'choice')
          ? bindingCard(payload.bindingCard)
          : undefined,
      ),
    ),
    choice: orNull(choice),
  }),
);
export type AssistantRunBrowserPlaneFact = Read<typeof planeFact>;

const runId = where(like(ID_FORMS.runId), id => id !== '.' && id !== '..');
const planeState = to(
  exact({
    ok: is(true),
    runId,
    plane: orNull(planeFact),
    choice: nullable(exact({ choice, decidedAt: like(/^\d{4}-\d{2}-\d{2}T/), runId })),
  }),
  ({ ok: _, ...state }) => state,
);
export type BrowserPlaneState = Read<typeof planeState>;

export const readAssistantRunBrowserPlanePayload = orNull(planeFact);

export const parseAssistantRunBrowserPlaneEvent = observation({
  stepIds: [ASSISTANT_RUN_BROWSER_PLANE_STEP_ID],
  payload: planeFact,
  result: 'same',
});

/** Where the plane of a run is read and the user's choice is sent, for the path that a card names or for a run's id. */
export function browserPlaneBffPath(decisionPathOrRunId: unknown): string | null {
  if (typeof decisionPathOrRunId !== 'string') return null;
  const [, named] = ASSISTANT_RUN_BROWSER_DECISION_PATH.exec(decisionPathOrRunId) ?? [];
  return runRoutes.browserPlane.pathOrNull({ runId: named ?? decisionPathOrRunId });
}

export const readBrowserPlaneStateResponse = orNull(planeState);
