/** Reads the table of a reply: its columns, its rows where it holds them itself, and where they come from. */
import { UI_COMPONENT_LIMITS, UI_TABLE_PRESENTATION_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import {
  COLUMN_KEY,
  SOURCE_ID,
  UI_NUMBER_FORMAT,
  UI_TABLE_COLUMN_ALIGNS,
  UI_TABLE_COLUMN_SEMANTICS,
  UI_TABLE_COLUMN_TYPES,
  UI_TABLE_COLUMN_WIDTHS,
  UI_TABLE_PRESENTATION_PROFILES,
} from '../../../core-contracts/ui-components/values.ts';
import {
  ifReads,
  isRecord,
  type JsonRecord,
  list,
  or,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  refuse,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { is, like, oneOf } from '../../../shared/reading/values.ts';
import { allDiffer, oneLine, primitive } from './forms.ts';

const limits = UI_COMPONENT_LIMITS;
const semantic = oneOf(UI_TABLE_COLUMN_SEMANTICS);

const column = record({
  key: like(COLUMN_KEY, 64),
  label: oneLine(80),
  type: oneOf(UI_TABLE_COLUMN_TYPES),
  align: orNull(oneOf(UI_TABLE_COLUMN_ALIGNS)),
  format: orNull(like(UI_NUMBER_FORMAT)),
  width: ifReads(oneOf(UI_TABLE_COLUMN_WIDTHS)),
  semantic: ifReads(
    self(({ semantic: sent, type }) => {
      const read = semantic(sent);
      // Only a column of yes and no can mark its rows as excerpts.
      return read === 'excerpt' && type !== 'boolean' ? undefined : read;
    }),
  ),
});
export type UiTableColumn = Read<typeof column>;
export const tableColumns = where(list(column, limits.tableColumns, 1), columns =>
  allDiffer(columns.map(({ key }) => key)),
);

export type UiTableCell = string | number | boolean | null;
export type UiTableRow = Readonly<Record<string, UiTableCell>>;
const cell = primitive();
/** A row without the cells that hold more than one value. */
export const tableRow: Reader<UiTableRow> = (value, issues) =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).filter((entry): entry is [string, UiTableCell] => cell(entry[1]) !== undefined),
      )
    : refuse(issues);
const rows = list(tableRow, limits.inlineRows);
export const readRows = (value: unknown): UiTableRow[] | null => rows(value) ?? null;

const source = record({
  id: like(SOURCE_ID),
  label: oneLine(UI_TABLE_PRESENTATION_LIMITS.sourceLabelChars),
  version: orNull(oneLine(UI_TABLE_PRESENTATION_LIMITS.sourceVersionChars)),
});
const presentation = where(
  record({
    profile: orNull(oneOf(UI_TABLE_PRESENTATION_PROFILES)),
    sources: or(readable(source, { keep: UI_TABLE_PRESENTATION_LIMITS.sources, by: ({ id }) => id }), []),
  }),
  ({ profile, sources }) => profile !== null || sources.length > 0,
);
export const readTablePresentation = (value: unknown): Read<typeof presentation> | null => presentation(value) ?? null;

const table = record({
  kind: is('table'),
  columns: tableColumns,
  /** Null when they come by the component's data reference. */
  rows: self((spec: JsonRecord) => (Object.hasOwn(spec, 'rows') ? rows(spec.rows) : null)),
  presentation: ifReads(presentation),
});
export type UiTableSpec = Read<typeof table>;
export const readTableSpec = (spec: unknown): UiTableSpec | null => table(spec) ?? null;

const HINTS = ['align', 'format', 'width', 'semantic'] as const;
const COLUMN_KEYS: ReadonlySet<string> = new Set(['key', 'label', 'type', ...HINTS]);

/** Columns as the stream sends them: one hint that does not read refuses them all, as it would at Core. */
export const streamedTableColumns: Reader<UiTableColumn[]> = to(
  (value: unknown) => {
    const read = tableColumns(value);
    return read && { read, sent: value as JsonRecord[] };
  },
  ({ read, sent }) =>
    read.every((column, at) => {
      const carried = sent[at]!;
      return (
        Object.keys(carried).every(key => COLUMN_KEYS.has(key)) &&
        HINTS.every(hint => !Object.hasOwn(carried, hint) || carried[hint] === column[hint])
      );
    })
      ? read
      : undefined,
);
