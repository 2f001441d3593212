/** Which reader reads the `spec` of which kind of component. A component whose kind is not here shows its `fallbackText`. */
import { UI_SPEC_KINDS_V11_NEW } from '../../../core-contracts/ui-components/values.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { readCalcSpec } from './calcSpec.ts';
import { readChartSpec } from './chartSpec.ts';
import { readFormSpec, type UiFormSpec } from './formSpec.ts';
import { readLayoutSpec, type UiLayoutSpec } from './layoutSpec.ts';
import { readMapSpec } from './mapSpec.ts';
import { readUiMermaidSpec, type UiMermaidSpec } from './mermaidSpec.ts';
import {
  readChecklistSpec,
  readCompareSpec,
  readGroupSpec,
  readStepsSpec,
  readTimelineSpec,
  type UiEmbeddedSpec,
  type UiGroupSpec,
} from './structuredSpecs.ts';
import { readSvgSpec, type UiSvgSpec } from './svgSpec.ts';
import { readTableSpec } from './tableSpec.ts';

export type UiSpec = UiEmbeddedSpec | UiFormSpec | UiLayoutSpec | UiGroupSpec | UiSvgSpec | UiMermaidSpec;

const READERS: ReadonlyMap<unknown, (spec: JsonRecord) => UiSpec | null> = new Map<
  string,
  (spec: JsonRecord) => UiSpec | null
>([
  ['chart', readChartSpec],
  ['table', readTableSpec],
  ['map', readMapSpec],
  ['form', readFormSpec],
  ['layout', readLayoutSpec],
  ['calc', spec => readCalcSpec(spec)],
  ['checklist', spec => readChecklistSpec(spec)],
  ['timeline', readTimelineSpec],
  ['compare', readCompareSpec],
  ['steps', spec => readStepsSpec(spec)],
  ['group', readGroupSpec],
  ['svg', readSvgSpec],
  ['mermaid', readUiMermaidSpec],
]);

export const readUiSpec = (value: unknown): UiSpec | null =>
  isRecord(value) ? (READERS.get(own(value, 'kind'))?.(value) ?? null) : null;

const heldInside: ReadonlySet<unknown> = new Set(UI_SPEC_KINDS_V11_NEW);
/** Whether the data of this kind always lie in its `spec`. */
export const holdsItsData = (kind: string): boolean => heldInside.has(kind);
