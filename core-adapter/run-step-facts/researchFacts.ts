/**
 * A web research: the pages that were planned and read, and what the answer cites of them. Such a run has the route of a
 * web search, so these steps are all that tells it apart.
 */
import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import {
  ASSISTANT_RESEARCH_CITATION_ID,
  ASSISTANT_RESEARCH_LIMITS,
  ASSISTANT_RUN_RESEARCH_STEP_IDS,
  ASSISTANT_RUN_RESEARCH_STEP_STATUSES,
  type AssistantRunResearchStepId,
} from '../../core-contracts/run-step-facts/research.ts';
import {
  isRecord,
  type JsonRecord,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  record,
  self,
  to,
  variants,
  where,
} from '../../shared/reading/read.ts';
import { code, int, is, like, microUsd, oneOf, text } from '../../shared/reading/values.ts';
import { assistantResearchPublicUrl } from '../conversation-facts/context/runProgressFacts.ts';
import { among, httpStatus, items } from '../fact-forms/forms.ts';
import { observation } from '../fact-forms/observation.ts';
import { browserTaskId, unlessNull } from '../fact-forms/stepIds.ts';
import { stepRows } from '../fact-forms/stepRows.ts';

const limits = ASSISTANT_RESEARCH_LIMITS;
const url = unlessNull(assistantResearchPublicUrl);
/** Core puts the address in place of a missing title, and the card shows the domain for an empty one. */
const title = or(text(limits.title, 0), '');
const instant = where(text(40, 20), value => !Number.isNaN(Date.parse(value)));

const citation = record({
  citationId: like(ASSISTANT_RESEARCH_CITATION_ID),
  url,
  title,
  quote: or(text(limits.quote, 0), ''),
  fetchedAt: orNull(instant),
  browserTaskId: orNull(browserTaskId),
});
export type AssistantResearchCitation = Read<typeof citation>;

/** Addresses that differ only in their fragment, their last slash or their letter case are one page. */
function urlKey(address: string): string {
  const parsed = URL.parse(address);
  if (!parsed) return address;
  parsed.hash = '';
  return parsed.href.replace(/\/$/, '').toLowerCase();
}

/** The citations in Core's order, the first of each id and of each page. */
export function dedupeAssistantResearchCitations<
  Citation extends Pick<AssistantResearchCitation, 'citationId' | 'url'>,
>(citations: readonly Citation[]): Citation[] {
  const ids = new Set<string>();
  const pages = new Set<string>();
  return citations.filter(({ citationId, url }) => {
    const page = urlKey(url);
    if (ids.has(citationId) || pages.has(page)) return false;
    ids.add(citationId);
    pages.add(page);
    return true;
  });
}

const step = <const Id extends AssistantRunResearchStepId>(stepId: Id) => ({
  stepId: is(stepId),
  status: oneOf(ASSISTANT_RUN_RESEARCH_STEP_STATUSES[stepId]),
  attemptGeneration: orNull(int(1)),
});
const ofSource = <T>(key: string, read: Reader<T>) =>
  orNull(self(({ source }) => (isRecord(source) ? read(own(source, key)) : undefined)));

const steps = variants('stepId', {
  'research.plan': record({
    ...step('research.plan'),
    maxPages: orNull(int(1, limits.pages)),
    candidates: items(record({ url, title }), { look: limits.candidates }),
    selectedCount: orNull(int(0, limits.pages)),
  }),
  'research.read': record({
    ...step('research.read'),
    order: orNull(int(0, limits.pageOrder)),
    url: ofSource('url', url),
    title: ofSource(
      'title',
      to(text(limits.title), sent => sent.trim() || undefined),
    ),
    fetchedAt: ofSource('fetchedAt', instant),
    httpStatus: ofSource('httpStatus', httpStatus),
    engine: ofSource('engine', oneOf(['browser', 'http'])),
    textChars: ofSource('textChars', int(0, limits.textChars)),
    failureCode: orNull(code(160)),
    costMicroUsd: orNull(microUsd),
    browserTaskId: orNull(browserTaskId),
  }),
  'research.synthesize': record({
    ...step('research.synthesize'),
    sourceCount: orNull(int(0, limits.citations)),
    citations: to(items(citation, { look: limits.citations }), dedupeAssistantResearchCitations),
  }),
});
export type AssistantRunResearchStep = Read<typeof steps>;
type StepOf<Id extends AssistantRunResearchStepId> = Extract<AssistantRunResearchStep, { stepId: Id }>;

