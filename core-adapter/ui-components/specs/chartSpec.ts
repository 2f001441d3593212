/** Reads the plotting spec of a chart, which may hold data and nothing that leads out of it. */
import { UI_COMPONENT_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import { EXTERNAL_STRING, FORBIDDEN_CHART_KEYS, SCHEMA_STRING } from '../../../core-contracts/ui-components/values.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { jsonWithin } from './forms.ts';

const { specBytes, specDepth, inlineRows } = UI_COMPONENT_LIMITS;
const forbidden: ReadonlySet<string> = new Set(FORBIDDEN_CHART_KEYS);

/** The path of the first thing that leads out of the chart; null when there is none. */
export function uiChartSpecExternalReference(value: unknown, path = 'spec'): string | null {
  if (typeof value === 'string') {
    if (path === 'spec.$schema' && SCHEMA_STRING.test(value)) return null;
    return EXTERNAL_STRING.test(value) ? path : null;
  }
  if (Array.isArray(value)) {
    for (const [at, item] of value.entries()) {
      const found = uiChartSpecExternalReference(item, `${path}[${at}]`);
      if (found !== null) return found;
    }
    return null;
  }
  if (!isRecord(value)) return null;
  for (const [key, member] of Object.entries(value)) {
    if (forbidden.has(key)) return `${path}.${key}`;
    if (key === 'mark' && (isRecord(member) ? member.type : member) === 'image') return `${path}.mark`;
    const found = uiChartSpecExternalReference(member, `${path}.${key}`);
    if (found !== null) return found;
  }
  return null;
}

/** Whether some source of data makes its rows by itself, and so as many as it likes. */
export function makesRows(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(makesRows);
  if (!isRecord(value)) return false;
  const { data } = value;
  if (isRecord(data) && (Object.hasOwn(data, 'sequence') || Object.hasOwn(data, 'graticule'))) return true;
  // The rows themselves are no part of the plan.
  return Object.entries(value).some(([key, member]) => key !== 'values' && makesRows(member));
}

export interface UiChartSpec {
  kind: 'chart';
  vegaLite: JsonRecord;
}

export const chartData = (vegaLite: JsonRecord): JsonRecord | null => (isRecord(vegaLite.data) ? vegaLite.data : null);

function holdsData(vegaLite: JsonRecord): boolean {
  if (!Object.hasOwn(vegaLite, 'data')) return true;
  const data = chartData(vegaLite);
  if (!data || Object.keys(data).length !== 1) return false;
  return data.name === 'dataRef' || (Array.isArray(data.values) && data.values.length <= inlineRows);
}

export function readChartSpec({ vegaLite }: JsonRecord): UiChartSpec | null {
  const reads =
    isRecord(vegaLite) &&
    jsonWithin(vegaLite, specBytes, specDepth) &&
    uiChartSpecExternalReference(vegaLite) === null &&
    !makesRows(vegaLite) &&
    holdsData(vegaLite);
  if (!reads) return null;
  const { $schema: _, ...plan } = vegaLite;
  return { kind: 'chart', vegaLite: plan };
}
