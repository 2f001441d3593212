/** Computes what a calculator shows, from what the user has set. */
import { UI_COMPONENT_V11_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import {
  evaluateUiExprV1,
  parseUiExprV1,
  type UiExprNode,
  type UiExprScope,
  type UiExprValue,
  uiExprOrderV1,
} from './calcExpression.ts';
import { formatUiNumberV1 } from './calcNumber.ts';
import type { UiCalcColumn, UiCalcInput, UiCalcOutput, UiCalcSpec } from './calcSpec.ts';
import { parseUiTemplateV1, renderUiTemplateV1 } from './calcTemplate.ts';

const { calcSteps, followupTemplateChars, templateChars, listTemplateChars } = UI_COMPONENT_V11_LIMITS;

export type UiCalcCell = string | number | boolean | null;
export type UiCalcRow = Readonly<Record<string, UiCalcCell>>;
export type UiCalcShown =
  | { kind: 'text'; text: string }
  | { kind: 'list'; rows: UiCalcRow[]; lines: string[] }
  | { kind: 'table' | 'chart'; rows: UiCalcRow[] };
export interface UiCalcResult {
  values: Readonly<Record<string, UiExprValue>>;
  outputs: UiCalcShown[];
  copyText: string | null;
}

/** Whether it can be computed at all, and within how many steps. */
export function uiCalcEvaluableV11({ inputs, derived = [], rows = [], outputs }: UiCalcSpec): boolean {
  const ids = new Set([...inputs, ...derived].map(({ id }) => id));
  if (ids.size !== inputs.length + derived.length) return false;
  const areIds = (names: readonly string[]) => names.every(name => ids.has(name));
  let steps = 0;
  const deps = new Map<string, readonly string[]>();
  for (const { id, expr } of derived) {
    const parsed = parseUiExprV1(expr);
    if (!parsed.ok || parsed.rowFields.length > 0 || !areIds(parsed.refs)) return false;
    deps.set(id, parsed.refs);
    steps += parsed.nodes;
  }
  if (uiExprOrderV1(deps).cycle) return false;

  const rowKeys = new Set(rows.flatMap(row => Object.keys(row)));
  const computes = ({ field, expr }: UiCalcColumn): boolean => {
    if (field !== undefined) return rowKeys.has(field);
    const parsed = parseUiExprV1(expr);
    if (!parsed.ok || !areIds(parsed.refs) || !parsed.rowFields.every(name => rowKeys.has(name))) return false;
    steps += parsed.nodes * rows.length;
    return true;
  };
  const shows = (output: UiCalcOutput): boolean => {
    if (output.kind !== 'text') return rows.length > 0 && output.columns.every(computes);
    const template = parseUiTemplateV1(output.template, followupTemplateChars);
    return template.ok && areIds(template.refs);
  };
  return outputs.every(shows) && steps <= calcSteps;
}

const tidy = (value: number) => Math.round(value * 1e10) / 1e10;

/** The value of an input, from what its control says. */
export function normalizeUiCalcInputV11(input: UiCalcInput, raw: unknown): number {
  const { kind, default: initial, min, max, step, options } = input;
  const sent = typeof raw === 'boolean' ? Number(raw) : raw;
  const value = typeof sent === 'number' && Number.isFinite(sent) ? sent : initial;
  if (kind === 'toggle') return value === 0 ? 0 : 1;
  if (kind === 'select') return options?.some(option => option.value === value) ? value : initial;
  const inRange = Math.min(Math.max(value, min ?? value), max ?? Number.POSITIVE_INFINITY);
  if (kind === 'number' || step === undefined) return inRange;
  const base = min ?? 0;
  return Math.min(tidy(base + Math.round((inRange - base) / step) * step), max ?? Number.POSITIVE_INFINITY);
}

function parsed(expr: string | undefined) {
  const read = parseUiExprV1(expr);
  if (!read.ok) throw new Error('calc_expr_invalid');
  return read;
}

/** One line, the same on every device. */
const cellText = (cell: UiCalcCell | undefined, format?: string): string => {
  if (typeof cell === 'number' || cell === null || cell === undefined) return formatUiNumberV1(cell ?? null, format);
  return String(cell).replace(/\s+/g, ' ');
};

export function evaluateUiCalcV11(
  { inputs, derived = [], rows = [], outputs, copy }: UiCalcSpec,
  rawValues: Readonly<Record<string, unknown>> = {},
): UiCalcResult {
  const budget = { remaining: calcSteps + 1 };
  const values = new Map<string, UiExprValue>();
  for (const input of inputs) {
    const raw = Object.hasOwn(rawValues, input.id) ? rawValues[input.id] : undefined;
    values.set(input.id, normalizeUiCalcInputV11(input, raw));
  }
  const formulas = new Map(derived.map(({ id, expr }) => [id, parsed(expr)]));
  const { order } = uiExprOrderV1(new Map([...formulas].map(([id, { refs }]) => [id, refs])));
  if (!order) throw new Error('calc_cycle');
  for (const id of order) values.set(id, evaluateUiExprV1(formulas.get(id)!.ast, values, null, budget));

  const formats = new Map(derived.map(({ id, format }) => [id, format]));
  const nameText = (name: string) =>
    values.has(name) ? formatUiNumberV1(values.get(name) ?? null, formats.get(name)) : null;

  function rowsOf(columns: readonly UiCalcColumn[]): UiCalcRow[] {
    const trees: (UiExprNode | null)[] = columns.map(({ expr }) => (expr === undefined ? null : parsed(expr).ast));
    return rows.map(row => {
      const scope: UiExprScope = new Map(
        Object.entries(row).map(([key, cell]) => [key, typeof cell === 'number' ? cell : null]),
      );
      const cell = ({ field = '' }: UiCalcColumn, tree: UiExprNode | null | undefined): UiCalcCell => {
        if (tree) return evaluateUiExprV1(tree, values, scope, budget);
        return Object.hasOwn(row, field) ? (row[field] ?? null) : null;
      };
      return Object.fromEntries(columns.map((column, at) => [column.key, cell(column, trees[at])]));
    });
  }

  const shownWithText = outputs.map((output): [UiCalcShown, string] => {
    if (output.kind === 'text') {
      const template = parseUiTemplateV1(output.template, followupTemplateChars);
      const text = template.ok ? renderUiTemplateV1(template.parts, nameText) : '';
      return [{ kind: 'text', text }, text];
    }
    const { kind, columns } = output;
    const computed = rowsOf(columns);
    const columnFormats = new Map(columns.map(({ key, format }) => [key, format]));
    const textIn = (row: UiCalcRow, key: string) => cellText(row[key], columnFormats.get(key));
    if (kind !== 'list') {
      const head = columns.map(({ label }) => label).join('\t');
      const lines = computed.map(row => columns.map(({ key }) => textIn(row, key)).join('\t'));
      return [{ kind, rows: computed }, [head, ...lines].join('\n')];
    }
    const template = parseUiTemplateV1(output.template, listTemplateChars);
    const lookup = (row: UiCalcRow) => (key: string) => (Object.hasOwn(row, key) ? textIn(row, key) : null);
    const lines = template.ok ? computed.map(row => renderUiTemplateV1(template.parts, lookup(row))) : [];
    return [{ kind, rows: computed, lines }, lines.join('\n')];
  });

  const texts = shownWithText.map(([, text]) => text);
  const copied = copy ? parseUiTemplateV1(copy.template, templateChars) : null;
  const copyLookup = (name: string) => (name.startsWith('output:') ? texts[Number(name.slice(7))] : nameText(name));
  return {
    values: Object.fromEntries(values),
    outputs: shownWithText.map(([shown]) => shown),
    copyText: copied?.ok ? renderUiTemplateV1(copied.parts, copyLookup) : null,
  };
}

/** The message that a follow-up sends; null when its template does not read. */
export function renderUiFollowupTextV11(
  template: string,
  values: Readonly<Record<string, number | boolean | string>>,
  formats: ReadonlyMap<string, string | undefined> = new Map(),
): string | null {
  const read = parseUiTemplateV1(template, followupTemplateChars);
  if (!read.ok) return null;
  return renderUiTemplateV1(read.parts, name => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined;
    return typeof value === 'number' ? formatUiNumberV1(value, formats.get(name)) : value?.toString();
  });
}
