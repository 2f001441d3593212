import { useMemo } from 'react';
import type { UiComponentState } from '../../../core-adapter/ui-components/componentState.ts';
import type { UiComponentEnvelope } from '../../../core-adapter/ui-components/envelope.ts';
import { Actions } from './Actions.tsx';
import { SpecBody } from './kinds/SpecBody.tsx';
import { AboutComponent, type ComponentContext } from './parts/about.tsx';
import { componentDirection } from './parts/componentDirection.ts';
import { Fallback } from './parts/Fallback.tsx';
import './parts/Component.css';
import { SaveTool } from './SaveTool.tsx';
import { Widget } from './Widget.tsx';

export interface ShownComponentProps {
  chat: string;
  runId: string;
  envelope: UiComponentEnvelope;
  /** What Core keeps of it for the person. */
  stored: UiComponentState | undefined;
}

/** A component that Core has committed. What cannot be drawn of it shows its text. */
export function ShownComponent({ chat, runId, envelope, stored }: ShownComponentProps) {
  const { componentId, title, spec, sandbox, actionRefs: actions, evidenceRefs, fallbackText, size } = envelope;
  const about = useMemo(
    (): ComponentContext => ({ chat, runId, componentId, inside: '', actions, evidence: evidenceRefs.length }),
    [chat, runId, componentId, actions, evidenceRefs],
  );
  const fallback = <Fallback text={fallbackText} />;
  return (
    <AboutComponent value={about}>
      <figure
        className="Component"
        dir={componentDirection(title, fallbackText)}
        data-kind={envelope.component}
        data-size={size ?? undefined}
      >
        {title && <figcaption className="Component-title">{title}</figcaption>}
        {spec && <SpecBody spec={spec} envelope={envelope} stored={stored} fallback={fallback} />}
        {sandbox && <Widget sandbox={sandbox} title={title} fallbackText={fallbackText} />}
        {!spec && !sandbox && fallback}
        <Actions without={ownAction(spec)} />
        {(sandbox || spec?.kind === 'calc') && <SaveTool />}
      </figure>
    </AboutComponent>
  );
}

/** The action that a component offers by a button of its own. */
function ownAction(spec: UiComponentEnvelope['spec']): number | undefined {
  if (spec?.kind === 'form') return spec.submitActionIndex;
  return spec?.kind === 'calc' ? spec.followupActionIndex : undefined;
}
