import type { ComponentType, ReactNode } from 'react';
import type { UiComponentState } from '../../../../core-adapter/ui-components/componentState.ts';
import type { UiComponentEnvelope } from '../../../../core-adapter/ui-components/envelope.ts';
import type { UiSpec } from '../../../../core-adapter/ui-components/specs/specKinds.ts';
import { CalcBody } from './Calc.tsx';
import { ChartBody } from './Chart.tsx';
import { ChecklistBody } from './Checklist.tsx';
import { CompareBody } from './Compare.tsx';
import { MermaidBody, SvgBody } from './Drawing.tsx';
import { FormBody } from './Form.tsx';
import { GroupBody } from './Group.tsx';
import { LayoutBody } from './Layout.tsx';
import { MapBody } from './Map.tsx';
import { StepsBody } from './Steps.tsx';
import { TableBody } from './Table.tsx';
import { TimelineBody } from './Timeline.tsx';

export interface BodyProps<Spec> {
  spec: Spec;
  /** Null for a component inside another one. */
  envelope: UiComponentEnvelope | null;
  stored: UiComponentState | undefined;
  /** What stands there when it cannot be drawn after all. */
  fallback: ReactNode;
}

type Bodies = { readonly [Kind in UiSpec['kind']]?: ComponentType<BodyProps<Extract<UiSpec, { kind: Kind }>>> };

const BODIES: Bodies = {
  table: TableBody,
  chart: ChartBody,
  map: MapBody,
  svg: SvgBody,
  mermaid: MermaidBody,
  layout: LayoutBody,
  form: FormBody,
  calc: CalcBody,
  checklist: ChecklistBody,
  timeline: TimelineBody,
  compare: CompareBody,
  steps: StepsBody,
  group: GroupBody,
};

export function SpecBody(props: BodyProps<UiSpec>) {
  const Body = BODIES[props.spec.kind] as ComponentType<BodyProps<UiSpec>> | undefined;
  return Body ? <Body {...props} /> : props.fallback;
}
