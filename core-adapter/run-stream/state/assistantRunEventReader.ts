import { AssistantRunDurableEventV1 } from '../../../core-contracts/assistant-run/events.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { withoutUnknownEnvelopeKeys } from '../../fact-forms/assistantRunEnvelope.ts';
import { restoreBrandText, withLegacyBrandText } from '../../fact-forms/brandText.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { parsePinnedForwardCompatible } from '../../fact-forms/pinnedParse.ts';
import { parseLocalProgressStep, withoutInvalidOptionalFacts } from './eventTolerance.ts';
import { withholdPinnedAdditions } from './pinnedAdditions.ts';

/**
 * One durable event as the run keeps it. Throws for a malformed envelope and for a fact that the pinned contract has to
 * read and refuses: passing over it would leave the run in a wrong state.
 */
export function parseDurableEvent(input: unknown): AssistantRunEvent {
  const whole = withoutInvalidOptionalFacts(withoutUnknownEnvelopeKeys(input));
  const { event, restore } = withholdPinnedAdditions(whole, true);
  const local = parseLocalProgressStep(event);
  if (local) return restore(local);
  const label = isRecord(event) && typeof event.type === 'string' ? event.type : 'durable_event';
  const parsed = parsePinnedForwardCompatible<AssistantRunEvent>(
    AssistantRunDurableEventV1,
    withLegacyBrandText(event),
    label,
  );
  return restore(restoreBrandText(parsed, event));
}
