/**
 * Cleans a drawing that a model wrote, without a parser of documents: a strict tokenizer keeps known elements and
 * attributes and writes them in one form. What is in that form already comes out unchanged, and only that is ever drawn.
 */
import { utf8Bytes } from './mermaidSpec.ts';

export const UI_SVG_G1_LIMITS = { bytes: 65_536, elements: 2_000, depth: 32, attributeChars: 4_000 } as const;

export const UI_SVG_G1_ELEMENTS: ReadonlySet<string> = new Set(
  `svg g defs title desc symbol use path rect circle ellipse line polyline polygon text tspan linearGradient
  radialGradient stop clipPath marker pattern`.split(/\s+/),
);
const TEXT_ELEMENTS: ReadonlySet<string> = new Set(['text', 'tspan', 'title', 'desc']);

export const UI_SVG_G1_ATTRIBUTES: ReadonlySet<string> = new Set(
  `id x y x1 y1 x2 y2 cx cy r rx ry fx fy width height viewBox d points transform fill fill-opacity fill-rule stroke
  stroke-width stroke-opacity stroke-linecap stroke-linejoin stroke-dasharray stroke-dashoffset stroke-miterlimit opacity
  clip-path clip-rule marker-start marker-mid marker-end markerWidth markerHeight markerUnits refX refY orient offset
  stop-color stop-opacity gradientUnits gradientTransform spreadMethod patternUnits patternTransform clipPathUnits
  preserveAspectRatio font-family font-size font-weight font-style text-anchor dominant-baseline letter-spacing dx dy
  rotate textLength lengthAdjust vector-effect role aria-label aria-hidden xmlns href version`.split(/\s+/),
);

const NAMESPACE = 'http://www.w3.org/2000/svg';
const IDENTIFIER = '[A-Za-z_][A-Za-z0-9_.-]{0,63}';
const IS_IDENTIFIER = new RegExp(`^${IDENTIFIER}$`);
const IS_FRAGMENT = new RegExp(`^#${IDENTIFIER}$`);
const FRAGMENT_REFERENCES = new RegExp(`url\\(\\s*#${IDENTIFIER}\\s*\\)`, 'gi');
const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;
const UNSAFE = /(?:javascript|vbscript|data|https?|file)\s*:|expression\s*\(|\\|@import|[<>]/i;

export type UiSvgSanitized =
  | { ok: true; svg: string; dropped: number }
  | { ok: false; reason: 'too_large' | 'malformed' | 'unbalanced' | 'entity' | 'root' | 'too_many' | 'too_deep' };
type Refusal = Extract<UiSvgSanitized, { ok: false }>['reason'];

class Refused extends Error {
  readonly reason: Refusal;
  constructor(reason: Refusal) {
    super(reason);
    this.reason = reason;
  }
}
const refuse = (reason: Refusal): never => {
  throw new Refused(reason);
};

const NAMED: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };
const ENTITY = /&(?:(amp|lt|gt|quot|apos)|#(\d{1,7})|#x([0-9a-fA-F]{1,6}));/g;

function decoded(text: string): string {
  if (text.replace(ENTITY, '').includes('&')) refuse('entity');
  return text.replace(ENTITY, (_, name: string | undefined, decimal: string | undefined, hex: string | undefined) => {
    if (name) return NAMED[name]!;
    const code = decimal ? Number(decimal) : Number.parseInt(hex!, 16);
    const isCharacter = code >= 1 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff);
    return isCharacter ? String.fromCodePoint(code) : '\uFFFD';
  });
}
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

