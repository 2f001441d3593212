/** What the finished steps of a run should tell and don't. */
import {
  type ExpectedFact,
  missingTimelineFacts,
} from '../../core-adapter/conversation-facts/timeline/timelineCapabilities.ts';
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';

const KINDS: readonly [steps: RegExp, kind: string, within: string][] = [
  [/^tool\.(?:project\.run_command|sandbox\.run_check)$/, 'command', 'command'],
  [/^tool\.project\.(?:read|write)_file$/, 'file', 'file'],
  [/^tool\.app\.observe/, 'observe', 'app'],
  [/^agent\.step\.completed$/, 'step', 'step'],
  [/^tool\.web\.read_public$/, 'browse', 'web'],
];

export function missingFactsOf(
  events: readonly AssistantRunEvent[],
): { at: string; missing: readonly ExpectedFact[] }[] {
  return events.flatMap(({ payload, seq }) => {
    const stepId = String(own(payload, 'stepId') ?? '');
    const found = KINDS.find(([steps]) => steps.test(stepId));
    if (!found) return [];
    const [, kind, within] = found;
    const inner = own(payload, within);
    const facts: JsonRecord = { ...payload, ...(isRecord(inner) && inner) };
    const missing = missingTimelineFacts(kind, facts, own(payload, 'status') === 'completed');
    return missing.length > 0 ? [{ at: `${stepId}#${seq}`, missing }] : [];
  });
}
