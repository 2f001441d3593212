/** Reads the data that a component leaves with Core, and tells which data to ask for. */
import { UI_COMPONENT_DATA_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import {
  UI_COMPONENT_DATA_FORMATS,
  UI_COMPONENT_DATA_ROUTE_KINDS,
  UI_COMPONENT_DATA_TYPE,
  UI_COMPONENT_DATA_UNAVAILABLE_REASONS,
} from '../../core-contracts/ui-components/values.ts';
import { writtenJson } from '../../shared/json.ts';
import {
  exact,
  isRecord,
  type JsonRecord,
  list,
  nullable,
  optional,
  type Read,
  type Reader,
  refuse,
  to,
  variants,
} from '../../shared/reading/read.ts';
import { any, bool, is, object, oneOf, text } from '../../shared/reading/values.ts';
import { type UiComponentAsked, wasAsked } from './componentState.ts';
import type { UiComponentEnvelope } from './envelope.ts';
import { componentId } from './specs/forms.ts';
import { dataRef, type UiDataRef } from './specs/references.ts';
import type { UiTableRow } from './specs/tableSpec.ts';

const MAX_CELL_CHARS = 2_000;

const DATA_REF_KEYS: ReadonlySet<string> = new Set(['kind', 'ref', 'range']);
const strictDataRef: Reader<UiDataRef> = (value, issues) =>
  isRecord(value) && Object.keys(value).every(key => DATA_REF_KEYS.has(key)) ? dataRef(value, issues) : refuse(issues);

const about = { type: is(UI_COMPONENT_DATA_TYPE), runId: text(512), componentId };
const answer = variants('status', {
  available: to(
    exact({
      ...about,
      status: is('available'),
      dataRef: strictDataRef,
      format: oneOf(UI_COMPONENT_DATA_FORMATS),
      rows: optional(list(object, UI_COMPONENT_DATA_LIMITS.rows)),
      text: optional(text(UI_COMPONENT_DATA_LIMITS.bytes, 0)),
      value: optional(any),
      /** Core cut the data to its limits. */
      truncated: bool,
    }),
    ({ status, runId, componentId, dataRef, format, rows = null, value = null, text = null, truncated }) => ({
      status,
      runId,
      componentId,
      dataRef,
      format,
      rows,
      value,
      text,
      truncated,
    }),
  ),
  unavailable: to(
    exact({
      ...about,
      status: is('unavailable'),
      dataRef: nullable(strictDataRef),
      reasonCode: oneOf(UI_COMPONENT_DATA_UNAVAILABLE_REASONS),
    }),
    ({ type: _, ...rest }) => rest,
  ),
});
export type UiComponentData = Read<typeof answer>;
export function readUiComponentData(value: unknown, asked?: UiComponentAsked): UiComponentData | null {
  const read = answer(value);
  return read && wasAsked(read, asked) ? read : null;
}

const served: ReadonlySet<unknown> = new Set(UI_COMPONENT_DATA_ROUTE_KINDS);

const holdsRows = (spec: JsonRecord): boolean => {
  if (spec.kind === 'table') return spec.rows !== null;
  if (spec.kind !== 'chart') return true;
  const data = isRecord(spec.vegaLite) ? spec.vegaLite.data : undefined;
  return isRecord(data) && Object.hasOwn(data, 'values');
};
/** The data that the component shows and does not hold; null when there is nothing to ask for. */
export function uiComponentRemoteDataRef({
  tier,
  spec,
  dataRef,
}: Pick<UiComponentEnvelope, 'tier' | 'dataRef'> & { spec: object | null }): UiDataRef | null {
  return tier === 'spec' && spec && dataRef && served.has(dataRef.kind) && !holdsRows(spec as JsonRecord)
    ? dataRef
    : null;
}

const cellOf = (value: unknown): UiTableRow[string] =>
  value === null || typeof value === 'boolean' || Number.isFinite(value)
    ? (value as UiTableRow[string])
    : (typeof value === 'string' ? value : (writtenJson(value) ?? '')).slice(0, MAX_CELL_CHARS);

/** The answer's data as the rows of a table; null when they are none. */
export const uiComponentRowsOf = (data: UiComponentData): UiTableRow[] | null =>
  data.status === 'available' && data.format === 'rows' && data.rows
    ? data.rows.map(row => Object.fromEntries(Object.entries(row).map(([key, value]) => [key, cellOf(value)])))
    : null;
