/** Reads the components whose entries the model writes one by one, and the components that stand inside others. */
import { UI_COMPONENT_LIMITS, UI_COMPONENT_V11_READ_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import {
  ISO_DATE_OR_MINUTE,
  UI_GROUP_CHILD_KINDS,
  UI_NUMBER_FORMAT,
  UI_STEP_EMBED_KINDS,
} from '../../../core-contracts/ui-components/values.ts';
import {
  defaulted,
  isRecord,
  list,
  map,
  optional,
  orNull,
  type Read,
  type Reader,
  record,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { any, bool, int, is, like, oneOf } from '../../../shared/reading/values.ts';
import { readCalcSpec, type UiCalcSpec } from './calcSpec.ts';
import { chartData, readChartSpec, type UiChartSpec } from './chartSpec.ts';
import { allDiffer, fallbackText, itemId, oneLine, primitive, trimmedText } from './forms.ts';
import { isTagless } from './layoutSpec.ts';
import { readMapSpec, type UiMapSpec } from './mapSpec.ts';
import { readTableSpec, type UiTableSpec } from './tableSpec.ts';

const limits = UI_COMPONENT_V11_READ_LIMITS;
const label = oneLine(80);
/** A field that may be left out, and is null then. */
const maybe = <T>(read: Reader<T>): Reader<T | null> => defaulted(read as Reader<T | null>, () => null);
const idsOf = (items: readonly { id: string }[]) => items.map(({ id }) => id);

const checklist = where(
  record({
    kind: is('checklist'),
    groups: list(
      record({
        id: itemId,
        label,
        timeLabel: maybe(oneLine(40)),
        items: list(
          record({
            id: itemId,
            text: trimmedText(limits.textChars),
            note: maybe(trimmedText(limits.textChars)),
            timeLabel: maybe(oneLine(40)),
          }),
          limits.checklistItemsPerGroup,
          1,
        ),
      }),
      limits.checklistGroups,
      1,
    ),
    progress: oneOf(['count', 'none']),
    /** The ticks are kept with the component. */
    persist: bool,
  }),
  ({ groups }) => {
    const items = groups.flatMap(group => group.items);
    return items.length <= limits.checklistItems && allDiffer([...idsOf(groups), ...idsOf(items)]);
  },
);
export type UiChecklistSpec = Read<typeof checklist>;

const kept = <Spec extends { persist: boolean }>(read: Spec | undefined, nested: boolean): Spec | null =>
  read && !(nested && read.persist) ? read : null;

/** What stands inside another component keeps nothing of its own. */
export const readChecklistSpec = (spec: unknown, nested = false): UiChecklistSpec | null =>
  kept(checklist(spec), nested);

const { evidenceRefs } = UI_COMPONENT_LIMITS;
const timeline = where(
  record({
    kind: is('timeline'),
    lanes: defaulted(
      where(list(record({ id: itemId, label }), limits.timelineLanes, 1), lanes => allDiffer(idsOf(lanes))),
      () => [],
    ),
    items: list(
      where(
        record({
          id: itemId,
          at: maybe(like(ISO_DATE_OR_MINUTE)),
          day: maybe(int(1, 366)),
          slot: maybe(oneLine(40)),
          lane: maybe(itemId),
          title: oneLine(120),
          detail: maybe(trimmedText(limits.detailChars)),
          evidence: defaulted(list(int(0, evidenceRefs - 1), evidenceRefs), () => []),
        }),
        ({ at, day, slot }) => at !== null || day !== null || slot !== null,
      ),
      limits.timelineItems,
      1,
    ),
  }),
  ({ lanes, items }) => {
    const known = new Set(idsOf(lanes));
    return allDiffer(idsOf(items)) && items.every(({ lane }) => lane === null || known.has(lane));
  },
);
export type UiTimelineSpec = Read<typeof timeline>;
export const readTimelineSpec = (spec: unknown): UiTimelineSpec | null => timeline(spec) ?? null;

const compareValue = primitive(limits.textChars); // assumed
const compare = where(
  record({
    kind: is('compare'),
    subjects: list(record({ id: itemId, label }), limits.compareSubjects, 2),
    rows: list(
      record({
        key: itemId,
        label,
        values: map(itemId, compareValue),
        format: maybe(like(UI_NUMBER_FORMAT)),
        /** The subject that this row singles out. */
        highlight: maybe(itemId),
      }),
      limits.compareRows,
      1,
    ),
  }),
  ({ subjects, rows }) => {
    const known = new Set(idsOf(subjects));
    return (
      known.size === subjects.length &&
      allDiffer(rows.map(({ key }) => key)) &&
      rows.every(
        ({ values, highlight }) =>
          Object.keys(values).every(id => known.has(id)) && (highlight === null || known.has(highlight)),
      )
    );
  },
);
export type UiCompareSpec = Read<typeof compare>;
export const readCompareSpec = (spec: unknown): UiCompareSpec | null => compare(spec) ?? null;

export interface UiStepsSpec {
  kind: 'steps';
  items: { id: string; title: string; body: string; embed: UiEmbeddedSpec | null }[];
  mode: 'sequential' | 'free';
  persist: boolean;
}
const stepFields = record({
  id: itemId,
  title: oneLine(120),
  body: where(trimmedText(limits.stepBodyChars), isTagless),
  embed: optional(any),
});
const step: Reader<UiStepsSpec['items'][number]> = to(stepFields, ({ embed: sent, ...rest }) => {
  const embed = sent === undefined ? null : readEmbeddedSpec(sent, UI_STEP_EMBED_KINDS);
  return sent !== undefined && !embed ? undefined : { ...rest, embed };
});
const steps: Reader<UiStepsSpec> = record({
  kind: is('steps'),
  items: where(list(step, limits.stepsItems, 1), items => allDiffer(idsOf(items))),
  mode: oneOf(['sequential', 'free']),
  persist: defaulted(bool, () => false),
});
export const readStepsSpec = (spec: unknown, nested = false): UiStepsSpec | null => kept(steps(spec), nested);

export type UiEmbeddedSpec =
  UiChartSpec | UiTableSpec | UiMapSpec | UiCalcSpec | UiChecklistSpec | UiTimelineSpec | UiCompareSpec | UiStepsSpec;

function readChartWithData(spec: Record<string, unknown>): UiChartSpec | null {
  const chart = readChartSpec(spec);
  return chart && Object.hasOwn(chartData(chart.vegaLite) ?? {}, 'values') ? chart : null;
}
function readTableWithRows(spec: Record<string, unknown>): UiTableSpec | null {
  const table = readTableSpec(spec);
  return table?.rows ? table : null;
}
function readMapWithFeatures(spec: Record<string, unknown>): UiMapSpec | null {
  const read = readMapSpec(spec);
  return read && read.geojson.features.length > 0 ? read : null;
}
const EMBEDDED = new Map<unknown, (spec: Record<string, unknown>) => UiEmbeddedSpec | null>([
  ['chart', readChartWithData],
  ['table', readTableWithRows],
  ['map', readMapWithFeatures],
  ['calc', spec => readCalcSpec(spec, true)],
  ['checklist', spec => readChecklistSpec(spec, true)],
  ['timeline', readTimelineSpec],
  ['compare', readCompareSpec],
  ['steps', spec => readStepsSpec(spec, true)],
]);

/** A component inside another one: it holds its data itself. */
export const readEmbeddedSpec = (spec: unknown, kinds: readonly string[]): UiEmbeddedSpec | null =>
  isRecord(spec) && (kinds as readonly unknown[]).includes(spec.kind)
    ? (EMBEDDED.get(spec.kind)?.(spec) ?? null)
    : null;

const child = record({
  component: oneOf(UI_GROUP_CHILD_KINDS),
  title: orNull(oneLine(UI_COMPONENT_LIMITS.titleChars)),
  fallbackText,
  /** Null where it does not read: then its text stands there. */
  spec: self(({ spec, component }): UiEmbeddedSpec | null => {
    const read = readEmbeddedSpec(spec, UI_GROUP_CHILD_KINDS);
    return read?.kind === component ? read : null;
  }),
});
const group = record({
  kind: is('group'),
  layout: oneOf(['row', 'grid']),
  children: list(child, limits.groupChildren, 2),
});
export type UiGroupSpec = Read<typeof group>;
export const readGroupSpec = (spec: unknown): UiGroupSpec | null => group(spec) ?? null;
