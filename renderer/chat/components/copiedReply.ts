/** A reply as it is copied: what stands in its text as a component comes along in words. */
import type { UiComponentEnvelope } from '../../../core-adapter/ui-components/envelope.ts';
import { lexMarkdown } from '../../markdown/lexer.ts';
import type { Language } from '../../state/settings.ts';
import { cellText } from './parts/cells.ts';
import type { PlacedComponent } from './placed.ts';

const row = (cells: readonly string[]) =>
  `| ${cells.map(cell => cell.replace(/\s+/g, ' ').replaceAll('|', '\\|')).join(' | ')} |`;

/** Of what holds its words in rows or points, all of them; of others what Core says in their place. */
function bodyOf({ spec, fallbackText }: UiComponentEnvelope, language: Language): string {
  if (spec?.kind === 'table' && spec.rows) {
    const columns = spec.columns.filter(({ semantic }) => semantic !== 'excerpt');
    const head = [row(columns.map(({ label }) => label)), row(columns.map(() => '---'))];
    return [...head, ...spec.rows.map(one => row(columns.map(of => cellText(one[of.key], of, language))))].join('\n');
  }
  if (spec?.kind === 'checklist') {
    return spec.groups
      .map(({ label, items }) =>
        [
          ...(label ? [`${label}\n`] : []),
          ...items.map(({ text, note }) => `- ${note ? `${text} (${note})` : text}`),
        ].join('\n'),
      )
      .join('\n\n');
  }
  return fallbackText;
}

function wordsOf(placed: PlacedComponent, language: Language): string {
  if (placed.kind === 'growing') return '';
  if (placed.kind === 'rejected') return placed.fact.fallbackText;
  const { envelope } = placed.fact;
  return [envelope.title, bodyOf(envelope, language)].filter(Boolean).join('\n\n');
}

export function copiedReply(text: string, placed: readonly PlacedComponent[], language: Language): string {
  const parts = [''];
  const left = [...placed];
  const putUpTo = (block: number) => {
    while (left.length > 0 && (left[0]!.after ?? Number.POSITIVE_INFINITY) <= block) {
      parts.push(wordsOf(left.shift()!, language), '');
    }
  };
  putUpTo(0);
  let blocks = 0;
  for (const { type, raw } of lexMarkdown(text)) {
    parts[parts.length - 1] += raw;
    if (type !== 'space') putUpTo(++blocks);
  }
  putUpTo(Number.POSITIVE_INFINITY);
  return parts
    .map(part => part.replace(/^\n+|\n+$/g, ''))
    .filter(Boolean)
    .join('\n\n');
}
