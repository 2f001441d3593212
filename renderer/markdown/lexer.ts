/** Markdown as the assistant writes it, in the tokens of its blocks. No HTML is ever made of it. */
import { Lexer, Marked, type Token, Tokenizer, type Tokens, type TokensList } from 'marked';
import { linkAddress } from './addresses.ts';
import { hideVerbatim } from './formulas.ts';
import { unhidden } from './hidden.ts';
import { type Links, readInline, UNFINISHED } from './inline.ts';

export type { Links, Token, Tokens };

/** Lists and quotes inside each other. What lies deeper is plain text: nobody could read it, and the page would break. */
const MOST_NESTED = 12;

const { defaults } = new Marked({ gfm: true });

/** In code, the sign between two cells is one of the code. */
const CELL_END = /\\.|(?<!`)(`+)(?!`)[^`]+\1(?!`)|\|/g;
const cellsAt = (ends: RegExp, row: string): string[] =>
  row.replace(ends, found => (found === '|' ? '\n' : found)).split('\n');

/** The cells of a row that has more of them than its table has columns; null for any other. */
function crowdedCells(line: string, columns: number): string[] | null {
  const row = line.trim().replace(/^\||(?<!\\)\|$/g, '');
  if (row.split('|').length <= columns) return null;
  const inCode = cellsAt(CELL_END, row);
  // Two cells may have a backtick each.
  const cells = inCode.length < columns ? cellsAt(/\\.|\|/g, row) : inCode;
  const further = cells.splice(columns - 1).filter(cell => asWritten(cell).trim() !== '');
  return [...cells, further.join('|')].map(cell => cell.trim().replaceAll('\\|', '|'));
}

const BEGINS_WITH_TAG = /^ {0,3}<\/?(?:su[bp]|kbd|u|mark|br)\b/i;

/** Leaves out no words where the rules of Markdown would. */
class WholeTokenizer extends Tokenizer {
  override table(source: string): Tokens.Table | undefined {
    const table = super.table(source);
    const lines = table?.raw.split('\n').slice(2) ?? [];
    for (const [at, row] of table?.rows.entries() ?? []) {
      const cells = crowdedCells(lines[at]!, row.length);
      for (const [column, cell] of row.entries()) {
        const text = cells?.[column] ?? cell.text;
        if (text !== cell.text) Object.assign(cell, { text, tokens: this.lexer.inline(text) });
      }
    }
    return table;
  }

  /** `[Anna]: Yes` names no address, and `[^1]: https://a.b` is a note. */
  override def(source: string): Tokens.Def | undefined {
    const named = super.def(source);
    const href = named && unhidden(named.href);
    return href && !named.tag.startsWith('^') && linkAddress(href) ? { ...named, href } : undefined;
  }

  override list(source: string): Tokens.List | undefined {
    // `1848. Within a few weeks` begins with a year.
    const list = /^ {0,3}\d{4}/.test(source) ? undefined : super.list(source);
    for (const item of list?.items ?? []) {
      const inner = item.tokens[0] as Tokens.List | undefined;
      if (list!.ordered || inner?.type !== 'list' || !inner.ordered || inner.items.length > 1) continue;
      // `- 3. October` is a point with a date.
      item.tokens = this.lexer.blockTokens(item.text.replace(/^(\d+)/, '$1\\'), []);
      if (list!.loose) for (const token of item.tokens) if (token.type === 'text') token.type = 'paragraph';
    }
    return list;
  }

  /** Tags that are drawn stand in a sentence. */
  override html(source: string): Tokens.HTML | undefined {
    return BEGINS_WITH_TAG.test(source) ? undefined : super.html(source);
  }
}

const ENDS = new RegExp(`${UNFINISHED}+$`);
/** Where no marker means anything, none is closed either. */
const asWritten = (text: string) => unhidden(text.replace(ENDS, ''));

class BoundedLexer extends Lexer {
  #depth = 0;

  override blockTokens(source: string, tokens: Token[] = [], isClipped?: boolean): TokensList {
    if (this.#depth >= MOST_NESTED) {
      const text = { type: 'text', raw: source, text: asWritten(source) };
      tokens.push({ type: 'paragraph', raw: source, text: source, tokens: [text] });
      return tokens as TokensList;
    }
    this.#depth++;
    try {
      const read = super.blockTokens(source, tokens, isClipped) as TokensList;
      for (const token of read) {
        token.raw = unhidden(token.raw);
        if (token.type === 'code' || token.type === 'html') token.text = asWritten(token.text);
      }
      return read;
    } finally {
      this.#depth--;
    }
  }

  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    for (const token of readInline(source, this.tokens.links as Links)) tokens.push(token);
    return tokens;
  }
}

const numberOf = ({ raw }: Tokens.ListItem) => Number.parseInt(raw.trimStart(), 10);
/** As they were written: `9. May`, `9. June`. Who writes `1.` before each of them wants them counted. */
export function numbersOf({ items }: Tokens.List): number[] {
  const numbers = items.map(numberOf);
  return numbers.every(number => number === 1) ? numbers.map((_, at) => at + 1) : numbers;
}

/** `links` are the addresses that the text before this one has named. */
export const lexMarkdown = (source: string, links?: Links): Token[] => lexHidden(hideVerbatim(source), links);

/** The same for a text whose formulas are hidden already. */
export function lexHidden(source: string, links: Links = {}): Token[] {
  const lexer = new BoundedLexer({ ...defaults, tokenizer: new WholeTokenizer() });
  // Not copied: a text can name thousands, and be read in as many blocks.
  Object.setPrototypeOf(lexer.tokens.links, links);
  return [...lexer.lex(source)];
}
