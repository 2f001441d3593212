/**
 * The head of a `SKILL.md`: a small part of YAML, as Core takes it. A library would read more than Core does, and then
 * promise what is refused later.
 */
export type ScalarType = 'null' | 'bool' | 'number' | 'string';
export interface Scalar {
  kind: 'scalar';
  type: ScalarType;
  text: string;
}
export type FrontmatterNode =
  | Scalar
  | { kind: 'list'; items: FrontmatterNode[] }
  | { kind: 'map'; entries: [key: string, node: FrontmatterNode][] };

/** Something that the part of YAML does not have, or no YAML at all. */
export class FrontmatterUnreadable extends Error {
  override name = 'FrontmatterUnreadable';
}
const unreadable = (): never => {
  throw new FrontmatterUnreadable();
};

const NUMBER =
  /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?$|^0x[0-9a-fA-F]+$|^0o[0-7]+$|^[+-]?\.(?:inf|Inf|INF)$|^\.(?:nan|NaN|NAN)$/;
export function scalarType(text: string): ScalarType {
  if (/^(?:|~|null|Null|NULL)$/.test(text)) return 'null';
  if (/^(?:true|True|TRUE|false|False|FALSE)$/.test(text)) return 'bool';
  return NUMBER.test(text) ? 'number' : 'string';
}

const ESCAPES: Readonly<Record<string, string>> = {
  n: '\n',
  t: '\t',
  r: '\r',
  0: '\0',
  '"': '"',
  '\\': '\\',
  '/': '/',
  ' ': ' ',
};

