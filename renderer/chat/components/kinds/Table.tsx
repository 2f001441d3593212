import { useMemo } from 'react';
import type { UiTableColumn, UiTableRow, UiTableSpec } from '../../../../core-adapter/ui-components/specs/tableSpec.ts';
import { nullable, record } from '../../../../shared/reading/read.ts';
import { bool, text } from '../../../../shared/reading/values.ts';
import { Button } from '../../../design/Button.tsx';
import { ArrowDownIcon, ArrowUpIcon } from '../../../design/icons.tsx';
import { Groups } from '../../../markdown/Groups.tsx';
import { Link } from '../../../markdown/Link.tsx';
import { useLanguage, useWords } from '../../../words/useWords.ts';
import { useSetValue } from '../parts/about.tsx';
import { byColumn, cellText, isNumeric } from '../parts/cells.ts';
import { componentWords } from '../parts/componentWords.ts';
import { RemoteState } from '../parts/RemoteState.tsx';
import { useRemoteRows } from '../parts/useRemoteRows.ts';
import type { BodyProps } from './SpecBody.tsx';
import './Table.css';

export function TableBody({ spec, envelope, fallback }: BodyProps<UiTableSpec>) {
  const t = useWords(componentWords);
  const [remote, again] = useRemoteRows(envelope);
  const { columns, rows, presentation } = spec;
  if (remote && remote.state !== 'here') return <RemoteState of={remote} again={again} />;
  const shown = rows ?? remote?.rows;
  // Rows that nobody has make an empty table, which tells less than its text.
  if (!shown) return fallback;
  return (
    <>
      <SortedTable columns={columns} rows={shown} profile={presentation?.profile ?? null} />
      {remote?.isCut && <p className="Component-note">{t.cut}</p>}
      {presentation && presentation.sources.length > 0 && (
        <p className="Component-note">
          {presentation.sources.map(({ label, version }) => (version ? `${label} (${version})` : label)).join(' · ')}
        </p>
      )}
    </>
  );
}

const readSorting = nullable(record({ key: text(64), isDown: bool }));
type Sorting = { key: string; isDown: boolean } | null;

/** So many are shown at first: a table must not push the answer away. */
const FIRST = 12;

interface TableProps {
  columns: readonly UiTableColumn[];
  rows: readonly UiTableRow[];
  profile: string | null;
}

function SortedTable({ columns, rows, profile }: TableProps) {
  const t = useWords(componentWords);
  const language = useLanguage();
  const [sorting, setSorting] = useSetValue<Sorting>('sort', readSorting, null);
  const [isWhole, setWhole] = useSetValue('whole', bool, false);
  const sorted = useMemo(
    () => (sorting ? rows.toSorted(byColumn(sorting.key, sorting.isDown, language)) : rows),
    [rows, sorting, language],
  );
  /** Up, down, and back to the order of the answer. */
  const sortBy = (key: string) => {
    if (sorting?.key !== key) return setSorting({ key, isDown: false });
    setSorting(sorting.isDown ? null : { key, isDown: true });
  };
  const count = rows.length.toLocaleString(language);
  const hasMore = rows.length > FIRST + 3;
  return (
    <>
      <RowTable
        columns={columns}
        rows={hasMore && !isWhole ? sorted.slice(0, FIRST) : sorted}
        profile={profile}
        sorting={sorting}
        sortBy={rows.length > 1 ? sortBy : undefined}
      />
      {rows.length === 0 && <p className="Component-note">{t.noRows}</p>}
      {hasMore && (
        <Button size="small" kind="quiet" onClick={() => setWhole(!isWhole)}>
          {isWhole ? t.fewerRows : t.allRows(count)}
        </Button>
      )}
    </>
  );
}

interface RowTableProps extends TableProps {
  sorting?: Sorting;
  sortBy?: ((key: string) => void) | undefined;
}

/** A table as it is, also while its rows still arrive. */
export function RowTable({ columns, rows, profile, sorting = null, sortBy }: RowTableProps) {
  const t = useWords(componentWords);
  const language = useLanguage();
  // An excerpt is marked by its row, not by a column of ticks.
  const shown = useMemo(() => columns.filter(({ semantic }) => semantic !== 'excerpt'), [columns]);
  const renderRow = useMemo(() => rowOf(columns, shown, language), [columns, shown, language]);
  return (
    <section className="DataTable" data-profile={profile ?? undefined} aria-label={t.component}>
      <table>
        <thead>
          <tr>
            {shown.map(column => {
              const { key, label } = column;
              const isSorted = sorting?.key === key;
              const Arrow = sorting?.isDown ? ArrowDownIcon : ArrowUpIcon;
              const order = isSorted ? (sorting.isDown ? 'descending' : 'ascending') : undefined;
              return (
                <th key={key} scope="col" data-align={alignOf(column)} aria-sort={order}>
                  {sortBy ? (
                    <button type="button" title={t.sortBy(label)} onClick={() => sortBy(key)}>
                      {label}
                      {isSorted && <Arrow size={12} />}
                    </button>
                  ) : (
                    label
                  )}
                </th>
              );
            })}
          </tr>
        </thead>
        <Groups items={rows} render={renderRow} as="tbody" />
      </table>
    </section>
  );
}

const ENDS: Readonly<Record<string, string>> = { start: 'left', end: 'right' };
const alignOf = (column: UiTableColumn) =>
  column.align ? (ENDS[column.align] ?? column.align) : isNumeric(column) ? 'right' : undefined;

function rowOf(columns: readonly UiTableColumn[], shown: readonly UiTableColumn[], language: 'en' | 'zh') {
  const marks = columns.filter(({ semantic }) => semantic === 'excerpt').map(({ key }) => key);
  return (row: UiTableRow | null, at: number) => (
    <tr key={at} data-excerpt={marks.some(key => row?.[key] === true) || undefined}>
      {shown.map(column => {
        const { key, type, semantic, width } = column;
        const cell = row && Object.hasOwn(row, key) ? row[key] : null;
        const words = cellText(cell, column, language);
        const change = semantic === 'change' && typeof cell === 'number' && cell !== 0 ? Math.sign(cell) : undefined;
        return (
          <td key={key} data-align={alignOf(column)} data-semantic={semantic} data-width={width} data-change={change}>
            {type === 'link' && typeof cell === 'string' ? <Link href={cell}>{cell}</Link> : words}
          </td>
        );
      })}
    </tr>
  );
}