function keepsAttribute(element: string, name: string, value: string): boolean {
  if (!UI_SVG_G1_ATTRIBUTES.has(name) || value.length > UI_SVG_G1_LIMITS.attributeChars || CONTROL.test(value))
    return false;
  if (name === 'xmlns') return element === 'svg' && value === NAMESPACE;
  if (name === 'href') return element === 'use' && IS_FRAGMENT.test(value);
  if (name === 'id') return IS_IDENTIFIER.test(value);
  return !UNSAFE.test(value) && !/url\s*\(/i.test(value.replace(FRAGMENT_REFERENCES, ''));
}

const NAME = '[A-Za-z_][A-Za-z0-9_.:-]*';
const ATTRIBUTE = `\\s+(${NAME})\\s*=\\s*(?:"([^"<]*)"|'([^'<]*)')`;
const OPENING = new RegExp(`<(${NAME})((?:${ATTRIBUTE.replaceAll(/\((?!\?)/g, '(?:')})*)\\s*(/?)>`, 'y');
const CLOSING = new RegExp(`</(${NAME})\\s*>`, 'y');
const COMMENT = /<!--(?:(?!--)[\s\S])*-->/y;
const INSTRUCTION = /<\?(?:(?!\?>)[\s\S])*\?>/y;

interface Open {
  name: string;
  isKept: boolean;
}

function sanitized(source: string): { svg: string; dropped: number } {
  const open: Open[] = [];
  let [at, elements, dropped] = [0, 0, 0];
  let isOver = false;
  let svg = '';
  const match = (form: RegExp) => {
    form.lastIndex = at;
    const found = form.exec(source);
    if (found) at = form.lastIndex;
    return found;
  };

  function begin([, name = '', attributes = '', isEmpty = '']: RegExpExecArray) {
    if (open.length === 0 && (isOver || name !== 'svg')) refuse('root');
    if (++elements > UI_SVG_G1_LIMITS.elements) refuse('too_many');
    if (open.length >= UI_SVG_G1_LIMITS.depth) refuse('too_deep');
    const isInside = open.at(-1)?.isKept ?? true;
    const isKept = isInside && UI_SVG_G1_ELEMENTS.has(name);
    if (isInside && !isKept) dropped++;
    const names = new Set<string>();
    let written = `<${name}`;
    for (const [, key = '', double, single] of attributes.matchAll(new RegExp(ATTRIBUTE, 'g'))) {
      const value = decoded(double ?? single ?? '');
      // A document with the same attribute twice is none.
      if (names.has(key)) refuse('malformed');
      names.add(key);
      if (!isKept) continue;
      if (keepsAttribute(name, key, value)) written += ` ${key}="${escaped(value).replaceAll('"', '&quot;')}"`;
      else dropped++;
    }
    if (isKept) svg += `${written}${isEmpty ? '/>' : '>'}`;
    if (!isEmpty) open.push({ name, isKept });
    else if (open.length === 0) isOver = true;
  }
  function end(name: string) {
    const last = open.pop();
    if (last?.name !== name) return refuse('unbalanced');
    if (last.isKept) svg += `</${name}>`;
    if (open.length === 0) isOver = true;
  }
  function take(text: string) {
    const words = decoded(text);
    const around = open.at(-1);
    if (!around && words.trim() !== '') refuse('root');
    if (around?.isKept && TEXT_ELEMENTS.has(around.name) && !CONTROL.test(words)) svg += escaped(words);
  }

  while (at < source.length) {
    if (source[at] !== '<') {
      const next = source.indexOf('<', at);
      const end = next < 0 ? source.length : next;
      take(source.slice(at, end));
      at = end;
      continue;
    }
    const opening = match(OPENING);
    if (opening) {
      begin(opening);
      continue;
    }
    const closing = match(CLOSING);
    if (closing) end(closing[1]!);
    // A document type, a CDATA section, and whatever is not closed.
    else if (!match(COMMENT) && !match(INSTRUCTION)) refuse('malformed');
  }
  if (open.length > 0) refuse('unbalanced');
  if (!isOver) refuse('root');
  return { svg, dropped };
}

export function uiSvgSanitizeG1(svg: unknown): UiSvgSanitized {
  if (typeof svg !== 'string') return { ok: false, reason: 'malformed' };
  if (utf8Bytes(svg) > UI_SVG_G1_LIMITS.bytes) return { ok: false, reason: 'too_large' };
  try {
    const clean = sanitized(svg);
    return utf8Bytes(clean.svg) > UI_SVG_G1_LIMITS.bytes ? { ok: false, reason: 'too_large' } : { ok: true, ...clean };
  } catch (error) {
    return { ok: false, reason: error instanceof Refused ? error.reason : 'malformed' };
  }
}

/** Whether a stored drawing may be drawn. */
export function uiSvgIsCanonicalG1(svg: unknown): svg is string {
  const clean = uiSvgSanitizeG1(svg);
  return clean.ok && clean.dropped === 0 && clean.svg === svg;
}
