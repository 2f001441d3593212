/**
 * Which reader reads the `spec` of which kind of component. A component whose kind is not here shows its `fallbackText`,
 * so kinds are added one by one.
 */
import { UI_SPEC_KINDS_V11_NEW } from '../../../core-contracts/ui-components/values.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { readTableSpec, type UiTableSpec } from './tableSpec.ts';

export type UiSpec = UiTableSpec;

const READERS: ReadonlyMap<unknown, (spec: unknown) => UiSpec | null> = new Map([['table', readTableSpec]]);

export const readUiSpec = (value: unknown): UiSpec | null =>
  isRecord(value) ? (READERS.get(own(value, 'kind'))?.(value) ?? null) : null;

const heldInside: ReadonlySet<unknown> = new Set(UI_SPEC_KINDS_V11_NEW);
/** Whether the data of this kind always lie in its `spec`. */
export const holdsItsData = (kind: string): boolean => heldInside.has(kind);