/** The text of a scalar in quotes; null for one without. */
export function unquote(raw: string): { text: string } | null {
  const text = raw.trim();
  const [quote] = text;
  if (quote !== '"' && quote !== "'") return null;
  if (text.length < 2 || !text.endsWith(quote)) unreadable();
  const inner = text.slice(1, -1);
  if (quote === "'") {
    if (inner.replaceAll("''", '').includes("'")) unreadable();
    return { text: inner.replaceAll("''", "'") };
  }
  if (/(?:^|[^\\])(?:\\\\)*"/.test(inner)) unreadable();
  const read = inner.replace(/\\(?:u([0-9a-fA-F]{4})|([\s\S]?))/g, (_, unit: string | undefined, sign: string) =>
    unit === undefined ? (ESCAPES[sign] ?? unreadable()) : String.fromCharCode(Number.parseInt(unit, 16)),
  );
  return { text: read };
}

const stripComment = (raw: string) => raw.replace(/(?:^|\s)#.*$/, '').trim();

export function plainScalar(raw: string): string {
  const text = stripComment(raw);
  return /^[&*!{|>]/.test(text) ? unreadable() : text;
}

function scalar(raw: string): Scalar {
  // A comment may also follow a closing quote.
  const quoted = /^\s*(?:"(?:[^"\\]|\\.)*"|'(?:[^']|'')*')(?=\s+#)/.exec(raw)?.[0];
  const read = unquote(quoted ?? raw);
  if (read) return { kind: 'scalar', type: 'string', text: read.text };
  const text = plainScalar(raw);
  return { kind: 'scalar', type: scalarType(text), text };
}

/** The items between "[" and "]". */
export function splitFlowList(inner: string): Scalar[] {
  const items: string[] = [];
  let item = '';
  let quote = '';
  for (const character of inner) {
    if (quote !== '') {
      if (character === quote) quote = '';
    } else if (character === '"' || character === "'") quote = character;
    else if (character === '[' || character === '{') unreadable();
    else if (character === ',') {
      items.push(item);
      item = '';
      continue;
    }
    item += character;
  }
  if (quote !== '') unreadable();
  if (item.trim() !== '') items.push(item);
  return items.map(scalar);
}

const KEY = /^("(?:[^"\\]|\\.)*"|'(?:[^']|'')*'|[^\s#'"[\]{},&*!|>%@`-][^:#]*?|-[^\s:#][^:#]*?)\s*:(?:\s+(.*)|)$/;
const isItem = (text: string) => text === '-' || text.startsWith('- ');

interface Line {
  indent: number;
  text: string;
}

/** Reads the lines between the dashes. */
class Lines {
  readonly #lines: readonly Line[];
  #at = 0;
  constructor(text: string) {
    this.#lines = text.split('\n').map(line => {
      const content = line.trimStart();
      const indent = line.length - content.length;
      if (content !== '' && line.slice(0, indent).includes('\t')) unreadable();
      return { indent, text: content.trimEnd() };
    });
  }

  /** The next line that says something. */
  next(): Line | undefined {
    while (this.#lines[this.#at] && /^(?:#|$)/.test(this.#lines[this.#at]!.text)) this.#at++;
    return this.#lines[this.#at];
  }

  block(indent: number): FrontmatterNode {
    return isItem(this.next()?.text ?? '') ? this.#list(indent) : this.map(indent);
  }

  map(indent: number): FrontmatterNode & { kind: 'map' } {
    const entries: [string, FrontmatterNode][] = [];
    for (let line = this.next(); line && line.indent >= indent; line = this.next()) {
      const [, key, value = ''] = KEY.exec(line.text) ?? [];
      if (line.indent !== indent || key === undefined) return unreadable();
      const name = unquote(key)?.text ?? key.trim();
      if (entries.some(([known]) => known === name)) unreadable();
      this.#at++;
      entries.push([name, this.#value(value, indent)]);
    }
    return { kind: 'map', entries };
  }

  #list(indent: number): FrontmatterNode {
    const items: FrontmatterNode[] = [];
    for (let line = this.next(); line && line.indent === indent && isItem(line.text); line = this.next()) {
      this.#at++;
      items.push(this.#value(line.text.slice(1), indent));
    }
    return { kind: 'list', items };
  }

  #value(raw: string, indent: number): FrontmatterNode {
    const text = raw.trim();
    if (/^[|>][+-]?\d?[+-]?(?:\s+#.*)?$/.test(text)) return this.#blockScalar(text, indent);
    if (text.startsWith('[')) {
      const list = stripComment(text);
      return list.endsWith(']') ? { kind: 'list', items: splitFlowList(list.slice(1, -1)) } : unreadable();
    }
    if (stripComment(text) === '') {
      const below = this.next();
      // A list may begin right below its key.
      if (below && (below.indent > indent || (below.indent === indent && isItem(below.text)))) {
        return this.block(below.indent);
      }
      return { kind: 'scalar', type: 'null', text: '' };
    }
    const read = scalar(text);
    if (/^["']/.test(text)) return read;
    // A plain text may go on over further lines.
    const more: string[] = [];
    for (let line = this.next(); line && line.indent > indent; line = this.next()) {
      more.push(plainScalar(line.text));
      this.#at++;
    }
    return more.length === 0 ? read : { kind: 'scalar', type: 'string', text: [read.text, ...more].join(' ') };
  }

  #blockScalar(head: string, indent: number): Scalar {
    const lines: string[] = [];
    let inner: number | null = null;
    for (let line = this.#lines[this.#at]; line; line = this.#lines[++this.#at]) {
      if (line.text === '') {
        lines.push('');
        continue;
      }
      if (line.indent <= indent) break;
      inner ??= line.indent;
      lines.push(' '.repeat(Math.max(0, line.indent - inner)) + line.text);
    }
    while (lines.at(-1) === '') lines.pop();
    const text = head.startsWith('|') ? lines.join('\n') : lines.join('\n').replace(/(\S)\n(?=\S)/g, '$1 ');
    return { kind: 'scalar', type: 'string', text };
  }
}

export type FrontmatterFields = ReadonlyMap<string, FrontmatterNode>;

/** The fields and the text below them. Without a head that reads there are no fields. */
export function splitMarkdown(value: unknown): { fields: FrontmatterFields | null; body: string } {
  const text = String(value ?? '')
    .replace(/^\ufeff/, '')
    .replace(/\r\n?/g, '\n');
  const lines = text.split('\n');
  const end = lines[0] === '---' ? lines.findIndex((line, at) => at > 0 && (line === '---' || line === '...')) : -1;
  if (end < 0) return { fields: null, body: text };
  const body = lines
    .slice(end + 1)
    .join('\n')
    .replace(/^\n+/, '');
  try {
    const head = new Lines(lines.slice(1, end).join('\n'));
    const { entries } = head.map(head.next()?.indent ?? 0);
    return { fields: new Map(entries), body };
  } catch (error) {
    if (error instanceof FrontmatterUnreadable) return { fields: null, body };
    throw error;
  }
}
