/** A research is one line, which opens to the pages that were read. */

import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import {
  type AssistantRunResearchSummary,
  isAssistantRunResearchStepId,
  summarizeAssistantRunResearch,
} from '../../../core-adapter/run-step-facts/researchFacts.ts';
import { own } from '../../../shared/reading/read.ts';
import { type ChatWords, type LineDetail, type Speech, siteOf, type WorkEntry, workEntry } from '../state/lines.ts';

function pageDetails({ status, url, title }: AssistantRunResearchSummary['reads'][number], t: ChatWords): LineDetail[] {
  if (!url) return [];
  if (status === 'failed') return [{ type: 'text', text: t.pageNotRead(title ?? siteOf(url)) }];
  return [{ type: 'link', href: url, text: title ?? siteOf(url) }];
}

export function researchEntries(
  runId: string,
  events: readonly AssistantRunEvent[],
  isOver: boolean,
  { t }: Speech,
): WorkEntry[] {
  const research = summarizeAssistantRunResearch(runId, events);
  if (!research) return [];
  const { reads, readCompleted, synthesize } = research;
  const steps = events.filter(({ payload }) => isAssistantRunResearchStepId(own(payload, 'stepId')));
  const isDone = isOver || synthesize?.status === 'completed';
  const current = reads.findLast(({ status }) => status === 'started');
  return [
    workEntry({
      key: 'research',
      kind: 'observe',
      status: isDone ? 'done' : 'running',
      seq: steps[0]?.seq ?? null,
      startedAtMs: Date.parse(steps[0]?.createdAt ?? ''),
      endedAtMs: isDone ? Date.parse(steps.at(-1)?.createdAt ?? '') : null,
      view: {
        type: 'line',
        icon: 'web',
        title: isDone || readCompleted > 0 ? t.pagesRead(readCompleted) : t.pagesSought,
        about: isDone ? undefined : (current?.title ?? undefined),
        details: reads.flatMap(page => pageDetails(page, t)),
      },
    }),
  ];
}
