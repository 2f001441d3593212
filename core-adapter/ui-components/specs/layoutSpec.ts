/** Reads text cards that are laid out side by side, or stand out from the text. */
import { UI_COMPONENT_G1_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import { RAW_HTML, UI_LAYOUT_VARIANTS, UI_STYLE_TOKENS } from '../../../core-contracts/ui-components/values.ts';
import { list, optional, type Read, record, to, where } from '../../../shared/reading/read.ts';
import { is, oneOf, text } from '../../../shared/reading/values.ts';
import { oneLine } from './forms.ts';

const { layoutItems, layoutColumnsMin, layoutColumnsMax, layoutBodyChars } = UI_COMPONENT_G1_LIMITS;

/** Markdown that holds no tags. */
export const isTagless = (words: string): boolean => !RAW_HTML.test(words);

const item = to(
  record({
    title: optional(oneLine(80)),
    body: where(text(layoutBodyChars), isTagless),
    tone: optional(oneOf(UI_STYLE_TOKENS)),
    badge: optional(oneLine(24)),
  }),
  ({ title = null, body, tone = null, badge = null }) => ({ title, body, tone, badge }),
);
const fits: Partial<Record<(typeof UI_LAYOUT_VARIANTS)[number], (count: number) => boolean>> = {
  columns: count => count >= layoutColumnsMin && count <= layoutColumnsMax,
  callout: count => count === 1,
};
const layout = where(
  record({ kind: is('layout'), variant: oneOf(UI_LAYOUT_VARIANTS), items: list(item, layoutItems, 1) }),
  ({ variant, items }) => fits[variant]?.(items.length) ?? true,
);
export type UiLayoutSpec = Read<typeof layout>;
export const readLayoutSpec = (spec: unknown): UiLayoutSpec | null => layout(spec) ?? null;
