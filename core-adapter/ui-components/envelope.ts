/** Reads the record that carries one component of a reply. What does not read in it is dropped alone. */
import { UI_COMPONENT_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import {
  UI_COMPONENT_SIZES,
  UI_COMPONENT_VERSION,
  UI_FOLLOWUP_ACTION,
  UI_SANDBOX_COMPONENT,
} from '../../core-contracts/ui-components/values.ts';
import { orNull, type Read, record } from '../../shared/reading/read.ts';
import { any, int, is, oneOf } from '../../shared/reading/values.ts';
import { readUiSandbox, type UiSandbox } from './sandbox.ts';
import { componentId, componentName, componentTier, fallbackText, oneLine } from './specs/forms.ts';
import {
  readActionRefs,
  readDataRef,
  readEvidenceRefs,
  type UiActionRef,
  type UiDataRef,
  type UiEvidenceRef,
} from './specs/references.ts';
import { holdsItsData, readUiSpec, type UiSpec } from './specs/specKinds.ts';

/** The component is drawn after this paragraph of the reply. */
export const placement = record({ afterParagraph: int(0, 500) });
export type UiComponentPlacement = Read<typeof placement>;
export const readUiComponentPlacement = (value: unknown): UiComponentPlacement | null => placement(value) ?? null;

const envelope = record({
  version: is(UI_COMPONENT_VERSION),
  tier: componentTier,
  component: componentName,
  componentId,
  fallbackText,
  size: orNull(oneOf(UI_COMPONENT_SIZES)),
  title: orNull(oneLine(UI_COMPONENT_LIMITS.titleChars)),
  placement: orNull(placement),
  dataRef: orNull(any),
  evidenceRefs: orNull(any),
  actionRefs: orNull(any),
  spec: orNull(any),
  sandbox: orNull(any),
});
type Sent = Read<typeof envelope>;

export interface UiComponentEnvelope
  extends Omit<Sent, 'dataRef' | 'evidenceRefs' | 'actionRefs' | 'spec' | 'sandbox'> {
  dataRef: UiDataRef | null;
  evidenceRefs: UiEvidenceRef[];
  actionRefs: UiActionRef[];
  spec: UiSpec | null;
  sandbox: UiSandbox | null;
}

/** A follow-up acts on its own component only, and a card of Core's registry has none. */
function actionsOf({ actionRefs, tier, componentId }: Sent): UiActionRef[] {
  const actions = readActionRefs(actionRefs);
  const isForeign = ({ kind, ref }: UiActionRef) =>
    kind === UI_FOLLOWUP_ACTION && (tier === 'registry' || ref !== componentId);
  return actions.some(isForeign) ? [] : actions;
}

/** A calculator keeps its send button only where the action behind it is a follow-up. */
export function withSendButton<Spec extends { kind: string; followupActionIndex?: number }>(
  spec: Spec,
  actions: readonly UiActionRef[],
): Spec {
  const { followupActionIndex, ...rest } = spec;
  if (followupActionIndex === undefined || actions[followupActionIndex]?.kind === UI_FOLLOWUP_ACTION) return spec;
  return rest as Spec;
}

export function readUiComponentEnvelope(value: unknown): UiComponentEnvelope | null {
  const sent = envelope(value);
  if (!sent) return null;
  const { version, tier, component, componentId, fallbackText, size, title, placement } = sent;
  const dataRef = readDataRef(sent.dataRef);
  const actionRefs = actionsOf(sent);
  const spec = tier === 'spec' ? readUiSpec(sent.spec) : null;
  const fits = spec?.kind === component && (dataRef?.kind === 'inline' || !holdsItsData(spec.kind));
  return {
    version,
    tier,
    component,
    componentId,
    dataRef,
    evidenceRefs: readEvidenceRefs(sent.evidenceRefs),
    actionRefs,
    fallbackText,
    size,
    title,
    placement,
    spec: fits ? withSendButton(spec, actionRefs) : null,
    sandbox: tier === 'sandbox' && component === UI_SANDBOX_COMPONENT ? readUiSandbox(sent.sandbox) : null,
  };
}
