import { onOneLine } from '../../../shared/shownText.ts';
import './Facts.css';

export interface FactsProps {
  /** One without a value is left out. A `page` can be opened in the browser. */
  rows: readonly (readonly [label: string, value: string | null | undefined, isPage?: 'page'])[];
}

/** What is known of one thing, a line each. */
export const Facts = ({ rows }: FactsProps) => (
  <dl className="CatalogFacts">
    {rows.map(
      ([label, value, isPage]) =>
        value && (
          <div key={`${label} ${value}`}>
            <dt>{label}</dt>
            <dd>{isPage ? <a href={value}>{value}</a> : onOneLine(value)}</dd>
          </div>
        ),
    )}
  </dl>
);
