/** Texts with `{name}` in the places where values come. Nothing else in them means anything. */
import { UI_EXPR_V1_NAME_PATTERN } from '../../../core-contracts/ui-components/values.ts';

const PLACEHOLDER = new RegExp(`(?:${UI_EXPR_V1_NAME_PATTERN.source})|^output:[0-3]$`);
export const UI_TEMPLATE_V1_PLACEHOLDER_PATTERN = PLACEHOLDER;
const MAX_PARTS = 128;
const CONTROL = /[\u0000-\u0008\u000b-\u001f\u007f]/;

export type UiTemplatePart = { readonly text: string } | { readonly ref: string };
export type UiTemplate =
  | { readonly ok: true; readonly parts: readonly UiTemplatePart[]; readonly refs: readonly string[] }
  | { readonly ok: false; readonly error: string };

const refused = (error: string): UiTemplate => ({ ok: false, error });

export function parseUiTemplateV1(template: unknown, maxChars = 1_000): UiTemplate {
  if (typeof template !== 'string' || template === '' || template.length > maxChars) {
    return refused('template length out of range');
  }
  if (CONTROL.test(template)) return refused('control characters');
  const parts: UiTemplatePart[] = [];
  let text = '';
  const endText = () => {
    if (text !== '') parts.push({ text });
    text = '';
  };
  for (let at = 0; at < template.length; at++) {
    const char = template[at]!;
    if (char !== '{' && char !== '}') text += char;
    else if (template[at + 1] === char) {
      text += char;
      at++;
    } else if (char === '}') return refused('unbalanced }');
    else {
      const end = template.indexOf('}', at);
      if (end < 0) return refused('unbalanced {');
      const ref = template.slice(at + 1, end);
      if (!PLACEHOLDER.test(ref)) return refused('invalid placeholder');
      endText();
      parts.push({ ref });
      if (parts.length > MAX_PARTS) return refused('too many placeholders');
      at = end;
    }
  }
  endText();
  return { ok: true, parts, refs: [...new Set(parts.flatMap(part => ('ref' in part ? part.ref : [])))] };
}

export const renderUiTemplateV1 = (
  parts: readonly UiTemplatePart[],
  lookup: (name: string) => string | null | undefined,
): string => parts.map(part => ('ref' in part ? (lookup(part.ref) ?? '—') : part.text)).join('');
