/** Markdown as the assistant writes it, in the tokens of its blocks. No HTML is ever made of it. */
import { Lexer, Marked, type Token, type Tokens, type TokensList } from 'marked';
import { formulaBlock, formulaLine, UNFINISHED } from './formulas.ts';
import { type Links, readInline, verbatim } from './inline.ts';

export type { Links, Token, Tokens };

/** Lists and quotes inside each other. What lies deeper is plain text: nobody could read it, and the page would break. */
const MOST_NESTED = 12;

const FORMULA = {
  name: 'formula',
  level: 'block',
  start: formulaLine,
  tokenizer(source: string) {
    const raw = formulaBlock(source);
    return raw === null ? undefined : { type: 'formula', raw, text: raw, tokens: verbatim(raw.trim()) };
  },
} as const;
const { defaults } = new Marked({ gfm: true, extensions: [FORMULA] });

const ENDS = new RegExp(`${UNFINISHED}+$`);
/** Where no marker means anything, none is closed either. */
const asWritten = (text: string) => text.replace(ENDS, '');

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
      for (const token of read) if (token.type === 'code' || token.type === 'html') token.text = asWritten(token.text);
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

/** `links` are the addresses that the text before this one has named. */
export function lexMarkdown(source: string, links: Links = {}): Token[] {
  const lexer = new BoundedLexer(defaults);
  // Not copied: a text can name thousands, and be read in as many blocks.
  Object.setPrototypeOf(lexer.tokens.links, links);
  return [...lexer.lex(source)];
}
