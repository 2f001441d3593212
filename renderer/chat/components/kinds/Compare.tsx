import type { UiCompareSpec } from '../../../../core-adapter/ui-components/specs/structuredSpecs.ts';
import { useLanguage, useWords } from '../../../words/useWords.ts';
import { cellText } from '../parts/cells.ts';
import { componentWords } from '../parts/componentWords.ts';
import type { BodyProps } from './SpecBody.tsx';
import './Table.css';

export function CompareBody({ spec: { subjects, rows } }: BodyProps<UiCompareSpec>) {
  const t = useWords(componentWords);
  const language = useLanguage();
  return (
    <section className="DataTable" aria-label={t.component}>
      <table>
        <thead>
          <tr>
            <td />
            {subjects.map(({ id, label }) => (
              <th key={id} scope="col">
                {label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map(({ key, label, values, format, highlight }) => (
            <tr key={key}>
              <th scope="row">{label}</th>
              {subjects.map(({ id }) => (
                <td key={id} data-highlight={id === highlight || undefined}>
                  {cellText(Object.hasOwn(values, id) ? values[id] : null, { type: 'text', format }, language)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  );
}
