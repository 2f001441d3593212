import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import type { JsonRecord, Reader } from '../../../shared/reading/read.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { parsePinnedForwardCompatible } from '../../fact-forms/pinnedParse.ts';
import { parseDurableEvent } from './assistantRunEventReader.ts';
import type { AssistantRunEventPage } from './assistantRunReplay.ts';
import { containsHeartbeat, envelopeSchema } from './eventTolerance.ts';

/**
 * Reads an answer made of a run and its events. One newer event would cost the pinned reading the whole answer, so then
 * the events are read one by one. `checkPage` judges what a page of events says as a whole.
 */
export function parseEventsWithHeartbeatCompat(
  schema: Reader<{ run: AssistantRunV1; events: readonly AssistantRunEvent[] }>,
  body: unknown,
  checkPage: ((page: AssistantRunEventPage) => void) | null,
  label: string,
): AssistantRunEventPage {
  const page = containsHeartbeat(body)
    ? parseOneByOne(schema, body as JsonRecord & { events: unknown[] }, label)
    : parsePinnedForwardCompatible(schema, body, label);
  checkPage?.(page);
  return { run: page.run, events: page.events };
}

function parseOneByOne(
  schema: Reader<{ run: AssistantRunV1; events: readonly AssistantRunEvent[] }>,
  body: JsonRecord & { events: unknown[] },
  label: string,
): AssistantRunEventPage {
  const { run } = parsePinnedForwardCompatible(envelopeSchema(schema), { ...body, events: [] }, label);
  return { run, events: body.events.map(parseDurableEvent) };
}