export const isAssistantRunResearchStepId = among(ASSISTANT_RUN_RESEARCH_STEP_IDS);

export const readAssistantRunResearchStep = (payload: unknown): AssistantRunResearchStep | null =>
  (isRecord(payload) && payload.phase === 'research' && steps(payload)) || null;

export const parseAssistantRunResearchEvent = observation({
  stepIds: ASSISTANT_RUN_RESEARCH_STEP_IDS,
  payload: unlessNull(readAssistantRunResearchStep),
  result: 'same',
});

/** The record without a browser task that cannot be one; the very same record when there is none to remove. */
function withoutInvalidTask(holder: JsonRecord): JsonRecord {
  if (!Object.hasOwn(holder, 'browserTaskId') || browserTaskId(holder.browserTaskId) !== undefined) return holder;
  const { browserTaskId: _, ...rest } = holder;
  return rest;
}

/** Takes off a research step the browser tasks that cannot be one; `dropped` says how many. */
export function dropInvalidResearchBrowserTaskIds<Event>(event: Event): { event: Event; dropped: number } {
  const unchanged = { event, dropped: 0 };
  if (!isRecord(event) || event.type !== PROGRESS_STEP_EVENT || !isRecord(event.payload)) return unchanged;
  const { payload } = event;
  const stepId = own(payload, 'stepId');
  if (stepId === 'research.read') {
    const rest = withoutInvalidTask(payload);
    return rest === payload ? unchanged : { event: { ...event, payload: rest }, dropped: 1 };
  }
  const sent = own(payload, 'citations');
  if (stepId !== 'research.synthesize' || !Array.isArray(sent)) return unchanged;
  const citations = sent.map(entry => (isRecord(entry) ? withoutInvalidTask(entry) : entry));
  const dropped = citations.filter((entry, at) => entry !== sent[at]).length;
  return dropped === 0 ? unchanged : { event: { ...event, payload: { ...payload, citations } }, dropped };
}

export interface AssistantRunResearchSummary {
  plan: (Pick<StepOf<'research.plan'>, 'status' | 'maxPages' | 'selectedCount'> & { candidateCount: number }) | null;
  /** The pages in their order, each as it was last reported. */
  reads: Omit<StepOf<'research.read'>, 'stepId' | 'attemptGeneration'>[];
  readCompleted: number;
  readFailed: number;
  synthesize: Pick<StepOf<'research.synthesize'>, 'status' | 'sourceCount' | 'citations'> | null;
  costMicroUsd: number | null;
}

/** The research of a run from its events, in any order; null when the run did none. */
export function summarizeAssistantRunResearch(
  runId: string | null,
  events: readonly unknown[],
): AssistantRunResearchSummary | null {
  const rows = stepRows(events, { runId, read: readAssistantRunResearchStep });
  if (rows.length === 0) return null;
  // A run that is resumed reports all of its steps again.
  const attempt = Math.max(0, ...rows.map(({ view }) => view.attemptGeneration ?? 0));
  let plan: AssistantRunResearchSummary['plan'] = null;
  let synthesize: AssistantRunResearchSummary['synthesize'] = null;
  const pages = new Map<string, AssistantRunResearchSummary['reads'][number]>();
  for (const { view, index } of rows) {
    if ((view.attemptGeneration ?? 0) !== attempt) continue;
    if (view.stepId === 'research.plan') {
      const { status, maxPages, candidates, selectedCount } = view;
      plan = { status, maxPages, candidateCount: candidates.length, selectedCount };
    } else if (view.stepId === 'research.read') {
      const { stepId: _, attemptGeneration: __, ...page } = view;
      pages.set(page.order === null ? `index:${index}` : `order:${page.order}`, page);
    } else if (view.status !== 'started' || synthesize?.status !== 'completed') {
      const { status, sourceCount, citations } = view;
      synthesize = { status, sourceCount, citations };
    }
  }
  const reads = [...pages.values()].sort((a, b) => (a.order ?? 0) - (b.order ?? 0));
  const costs = reads.map(page => page.costMicroUsd).filter(cost => cost !== null);
  return {
    plan,
    reads,
    readCompleted: reads.filter(({ status }) => status === 'completed').length,
    readFailed: reads.filter(({ status }) => status === 'failed').length,
    synthesize,
    costMicroUsd: costs.length > 0 ? costs.reduce((sum, cost) => sum + cost, 0) : null,
  };
}
