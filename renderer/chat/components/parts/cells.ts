/** How the cells of a table are written. */
import { formatUiNumberV1 } from '../../../../core-adapter/ui-components/specs/calcNumber.ts';
import type { UiTableCell, UiTableColumn } from '../../../../core-adapter/ui-components/specs/tableSpec.ts';
import type { Language } from '../../../state/settings.ts';

type Column = Pick<UiTableColumn, 'type' | 'format'>;

const NUMERIC: ReadonlySet<string> = new Set(['number', 'integer', 'currency', 'percent']);
export const isNumeric = ({ type }: Pick<UiTableColumn, 'type'>): boolean => NUMERIC.has(type);

const numbers: Record<Language, Intl.NumberFormat> = {
  en: new Intl.NumberFormat('en', { maximumFractionDigits: 6 }),
  zh: new Intl.NumberFormat('zh', { maximumFractionDigits: 6 }),
};

export function cellText(cell: UiTableCell | undefined, { type, format }: Column, language: Language): string {
  if (cell === null || cell === undefined || cell === '') return '—';
  if (typeof cell === 'boolean') return cell ? '✓' : '×';
  if (typeof cell === 'string') return cell;
  const written = format ?? (type === 'percent' ? 'percent' : null);
  return written ? formatUiNumberV1(cell, written) : numbers[language].format(cell);
}

/** Numbers by their size, words by their language, and what is missing at the end. */
export function byColumn(key: string, isDown: boolean, language: Language) {
  const words = new Intl.Collator(language, { numeric: true });
  return (a: Readonly<Record<string, UiTableCell>>, b: Readonly<Record<string, UiTableCell>>): number => {
    const [left, right] = [a[key] ?? null, b[key] ?? null];
    if (left === null || right === null) return Number(left === null) - Number(right === null);
    const isBefore = typeof left === 'string' || typeof right === 'string';
    const order = isBefore ? words.compare(String(left), String(right)) : Number(left) - Number(right);
    return isDown ? -order : order;
  };
}
