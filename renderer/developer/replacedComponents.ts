/** The components of a run that Core refused, or put something simpler in the place of, and why. */
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import {
  readUiComponentFactPayload,
  readUiComponentRejectedPayload,
  uiComponentEventKind,
} from '../../core-adapter/ui-components/componentFacts.ts';

export function replacedComponentsOf(events: readonly AssistantRunEvent[]): string[] {
  return events.flatMap(event => {
    const kind = uiComponentEventKind(event);
    const from = kind === 'component' && readUiComponentFactPayload(event.payload)?.downgradedFrom;
    if (from) return [told('→', from.tier, from.component, from.reasonCode, from.issues && `(${from.issues})`)];
    const refused = kind === 'rejected' && readUiComponentRejectedPayload(event.payload);
    if (!refused) return [];
    const { tier, requestedComponent, reasonCode, downgrade } = refused;
    return [told('×', tier, requestedComponent, reasonCode, downgrade?.outcome, downgrade?.replacementReasonCode)];
  });
}

const told = (...facts: unknown[]) => facts.filter(Boolean).join(' ');
