/** A reply as it is copied: what stands in its text as a component comes along in words. */
import type { UiComponentEnvelope } from '../../../core-adapter/ui-components/envelope.ts';
import { lexMarkdown } from '../../markdown/lexer.ts';
import type { Language } from '../../state/settings.ts';
import { wordsIn } from '../../words/useWords.ts';
import { cellText } from './parts/cells.ts';
import { componentWords } from './parts/componentWords.ts';
import type { PlacedComponent } from './placed.ts';

type Spec = UiComponentEnvelope['spec'];

const row = (cells: readonly string[]) =>
  `| ${cells.map(cell => cell.replace(/\s+/g, ' ').replaceAll('|', '\\|')).join(' | ')} |`;
const table = (head: readonly string[], rows: readonly (readonly string[])[]) =>
  [head, head.map(() => '---'), ...rows].map(row).join('\n');
const point = (words: string, more: string | null) => `- ${more ? `${words} (${more})` : words}`;
const paragraphs = (parts: readonly (string | null)[]) => parts.filter(Boolean).join('\n\n');

/** All the words that stand in it; of what draws or computes something, those that Core gives in its place. */
function bodyOf(spec: Spec, fallbackText: string, language: Language): string {
  switch (spec?.kind) {
    case 'table': {
      if (!spec.rows) return fallbackText;
      const columns = spec.columns.filter(({ semantic }) => semantic !== 'excerpt');
      const cells = spec.rows.map(one => columns.map(of => cellText(one[of.key], of, language)));
      return table(
        columns.map(({ label }) => label),
        cells,
      );
    }
    case 'compare': {
      const { subjects, rows } = spec;
      const cells = rows.map(({ label, values, format }) => [
        label,
        ...subjects.map(({ id }) => cellText(values[id], { type: 'text', format }, language)),
      ]);
      return table(['', ...subjects.map(({ label }) => label)], cells);
    }
    case 'checklist':
      return paragraphs(
        spec.groups.flatMap(({ label, items }) => [label, items.map(({ text, note }) => point(text, note)).join('\n')]),
      );
    case 'timeline': {
      const { day: dayOf } = wordsIn(componentWords, language);
      const when = ({ at, day, slot }: (typeof spec.items)[number]) =>
        [at?.replace('T', ' '), day !== null && dayOf(day), slot].filter(Boolean).join(' · ');
      return spec.items.map(item => point(`${when(item)} · ${item.title}`, item.detail)).join('\n');
    }
    case 'steps':
      return paragraphs(
        spec.items.flatMap(({ title, body, embed }, at) => [
          `${at + 1}. ${title}`,
          body,
          embed && bodyOf(embed, '', language),
        ]),
      );
    case 'layout':
      return paragraphs(
        spec.items.flatMap(({ title, badge, body }) => [[title, badge].filter(Boolean).join(' · '), body]),
      );
    case 'group':
      return paragraphs(spec.children.flatMap(one => [one.title, bodyOf(one.spec, one.fallbackText, language)]));
    default:
      return fallbackText;
  }
}

function wordsOf(placed: PlacedComponent, language: Language): string {
  if (placed.kind === 'growing') return '';
  if (placed.kind === 'rejected') return placed.fact.fallbackText;
  const { envelope } = placed.fact;
  return paragraphs([envelope.title, bodyOf(envelope.spec, envelope.fallbackText, language)]);
}

export function copiedReply(text: string, placed: readonly PlacedComponent[], language: Language): string {
  if (placed.length === 0) return text;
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
