/** Reads a calculator: what the user sets, what is computed from it, and what is shown. */
import {
  UI_COMPONENT_LIMITS,
  UI_COMPONENT_V11_LIMITS,
  UI_COMPONENT_V11_READ_LIMITS,
} from '../../../core-contracts/ui-components/limits.ts';
import {
  COLUMN_KEY,
  UI_CALC_INPUT_KINDS,
  UI_EXPR_V1_NAME_PATTERN,
  UI_NUMBER_FORMAT,
  UI_TABLE_COLUMN_ALIGNS,
} from '../../../core-contracts/ui-components/values.ts';
import {
  isRecord,
  type JsonRecord,
  list,
  map,
  optional,
  type Read,
  type Reader,
  record,
  refuse,
  to,
  variants,
  where,
} from '../../../shared/reading/read.ts';
import { int, is, like, number, oneOf, text } from '../../../shared/reading/values.ts';
import { UI_EXPR_V1_LIMITS, UI_EXPR_V1_RESERVED_NAMES } from './calcExpression.ts';
import { makesRows, uiChartSpecExternalReference } from './chartSpec.ts';
import { allDiffer, jsonWithin, oneLine, primitive } from './forms.ts';

const limits = UI_COMPONENT_V11_READ_LIMITS;
const CELL_CHARS = 500;

const reserved: ReadonlySet<string> = new Set(UI_EXPR_V1_RESERVED_NAMES);
const id = where(like(UI_EXPR_V1_NAME_PATTERN), name => !reserved.has(name));
const label = oneLine(80);
const unit = optional(oneLine(24));
const format = optional(like(UI_NUMBER_FORMAT));
const columnKey = like(COLUMN_KEY, 64);
const expression = text(UI_EXPR_V1_LIMITS.sourceChars);

const inputFields = record({
  id,
  label,
  kind: oneOf(UI_CALC_INPUT_KINDS),
  default: number(),
  min: optional(number()),
  max: optional(number()),
  step: optional(where(number(), step => step > 0)),
  unit,
  options: optional(list(record({ value: number(), label }), limits.calcOptions, 2)),
});
export type UiCalcInput = Read<typeof inputFields>;

function fitsTogether({ kind, min, max, step, options, default: initial }: UiCalcInput): boolean {
  const isBounded = min !== undefined && max !== undefined;
  if (isBounded && min >= max) return false;
  if (initial < (min ?? initial) || initial > (max ?? initial)) return false;
  const isFree = min === undefined && max === undefined && step === undefined;
  if (kind === 'select') {
    const values = options?.map(({ value }) => value) ?? [];
    return isFree && values.includes(initial) && allDiffer(values);
  }
  if (options) return false;
  if (kind === 'toggle') return isFree && (initial === 0 || initial === 1);
  return kind === 'number' || isBounded;
}
const input = where(inputFields, fitsTogether);
export const readCalcInput = (value: unknown): UiCalcInput | null => input(value) ?? null;

const column = where(
  record({
    key: columnKey,
    label,
    /** The cell of the row as it is. */
    field: optional(columnKey),
    /** Computed for each row. */
    expr: optional(expression),
    format,
    align: optional(oneOf(UI_TABLE_COLUMN_ALIGNS)),
    unit,
  }),
  ({ field, expr }) => (field === undefined) !== (expr === undefined),
);
export type UiCalcColumn = Read<typeof column>;
const columns = list(column, limits.calcColumns, 1);
export const readCalcColumns = (value: unknown): UiCalcColumn[] | null => columns(value) ?? null;

/** A chart whose data are the rows that the calculator computes. */
const vegaLite: Reader<JsonRecord> = (value, issues) => {
  // Its size comes first: nobody walks through something without an end.
  if (!isRecord(value) || !jsonWithin(value, UI_COMPONENT_LIMITS.specBytes, UI_COMPONENT_LIMITS.specDepth)) {
    return refuse(issues);
  }
  const { data, ...plan } = value;
  const fits = data === undefined || (isRecord(data) && Object.keys(data).length === 1 && data.name === 'calc');
  return fits && uiChartSpecExternalReference(plan) === null && !makesRows(plan) ? value : refuse(issues);
};

const title = optional(label);
const output = variants('kind', {
  text: to(record({ kind: is('text'), title, template: text(limits.followupTemplateChars) }), ({ kind, template }) => ({
    kind,
    template,
  })),
  table: record({ title, kind: is('table'), columns }),
  list: record({ title, kind: is('list'), columns, template: text(UI_COMPONENT_V11_LIMITS.listTemplateChars) }),
  chart: record({ title, kind: is('chart'), columns, vegaLite }),
});
export type UiCalcOutput = Read<typeof output>;
export const readCalcOutput = (value: unknown): UiCalcOutput | null => output(value) ?? null;

const fields = {
  kind: is('calc'),
  inputs: list(input, limits.calcInputs, 1),
  derived: optional(list(record({ id, label, expr: expression, format, unit }), limits.calcDerived)),
  rows: optional(list(map(columnKey, primitive(CELL_CHARS)), limits.calcRows)),
  outputs: list(output, limits.calcOutputs, 1),
  copy: optional(
    record({ label: oneLine(UI_COMPONENT_LIMITS.actionLabelChars), template: text(limits.templateChars) }),
  ),
};
const calc = record({ ...fields, followupActionIndex: optional(int(0, UI_COMPONENT_LIMITS.actionRefs - 1)) });
export type UiCalcSpec = Read<typeof calc>;

/** Inside steps or a group it has no follow-up. */
export function readCalcSpec(value: unknown, embedded = false): UiCalcSpec | null {
  if (embedded && isRecord(value) && Object.hasOwn(value, 'followupActionIndex')) return null;
  return calc(value) ?? null;
}
