/** Reads a diagram, whose source may only draw. */
import { UI_WIDGET_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import { exact, type Read, where } from '../../../shared/reading/read.ts';
import { is, text } from '../../../shared/reading/values.ts';

/** Bytes in UTF-8, counted as Core counts them: a lone surrogate takes the next unit along. */
export function utf8Bytes(value: string): number {
  let bytes = 0;
  for (let at = 0; at < value.length; at++) {
    const unit = value.charCodeAt(at);
    if (unit >= 0xd800 && unit <= 0xdbff) {
      bytes += 4;
      at++;
    } else bytes += unit < 0x80 ? 1 : unit < 0x800 ? 2 : 3;
  }
  return bytes;
}

/** White space is matched in one way only: a long run of it must not be tried in all of them. */
const ISSUES = [
  ['init_directive', /%%\s*\{/],
  ['interaction', /^[^\S\r\n\u2028\u2029]*(?:click|href|callback)\b/im],
  ['html', /<\s*(?:\/\s*)?(?:script|iframe|img|a|style|object|embed|link|foreignObject)\b/i],
  ['url', /(?:javascript|data|vbscript|https?|ftp|file):|\/\/[a-z0-9-]+(?:\.[a-z0-9-]+)*\.[a-z]{2}/i],
] as const;

export type UiMermaidIssue = 'empty' | 'too_large' | (typeof ISSUES)[number][0];

export function uiMermaidSourceIssue(source: unknown): UiMermaidIssue | null {
  if (typeof source !== 'string' || source.trim() === '') return 'empty';
  if (utf8Bytes(source) > UI_WIDGET_LIMITS.mermaidBytes) return 'too_large';
  return ISSUES.find(([, form]) => form.test(source))?.[0] ?? null;
}

const mermaid = exact({ kind: is('mermaid'), source: where(text(), source => uiMermaidSourceIssue(source) === null) });
export type UiMermaidSpec = Read<typeof mermaid>;
export const readUiMermaidSpec = (value: unknown): UiMermaidSpec | null => mermaid(value) ?? null;
