/** The pages on which a reply rests, with the numbers that it may name them by. */
import { readAssistantRunChatTool } from '../../../core-adapter/conversation-facts/progress/chatToolSteps.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { summarizeAssistantRunResearch } from '../../../core-adapter/run-step-facts/researchFacts.ts';
import { summarizeAssistantRunToolSteps } from '../../../core-adapter/run-step-facts/toolActivity.ts';

type Events = readonly AssistantRunEvent[];

export interface Source {
  number: number;
  href: string;
  title: string | null;
  /** What the reply relies on there. */
  quote: string | null;
}

const cited = (runId: string, events: Events): Source[] =>
  (summarizeAssistantRunResearch(runId, events)?.synthesize?.citations ?? []).map(({ url, title, quote }, at) => ({
    number: at + 1,
    href: url,
    title: title || null,
    quote: quote || null,
  }));

function searched(events: Events): Source[] {
  const found = events.flatMap(({ payload }) => readAssistantRunChatTool(payload)?.sources ?? []);
  const pages = [...new Map(found.map(page => [page.url, page])).values()];
  // Each search counts from 1 again.
  const isOneSearch = new Set(pages.map(({ index }) => index)).size === pages.length;
  return pages.map(({ index, url, title }, at) => ({
    number: isOneSearch ? index : at + 1,
    href: url,
    title,
    quote: null,
  }));
}

function read(runId: string, events: Events): Source[] {
  const pages = summarizeAssistantRunToolSteps(runId, events).flatMap(({ web, status }) =>
    web && status === 'completed' ? [[web.page?.finalUrl ?? web.url, web.page?.title ?? null] as const] : [],
  );
  return [...new Map(pages)].map(([href, title], at) => ({ number: at + 1, href, title, quote: null }));
}

/** What the reply cites; else what its searches found, or the pages that were read for it. */
export function sourcesOf(runId: string, events: Events): Source[] {
  for (const sources of [cited(runId, events), searched(events)]) if (sources.length > 0) return sources;
  return read(runId, events);
}
